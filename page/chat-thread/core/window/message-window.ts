import { computed, inject, Injectable, type Signal, signal, untracked, type WritableSignal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { isThreadReply, MessageContentType, MessageLayout, type RelayJson } from '@core/records';
import { UtilityService } from '@core/utility.service';
import { Subject } from 'rxjs';
import { ChatThreadState } from '../chat-thread-state';
import { getMessageThreadId } from '../column-ids';
import { bubbleShape, type BubbleShape } from './bubble-shape';

/** A message on screen. A change of the message sets this signal and leaves the list alone. */
export type MessageRow = Signal<RelayJson>;

export const PAGE_SIZE = 25;
export const MAXIMUM_NUMBER_OF_CHATS = 75;

/** The messages that a column has on screen: an unbroken stretch of its conversation or thread, oldest first. */
@Injectable()
export class MessageWindow {
  private readonly state = inject(ChatThreadState);

  private readonly rows = signal<readonly WritableSignal<RelayJson>[]>([]);
  private readonly indexById = computed(() => new Map(this.rows().map((row, index) => [untracked(row).messageId, index])));

  readonly chats: Signal<readonly MessageRow[]> = this.rows.asReadonly();
  readonly oldest = computed(() => this.rows().at(0)?.());
  readonly newest = computed(() => this.rows().at(-1)?.());
  readonly isFull = computed(() => this.rows().length >= MAXIMUM_NUMBER_OF_CHATS);

  /** Messages that have just come into the window, by a page or one by one. */
  readonly entered$ = new Subject<RelayJson[]>();
  /** The id of a message that was deleted from the store, whether or not it was on screen. */
  readonly removed$ = new Subject<string>();

  constructor() {
    inject(UtilityService)
      .singleMessageDelete$.pipe(takeUntilDestroyed())
      .subscribe((messageId) => {
        this.drop(messageId);
        this.removed$.next(messageId);
      });
  }

  messages(): RelayJson[] {
    return this.rows().map((row) => row());
  }

  /** -1 for a message that is not on screen. */
  indexOf(messageId: string): number {
    return this.indexById().get(messageId) ?? -1;
  }

  findLoadedMessageById(messageId: string): RelayJson | null {
    return this.rows()[this.indexOf(messageId)]?.() ?? null;
  }

  /** Follows the message's neighbours. Read it in a `computed` with `equal: isSameShape`. */
  shapeOf(message: RelayJson): BubbleShape {
    const index = this.indexOf(message.messageId);
    const [previous, next] = index < 0 ? [] : [this.rows()[index - 1]?.(), this.rows()[index + 1]?.()];
    return bubbleShape(message, previous, next, this.state.unreadMessageDividerId());
  }

  /** Whether the message has its place in this column's list. Reactions and a thread's attachments are shown elsewhere. */
  belongsHere(message: RelayJson): boolean {
    if (message.contentType === MessageContentType.reaction) return false;
    if (message.layout === MessageLayout.note && isThreadReply(message)) return false;
    return getMessageThreadId(message) === this.state.getThreadId();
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
    const row = this.rows()[this.indexOf(message.messageId)];
    if (row && row().sortingId === message.sortingId) row.set(message);
    else this.show(this.rows(), [message]);
  }

  /** Shows these messages in place of the present ones; those that stay keep their rows. */
  replace(messages: RelayJson[]): void {
    const ids = new Set(messages.map(({ messageId }) => messageId));
    const staying = this.rows().filter((row) => ids.has(row().messageId));
    this.show(staying, messages);
  }

  patch(messageId: string, change: Partial<RelayJson>): void {
    this.rows()[this.indexOf(messageId)]?.update((message) => ({ ...message, ...change }));
  }

  /** Takes a message off the screen; it stays in the store. */
  drop(messageId: string): void {
    if (this.indexOf(messageId) >= 0) this.rows.update((rows) => rows.filter((row) => row().messageId !== messageId));
  }

  clear(): void {
    this.rows.set([]);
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
    this.rows.set([...rowsById.values()].sort((a, b) => (sortKeyOf(a()) < sortKeyOf(b()) ? -1 : 1)));
    if (entered.length > 0) this.entered$.next(entered);
  }
}

/** The key in whose order the store and the window hold a column's messages. */
export function sortKeyOf(message: RelayJson): string {
  return message.sortingId ?? '';
}
