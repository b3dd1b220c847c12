import { computed, inject, Injectable, type Signal, signal, untracked, type WritableSignal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { isThreadAttachmentMessage, MessageContentType, type RelayJson } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { isSameDateAs } from '@core/utils/dates';
import { DbOperationService } from '@db/db-operation.service';
import { PAGE_SIZE } from '@db/stores';
import { MessageThreadService } from '@relay/threads/message-thread.service';
import { Subject } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { getMessageThreadId } from '../column-ids';
import { bubbleShape, type BubbleShape } from './bubble-shape';
import { inStoredOrder, sortKeyOf } from './stored-order';
import { ThreadAttachments } from './thread-attachments';

/** A message on screen. A change of the message sets this signal and leaves the list alone. */
export type MessageRow = Signal<RelayJson>;

export const MAXIMUM_NUMBER_OF_CHATS = 75;

/**
 * The messages that a column has on screen: an unbroken stretch of its conversation or thread, oldest first. A thread's
 * root and its attachments are held beside that stretch, and whole.
 */
@Injectable()
export class MessageWindow {
  private readonly state = inject(ChatThreadState);
  private readonly threadTable = inject(DbOperationService).threadTable;
  private readonly threadService = inject(MessageThreadService);

  private readonly rows = signal<readonly WritableSignal<RelayJson>[]>([]);
  private readonly rowsById = computed(() => new Map(this.rows().map((row) => [untracked(row).messageId, row])));
  private readonly indexById = computed(() => new Map(this.feed().map((row, index) => [untracked(row).messageId, index])));
  private readonly attachments = new ThreadAttachments();
  private hydration?: Promise<void>;
  private hasRootEntered = false;

  readonly chats: Signal<readonly MessageRow[]> = this.rows.asReadonly();
  readonly attachmentMessages: Signal<readonly MessageRow[]> = this.attachments.rows;
  /** What the list draws: `chats`, and on request the thread's attachments that lie within their stretch. */
  readonly feed = computed<readonly MessageRow[]>(() => {
    const inline = this.state.showThreadAttachmentsInReplies() ? this.attachmentMessages() : [];
    if (inline.length === 0) return this.rows();
    return inStoredOrder([...this.rows(), ...inline.filter((row) => this.placeOf(row()) === 'inside')]);
  });
  readonly oldest = computed(() => this.rows().at(0)?.());
  readonly newest = computed(() => this.rows().at(-1)?.());
  readonly isFull = computed(() => this.rows().length >= MAXIMUM_NUMBER_OF_CHATS);

  /** Messages that have just come into the window, by a page or one by one. */
  readonly entered$ = new Subject<RelayJson[]>();
  /** The id of a message that was deleted from the store, whether or not it was on screen. */
  readonly removed$ = new Subject<string>();

  constructor() {
    inject(DataShareService)
      .singleMessageDelete$.pipe(takeUntilDestroyed())
      .subscribe((messageId) => {
        this.drop(messageId);
        this.removed$.next(messageId);
      });
  }

  /** Those of the list. */
  messages(): RelayJson[] {
    return this.feed().map((row) => row());
  }

  /** Those of the list, after a thread's root. */
  messagesWithRoot(): RelayJson[] {
    const root = this.state.currentThreadRootMessage();
    return root?.from ? [root, ...this.messages()] : this.messages();
  }

  /** -1 for a message that is not in the list. */
  indexOf(messageId: string): number {
    return this.indexById().get(messageId) ?? -1;
  }

  /** Finds a thread's root and its attachments too. */
  findLoadedMessageById(messageId: string): RelayJson | null {
    if (this.state.isCurrentThreadRootMessage(messageId)) return this.state.currentThreadRootMessage();
    return this.rowOf(messageId)?.() ?? null;
  }

  /** Whether messages that are not held here lie between this one and the window. */
  isCutOff(message: RelayJson): boolean {
    return !!message.hasGapAfter && this.state.stopsAtGaps();
  }

  /** Where a stored message lies in relation to the window. Only what is "inside" can be shown without leaving a gap. */
  placeOf(message: RelayJson): 'before' | 'inside' | 'after' {
    if (this.isCutOff(message)) return 'before';
    const [oldest, newest, key] = [this.oldest(), this.newest(), sortKeyOf(message)];
    if (!this.state.newestMessageLoaded() && (!newest || key > sortKeyOf(newest))) return 'after';
    return !this.state.isOldestMsgLoadedFromDb() && oldest && key < sortKeyOf(oldest) ? 'before' : 'inside';
  }

  /** Follows the message's neighbours. Read it in a `computed` with `equal: isSameShape`. */
  shapeOf(message: RelayJson): BubbleShape {
    const index = this.indexOf(message.messageId);
    const rowAt = (distance: number) => (index < 0 ? undefined : this.feed()[index + distance]?.());
    const shape = bubbleShape(message, rowAt, this.state.unreadMessageDividerId());
    // A thread's root tells its own day, which the first replies need not repeat.
    const root = rowAt(-1) ? null : this.state.currentThreadRootMessage();
    return root && isSameDateAs(root.createAt, message.createAt) ? { ...shape, isShowDateSection: false } : shape;
  }

  /** Whether the message has its place in this column's list. Reactions and a thread's attachments are shown elsewhere. */
  belongsHere(message: RelayJson): boolean {
    if (message.contentType === MessageContentType.reaction || isThreadAttachmentMessage(message)) return false;
    return getMessageThreadId(message) === this.state.getThreadId();
  }

  /** Whether it is the root of this column's thread, or one of its attachments. */
  standsAside(message: RelayJson): boolean {
    return this.state.isCurrentThreadRootMessage(message.messageId) || this.isAttachment(message);
  }

  /** Takes in the root and the attachments among these, or brings their copies up to date. */
  takeAside(messages: RelayJson[]): void {
    const root = messages.find(({ messageId }) => this.state.isCurrentThreadRootMessage(messageId));
    if (root) this.state.currentThreadRootMessage.set(root);
    const entered = this.attachments.take(messages.filter((message) => this.isAttachment(message)));
    if (root?.from && !this.hasRootEntered) {
      this.hasRootEntered = true;
      entered.push(root);
    }
    if (entered.length > 0) this.entered$.next(entered);
  }

  /** Reads a thread's attachments, once for each opening, and its root: the opener's copy may be old. Never rejects. */
  ensureThreadAttachmentsHydrated(): Promise<void> {
    return (this.hydration ??= this.hydrate());
  }

  /** Takes in an older page. True when the window was full and gave up its newest messages for it. */
  pushMessagesIntoChats(messages: RelayJson[]): boolean {
    const mustTrim = this.isFull() && messages.length > 0;
    this.show(mustTrim ? this.rows().slice(0, MAXIMUM_NUMBER_OF_CHATS - PAGE_SIZE) : this.rows(), messages);
    return mustTrim;
  }

  /** Takes in newer messages. True when the window was full and gave up its oldest for them. */
  pushNewerMessagesIntoChats(messages: RelayJson[]): boolean {
    const mustTrim = this.isFull() && messages.length > 0;
    this.show(mustTrim ? this.rows().slice(PAGE_SIZE - MAXIMUM_NUMBER_OF_CHATS) : this.rows(), messages);
    return mustTrim;
  }

  /** Adds one message at its place, or brings its copy on screen up to date. Never trims. */
  checkStateAndPushMessagesIntoChats(message: RelayJson): void {
    const row = this.rowsById().get(message.messageId);
    if (row && row().sortingId === message.sortingId) row.set(message);
    else this.show(this.rows(), [message]);
  }

  /** Shows these messages in place of the present ones; those that stay keep their rows. */
  replace(messages: RelayJson[]): void {
    const ids = new Set(messages.map(({ messageId }) => messageId));
    const staying = this.rows().filter((row) => ids.has(row().messageId));
    this.show(staying, messages);
  }

  /** Takes a message off the screen; it stays in the store. */
  drop(messageId: string): void {
    this.attachments.drop(messageId);
    if (this.rowsById().has(messageId)) this.rows.update((rows) => rows.filter((row) => row().messageId !== messageId));
  }

  /** Takes the message and all before it off the screen. */
  dropUpTo(message: RelayJson): void {
    this.rows.update((rows) => rows.filter((row) => sortKeyOf(row()) > sortKeyOf(message)));
  }

  clear(): void {
    this.rows.set([]);
    this.attachments.clear();
    this.hydration = undefined;
    this.hasRootEntered = false;
  }

  private rowOf(messageId: string): WritableSignal<RelayJson> | undefined {
    return this.rowsById().get(messageId) ?? this.attachments.find(messageId);
  }

  private isAttachment(message: RelayJson): boolean {
    const isOfThread = message.threadId === this.state.getCurrentThreadRootId();
    return isOfThread && isThreadAttachmentMessage(message) && message.contentType !== MessageContentType.reaction;
  }

  private async hydrate(): Promise<void> {
    const [rootId, isCurrent] = [this.state.getCurrentThreadRootId(), this.state.sameSwitch()];
    if (!rootId) return;
    // The tables log a failed read.
    const [root, replies] = await Promise.all([
      this.threadService.findRoot(rootId).catch(() => null),
      this.threadTable.getMessageThreadBySrcMsgIds([rootId]),
    ]);
    const shownRoot = root ?? this.state.currentThreadRootMessage();
    if (isCurrent() && shownRoot) this.takeAside([shownRoot, ...replies]);
  }

  private show(kept: readonly WritableSignal<RelayJson>[], messages: RelayJson[]): void {
    const rowsById = new Map(kept.map((row) => [row().messageId, row]));
    const entered: RelayJson[] = [];
    for (const message of messages.filter((candidate) => this.belongsHere(candidate))) {
      const row = rowsById.get(message.messageId);
      if (row) {
        row.set(message);
      } else {
        rowsById.set(message.messageId, signal(message));
        entered.push(message);
      }
    }
    this.rows.set(inStoredOrder([...rowsById.values()]));
    if (entered.length > 0) this.entered$.next(entered);
  }
}
