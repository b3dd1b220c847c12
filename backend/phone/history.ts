import {
  type AckPayload,
  DELETION_HEADER,
  followsMessage,
  isThreadReply,
  MessageContentType,
  MessagePayloadType,
  orderIdBehind,
  quoteOf,
  QuoteType,
  type RelayJson,
  sortingBase,
  standsAfter,
} from '@core/records';
import type { Store, Table } from '../store';

/** A message with its place and the user ids of those who have acknowledged it. */
export interface HistoryEntry {
  message: RelayJson;
  read: string[];
  delivered: string[];
}

/** All messages of one account, as its phone keeps them. */
export class History {
  private readonly entries: Table<HistoryEntry>;
  /** Message ids by conversation, each where its message stands, the newest last. */
  private readonly conversations = new Map<string, string[]>();
  /** Of this run, so that a message that comes after its deletion stays away. */
  private readonly deletedIds = new Set<string>();

  constructor(store: Store, linkId: string) {
    this.entries = store.table(`history/${linkId}`);
    const messages = [...this.entries.values()].map(({ message }) => message);
    for (const message of messages.sort((a, b) => (standsAfter(a, b) ? 1 : -1)))
      this.idsOf(message.conversationRefId).push(message.messageId);
  }

  get conversationIds(): string[] {
    return [...this.conversations.keys()];
  }

  find(messageId: string): RelayJson | undefined {
    return this.entries.get(messageId)?.message;
  }

  /** Main line, replies, reactions and system messages, newest first. */
  of(conversationId: string): HistoryEntry[] {
    return (this.conversations.get(conversationId) ?? []).map((messageId) => this.entries.get(messageId)!).reverse();
  }

  newest(conversationId: string, test: (message: RelayJson) => boolean): RelayJson | undefined {
    return this.of(conversationId).find(({ message }) => test(message))?.message;
  }

  lastInMainLine(conversationId: string): RelayJson | undefined {
    return this.newest(
      conversationId,
      (message) => !isThreadReply(message) && message.contentType !== MessageContentType.reaction,
    );
  }

  /** Takes a message as it travels: new, or an edit or deletion of an older one. */
  apply(message: RelayJson): void {
    const { quoteType, deleteChat } = quoteOf(message);
    const stored = this.find(message.messageId);
    if (deleteChat) this.empty(message.conversationRefId, message.modifyAt);
    else if (quoteType === QuoteType.deleted) this.forget(message.messageId);
    else if (this.deletedIds.has(message.messageId)) return;
    else if (!stored) this.put({ message: { ...message, orderId: this.placeFor(message) }, read: [], delivered: [] });
    else if (stored.modifyAt < message.modifyAt)
      this.put({ message: { ...message, orderId: stored.orderId }, read: [], delivered: [] });
  }

  put(entry: HistoryEntry): void {
    const { messageId, conversationRefId } = entry.message;
    if (!this.find(messageId)) {
      const ids = this.idsOf(conversationRefId);
      const before = ids.findLastIndex((id) => standsAfter(entry.message, this.find(id)!));
      ids.splice(before + 1, 0, messageId);
    }
    this.entries.set(messageId, entry);
  }

  note({ messageId, from, type }: AckPayload): void {
    const entry = this.entries.get(messageId);
    const list = type === MessagePayloadType.ackRead ? 'read' : 'delivered';
    if (entry && !entry[list].includes(from)) this.put({ ...entry, [list]: [...entry[list], from] });
  }

  /** The next reading of any of these counts anew. */
  noteUnread(messageId: string, readers: string[]): void {
    const entry = this.entries.get(messageId);
    if (entry) this.put({ ...entry, read: entry.read.filter((id) => !readers.includes(id)) });
  }

  deleteConversation(conversationId: string): void {
    this.empty(conversationId);
    this.conversations.delete(conversationId);
  }

  /** Behind the newest message that it follows, in the main line or in its thread. */
  private placeFor(message: RelayJson): string {
    const base = sortingBase(message);
    const previous = this.idsOf(message.conversationRefId).findLast((id) => {
      const other = this.find(id)!;
      return sortingBase(other) === base && followsMessage(message, other);
    });
    return orderIdBehind(message, previous === undefined ? undefined : this.find(previous));
  }

  /** What was written after `until` stays: a deletion can come long after it was made. */
  private empty(conversationId: string, until = Infinity): void {
    const ids = this.idsOf(conversationId).filter((id) => this.find(id)!.createAt <= until);
    for (const messageId of ids.toReversed()) this.remove(messageId);
  }

  /** Its replies carry its text along, for those who don't have it. */
  private forget(messageId: string): void {
    const { headerText: threadTitle } = DELETION_HEADER;
    for (const { message, ...readers } of this.of(this.find(messageId)?.conversationRefId ?? ''))
      if (message.threadId === messageId) this.put({ message: { ...message, threadTitle }, ...readers });
    this.remove(messageId);
  }

  private remove(messageId: string): void {
    this.deletedIds.add(messageId);
    const ids = this.conversations.get(this.find(messageId)?.conversationRefId ?? '') ?? [];
    const index = ids.lastIndexOf(messageId);
    if (index >= 0) ids.splice(index, 1);
    this.entries.delete(messageId);
  }

  private idsOf(conversationId: string): string[] {
    if (!this.conversations.has(conversationId)) this.conversations.set(conversationId, []);
    return this.conversations.get(conversationId)!;
  }
}
