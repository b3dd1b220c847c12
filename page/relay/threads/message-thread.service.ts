import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { generateConversationLastMessage } from '@core/conversations/conversation-preview';
import { LoggerService } from '@core/logging/logger.service';
import { stripHtmlTags } from '@core/messages/plain-text';
import {
  hasValue,
  isThreadReply,
  MessageContentType,
  type Preferences,
  type RelayJson,
  type Reply,
  rootOfThread,
  type ThreadRecord,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Subject, Subscription } from 'rxjs';
import { PreferenceDirectory } from '../directory';
import { ConversationRows } from '../conversation-rows';
import { KeyedQueue } from '../keyed-queue';
import { AttachmentIndex } from './attachment-index';

const NO_REPLIES: ReadonlySet<string> = new Set();

/** Knows the replies of the messages on screen, and how the person has filed their threads, whose rows the store keeps. */
@Injectable({ providedIn: 'root' })
export class MessageThreadService {
  private readonly db = inject(DbOperationService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly preferences = inject(PreferenceDirectory);
  private readonly conversationRows = inject(ConversationRows);
  private readonly loggerService = inject(LoggerService);

  /** Ids of roots whose replies may have changed. */
  readonly threadsUpdated$ = new Subject<string[]>();

  /** Only of roots that a view has asked about. A change makes a new set. */
  private readonly threadsByMessageId = new Map<string, ReadonlySet<string>>();
  private readonly attachments = new AttachmentIndex();
  private readonly preferencesAsked = new Set<string>();
  /** So that no answer comes after one that is newer. */
  private readonly questions = new KeyedQueue();
  private following = new Subscription();

  init(): void {
    this.following.unsubscribe();
    this.following = this.db.messageTable.onMessageDbChanges().subscribe((message) => this.follow(message));
    this.following.add(
      this.db.threadTable.onThreadChange().subscribe((thread) => thread.hasReplies && this.fetchPreferences(thread)),
    );
  }

  destroy(): void {
    this.following.unsubscribe();
    this.threadsByMessageId.clear();
    this.preferencesAsked.clear();
    this.attachments.clear();
  }

  /** Takes in a message as it is stored now. Those that the table announces come by themselves. */
  takeIn(message: RelayJson): void {
    if (!isThreadReply(message)) return;
    if (this.threadsByMessageId.has(message.threadId)) this.attachments.put(message);
    this.indexReply(message.threadId, message.messageId, isCountedReply(message));
  }

  /** For a message that has left the store. */
  removeMessage(message: RelayJson): void {
    if (!isThreadReply(message)) return;
    this.attachments.remove(message);
    this.indexReply(message.threadId, message.messageId, false);
  }

  /** Fetches whether the thread is muted or pinned. Where that fails, what was `told` counts. */
  async renewPreferences(threadId: string, told: Preferences): Promise<void> {
    await this.processThreadPreferencePayload(threadId).catch(() => this.persistThreadPreferenceInDb(threadId, told));
  }

  private processThreadPreferencePayload(threadId: string): Promise<void> {
    this.loggerService.info('MessageThreadService: processThreadPreferencePayload for', threadId);
    return this.questions.refresh(threadId, async () => {
      const { success } = await this.preferences.getUserPreferencesV2(threadId, 'thread');
      await this.persistThreadPreferenceInDb(threadId, success);
    });
  }

  /** Stores preferences that the back end holds; the row takes its new place among the threads. */
  persistThreadPreferenceInDb(threadId: string, preferences: Preferences): Promise<void> {
    return this.db.threadTable.file(threadId, {
      ...(hasValue(preferences, 'muted') && { muted: preferences.muted }),
      ...(hasValue(preferences, 'pinned') && { pinned: preferences.pinned }),
      threadPreferencesFetched: true,
    });
  }

  /** The row does not wait for the back end: the answer comes as a change of the store. One that fails is asked for again the next time. */
  fetchPreferences({ id, threadPreferencesFetched }: ThreadRecord): void {
    if (threadPreferencesFetched || this.preferencesAsked.has(id)) return;
    this.preferencesAsked.add(id);
    this.processThreadPreferencePayload(id).catch((error: unknown) => {
      this.preferencesAsked.delete(id);
      this.loggerService.warn('MessageThreadService: no preferences for thread', id, error);
    });
  }

  /** The stored root, else what the thread's row knows of it; null for a thread that is unknown here. */
  async findRoot(rootId: string): Promise<RelayJson | null> {
    const root = await this.db.messageTable.getById(rootId);
    if (root) return root;
    const thread = await this.db.threadTable.getThreadByID(rootId);
    return thread ? rootOfThread(thread) : null;
  }

  /** Loads the replies of these messages, each once, and announces them on `threadsUpdated$`. */
  async getThreadCountOfGivenMessages(messages: readonly Pick<RelayJson, 'messageId'>[]): Promise<void> {
    const rootIds = messages.map(({ messageId }) => messageId);
    const unknown = rootIds.filter((id) => !this.threadsByMessageId.has(id));
    for (const id of unknown) this.threadsByMessageId.set(id, NO_REPLIES);
    const replies = unknown.length > 0 ? await this.repliesOf(unknown) : [];
    const loaded = new Map<string, Set<string>>();
    for (const { threadId, messageId } of replies.filter(isCountedReply)) {
      loaded.set(threadId, (loaded.get(threadId) ?? new Set(this.getThreadFromState(threadId))).add(messageId));
    }
    for (const [rootId, replyIds] of loaded) this.threadsByMessageId.set(rootId, replyIds);
    for (const reply of replies) if (reply.layout) this.attachments.put(reply);
    this.threadsUpdated$.next(rootIds);
  }

  /** The ids of a root's replies, once `getThreadCountOfGivenMessages` was asked for it. */
  getThreadFromState(rootId: string): ReadonlySet<string> {
    return this.threadsByMessageId.get(rootId) ?? NO_REPLIES;
  }

  /** The messages attached to a root and fully uploaded, on the same condition. Tracked as a signal. */
  getAttachmentsFromState(rootId: string): readonly RelayJson[] {
    return this.attachments.of(rootId);
  }

  /** An HTML fragment: a root as its thread's name, or with `isName` off a reply as the thread's last message. */
  getThreadName(message: RelayJson, isName = true): string {
    return generateConversationLastMessage(message, this.users, isName);
  }

  /** The plain text that a reply carries as `threadTitle`. A root that is not stored here has no sender. */
  getThreadTitle(root: RelayJson): string {
    return root.from ? stripHtmlTags(this.getThreadName(root)).trim() : (root.threadTitle ?? '');
  }

  getThreadAvatar(root: RelayJson): string {
    return (root.from ? this.users.getUserFromState(root.fromLinkId)?.photo : root.threadAvatar) ?? '';
  }

  /** What a reply says of the thread that it is in. */
  placeIn(root: RelayJson): Pick<Reply, 'threadId' | 'threadTitle' | 'threadAvatar'> {
    return { threadId: root.messageId, threadTitle: this.getThreadTitle(root), threadAvatar: this.getThreadAvatar(root) };
  }

  /** The store looks them up by the beginning of a key, and a peer chooses the ids of its messages. */
  private async repliesOf(rootIds: string[]): Promise<Reply[]> {
    const replies = await this.db.threadTable.getMessageThreadBySrcMsgIds(rootIds);
    return replies.filter(isThreadReply).filter(({ threadId }) => rootIds.includes(threadId));
  }

  private follow(message: RelayJson): void {
    this.refreshConversation(message);
    this.takeIn(message);
  }

  private refreshConversation(message: RelayJson): void {
    const conversation = this.conversations.getConversationById(message.conversationRefId);
    if (conversation?.lastMessageId !== message.messageId) return;
    conversation.updateLastMessageObj(message, true);
    void this.conversationRows.save(conversation);
  }

  private indexReply(rootId: string, replyId: string, isCounted: boolean): void {
    const known = this.threadsByMessageId.get(rootId);
    if (known && known.has(replyId) !== isCounted) {
      const replies = new Set(known);
      if (isCounted) replies.add(replyId);
      else replies.delete(replyId);
      this.threadsByMessageId.set(rootId, replies);
    }
    this.threadsUpdated$.next([rootId]);
  }
}

/** Counted under its root's bubble. */
function isCountedReply(reply: Reply): boolean {
  return reply.contentType !== MessageContentType.reaction && !reply.layout;
}
