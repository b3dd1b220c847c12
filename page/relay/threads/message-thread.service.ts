import { inject, Injectable } from '@angular/core';
import { resolveMessageTimestamp } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { generateConversationLastMessage } from '@core/conversations/conversation-preview';
import { LoggerService } from '@core/logging/logger.service';
import { stripHtmlTags } from '@core/messages/plain-text';
import {
  DELETION_HEADER,
  hasValue,
  isThreadReply,
  isTombstone,
  MessageContentType,
  type Preferences,
  type RelayJson,
  type Reply,
  type ThreadRecord,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { Subject, type Subscription } from 'rxjs';
import { PreferenceDirectory } from '../directory';
import { KeyedQueue } from '../keyed-queue';
import { ConversationRows } from '../conversation-rows';
import { AttachmentIndex } from './attachment-index';
import { NoteIndex } from './note-index';
import {
  canBeLastReply,
  constructThreadFromMessage,
  constructThreadFromRootMessage,
  isCountedReply,
  isOver,
  isThreadOfItsOwn,
  lastReplyFields,
  lastReplyOf,
  type Preview,
  rootOfThread,
} from './thread-rows';

const NO_REPLIES: ReadonlySet<string> = new Set();

/** Keeps the threads store in step with the messages store, and knows the replies of the messages on screen. */
@Injectable({ providedIn: 'root' })
export class MessageThreadService {
  private readonly db = inject(DbOperationService);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly preferences = inject(PreferenceDirectory);
  private readonly conversationRows = inject(ConversationRows);
  private readonly noteIndex = inject(NoteIndex);
  private readonly loggerService = inject(LoggerService);

  /** Ids of roots whose replies may have changed. */
  readonly threadsUpdated$ = new Subject<string[]>();

  /** Only of roots that a view has asked about. A change makes a new set. */
  private readonly threadsByMessageId = new Map<string, ReadonlySet<string>>();
  private readonly attachments = new AttachmentIndex();
  /** By root id: each change reads the row that the one before it wrote. */
  private readonly queue = new KeyedQueue();
  private readonly preview: Preview = (message, isName) => this.getThreadName(message, isName);
  private following?: Subscription;

  init(): void {
    this.following?.unsubscribe();
    this.following = this.db.messageTable.onMessageDbChanges().subscribe((message) => this.follow(message));
  }

  destroy(): void {
    this.following?.unsubscribe();
    this.threadsByMessageId.clear();
    this.attachments.clear();
  }

  /** Creates or updates the rows that a stored message touches, as a reply, as a root, or as both. */
  async saveMessageToThreadDB(message: RelayJson): Promise<void> {
    if (!isThreadReply(message)) return this.queue.run(message.messageId, () => this.saveRoot(message));
    const { threadId } = message;
    if (this.threadsByMessageId.has(threadId)) this.attachments.put(message);
    this.indexReply(threadId, message.messageId, isCountedReply(message));
    await Promise.all([
      this.queue.run(threadId, () => this.saveReply(message)),
      this.queue.run(message.messageId, () => this.renewNestedRoot(message)),
    ]);
  }

  /** Resolves once the thread's row holds every change announced so far. */
  whenSaved(threadId: string): Promise<void> {
    return this.queue.idle(threadId);
  }

  /** Follows a message that has left the store. The name of a thread that outlives its root was the root's text. */
  async removeMessage(message: RelayJson): Promise<void> {
    const renamed = { id: message.messageId, name: DELETION_HEADER.headerText };
    await this.queue.run(message.messageId, () => this.db.threadTable.save(renamed, 'update'));
    if (!isThreadReply(message)) return;
    this.attachments.remove(message);
    this.indexReply(message.threadId, message.messageId, false);
    await this.constructThreadLastMessageForThreadId(message.threadId);
  }

  /** Works out the last reply anew, after replies went away. */
  constructThreadLastMessageForThreadId(threadId: string): Promise<void> {
    return this.queue.run(threadId, async () => {
      const thread = await this.db.threadTable.getThreadByID(threadId);
      if (!thread) return;
      const replies = await this.repliesOf([threadId]);
      if (isOver(thread.threadInfo, replies)) return this.db.threadTable.deleteThreadById(threadId);
      const last = lastReplyOf(replies);
      const lastMsgUpdateTime = (last ?? thread.threadInfo)?.createAt ?? thread.createdAt;
      await this.db.threadTable.save(
        { ...thread, ...lastReplyFields(last, this.preview), lastMsgUpdateTime, hasReplies: !!last },
        'put',
      );
    });
  }

  async getThreadLastMessageForThreadId(threadId: string): Promise<RelayJson | undefined> {
    return lastReplyOf(await this.repliesOf([threadId]));
  }

  /** Fetches whether the thread is muted or pinned. Gives its row, or nothing when neither row nor root is stored. */
  async processThreadPreferencePayload(threadId: string): Promise<ThreadRecord | undefined> {
    this.loggerService.info('MessageThreadService: processThreadPreferencePayload for', threadId);
    const { success } = await this.preferences.getUserPreferencesV2(threadId, 'thread');
    return this.persistThreadPreferenceInDb(threadId, success);
  }

  /** Stores preferences that the back end holds; the row takes its new place among the threads. */
  persistThreadPreferenceInDb(threadId: string, preferences: Preferences): Promise<ThreadRecord | undefined> {
    return this.queue.run(threadId, () => this.savePreferences(threadId, preferences));
  }

  /** The stored root, else what the thread's row knows of it; null for a thread that is unknown here. */
  async findRoot(rootId: string): Promise<RelayJson | null> {
    const root = await this.db.messageTable.getById(rootId);
    if (root) return root;
    const thread = await this.db.threadTable.getThreadByID(rootId);
    return thread?.conversationRefId ? rootOfThread(thread) : null;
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

  /** The store looks them up by the beginning of a key, and a peer chooses the ids of its messages. */
  private async repliesOf(rootIds: string[]): Promise<Reply[]> {
    const replies = await this.db.threadTable.getMessageThreadBySrcMsgIds(rootIds);
    return replies.filter(isThreadReply).filter(({ threadId }) => rootIds.includes(threadId));
  }

  private follow(message: RelayJson): void {
    this.refreshConversation(message);
    void this.noteIndex.update(message);
    this.saveMessageToThreadDB(message).catch((error: unknown) =>
      this.loggerService.error('MessageThreadService: could not update the thread of', message.messageId, error),
    );
  }

  private refreshConversation(message: RelayJson): void {
    const conversation = this.conversations.getConversationById(message.conversationRefId);
    if (!conversation) return;
    if (isThreadReply(message)) conversation.isThreadExist = true;
    else if (conversation.lastMessageId === message.messageId) conversation.updateLastMessageObj(message, true);
    else return;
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

  private async saveReply(reply: Reply): Promise<void> {
    const thread = await this.db.threadTable.getThreadByID(reply.threadId);
    if (isTombstone(reply)) {
      if (!thread) return;
      if (isOver(thread.threadInfo, await this.repliesOf([thread.id]))) return this.db.threadTable.deleteThreadById(thread.id);
    }
    if (!thread?.conversationRefId) return this.createThread(reply);
    const last = canBeLastReply(reply) ? await this.lastReplyWith(reply, thread) : undefined;
    await this.db.threadTable.save(
      {
        ...thread,
        ...(last && { ...lastReplyFields(last, this.preview), hasReplies: true }),
        modifiedAt: Math.max(thread.modifiedAt ?? 0, reply.modifyAt),
        threadAvatar: reply.threadAvatar ?? thread.threadAvatar,
        threadTitle: reply.threadTitle ?? thread.threadTitle,
      },
      'put',
    );
  }

  /** A reply that is later than the last one needs no look at the others. */
  private async lastReplyWith(reply: RelayJson, { id, lastMessageObj }: ThreadRecord): Promise<RelayJson | undefined> {
    const isLatest = !!lastMessageObj && resolveMessageTimestamp(reply) > resolveMessageTimestamp(lastMessageObj);
    return isLatest && !isTombstone(reply) && lastMessageObj.contentType !== MessageContentType.reaction
      ? reply
      : this.getThreadLastMessageForThreadId(id);
  }

  /** The row does not wait for the back end: its preferences follow. */
  private async createThread(reply: Reply): Promise<void> {
    const { threadId } = reply;
    const root = await this.db.messageTable.getById(threadId);
    await this.db.threadTable.save(
      constructThreadFromMessage(reply, root, this.users.getCurrentUserLinkId(), this.preview),
      'put',
    );
    this.processThreadPreferencePayload(threadId).catch((error: unknown) =>
      this.loggerService.warn('MessageThreadService: no preferences for thread', threadId, error),
    );
  }

  private async saveRoot(root: RelayJson): Promise<void> {
    if (root.contentType === MessageContentType.reaction) return;
    const { threadTable } = this.db;
    const thread = await threadTable.getThreadByID(root.messageId);
    if (!isThreadOfItsOwn(root)) {
      if (!thread) return;
      const replies = await this.repliesOf([thread.id]);
      if (replies.length === 0 || isOver(root, replies)) return threadTable.deleteThreadById(thread.id);
    } else if (thread?.conversationRefId) {
      const { modifyAt: modifiedAt, threadAvatar, threadTitle } = root;
      await threadTable.save({ ...thread, modifiedAt, threadAvatar, threadTitle }, 'put');
    } else {
      await threadTable.save(constructThreadFromRootMessage(root, this.users.getCurrentUserLinkId(), this.preview), 'put');
    }
    await threadTable.updateRootMessage(root, this.getThreadName(root));
  }

  /** A reply can have replies of its own. */
  private async renewNestedRoot(reply: RelayJson): Promise<void> {
    if (reply.contentType === MessageContentType.reaction) return;
    const thread = await this.db.threadTable.getThreadByID(reply.messageId);
    if (thread?.conversationRefId === reply.conversationRefId)
      await this.db.threadTable.updateRootMessage(reply, this.getThreadName(reply));
  }

  private async savePreferences(threadId: string, preferences: Preferences): Promise<ThreadRecord | undefined> {
    const stored = await this.db.threadTable.getThreadByID(threadId);
    const thread = stored?.conversationRefId ? stored : await this.threadOfLoneRoot(threadId, !!preferences.pinned);
    if (!thread) return undefined;
    const updated: ThreadRecord = {
      ...thread,
      muted: hasValue(preferences, 'muted') ? preferences.muted : thread.muted,
      pinned: hasValue(preferences, 'pinned') ? preferences.pinned : thread.pinned,
      threadPreferencesFetched: true,
    };
    await this.db.threadTable.save(updated, 'put');
    return updated;
  }

  /** A pinned thread is listed even without replies. */
  private async threadOfLoneRoot(rootId: string, isPinned: boolean): Promise<ThreadRecord | undefined> {
    const root = await this.db.messageTable.getById(rootId);
    if (!root) return undefined;
    const thread = constructThreadFromRootMessage(root, root.fromLinkId || root.from, this.preview);
    return { ...thread, lastMessageObj: root, hasReplies: isPinned };
  }
}
