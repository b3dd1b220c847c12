import {
  type AckPayload,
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
  /** Message ids by conversation. */
  private readonly conversations = new Map<string, Set<string>>();
  /** Of this run, so that a message that comes after its deletion stays away. */
  private readonly deletedIds = new Set<string>();

  constructor(store: Store, linkId: string) {
    this.entries = store.table(`history/${linkId}`);
    for (const { message } of this.entries.values()) this.idsOf(message.conversationRefId).add(message.messageId);
  }

  get conversationIds(): string[] {
    return [...this.conversations.keys()];
  }

  find(messageId: string): RelayJson | undefined {
    return this.entries.get(messageId)?.message;
  }

  /** Main line, replies, reactions and system messages, newest first. */
  of(conversationId: string): HistoryEntry[] {
    return this.entriesOf(conversationId).sort(({ message: a }, { message: b }) => (standsAfter(a, b) ? -1 : 1));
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
    if (deleteChat) this.empty(message.conversationRefId);
    else if (quoteType === QuoteType.deleted) this.remove(message.messageId);
    else if (this.deletedIds.has(message.messageId)) return;
    else if (!stored) this.put({ message: { ...message, orderId: this.placeFor(message) }, read: [], delivered: [] });
    else if (stored.modifyAt < message.modifyAt)
      this.put({ message: { ...message, orderId: stored.orderId }, read: [], delivered: [] });
  }

  put(entry: HistoryEntry): void {
    this.idsOf(entry.message.conversationRefId).add(entry.message.messageId);
    this.entries.set(entry.message.messageId, entry);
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
    const previous = this.entriesOf(message.conversationRefId)
      .map((entry) => entry.message)
      .filter((other) => sortingBase(other) === sortingBase(message) && followsMessage(message, other))
      .reduce<RelayJson | undefined>((last, other) => (last && standsAfter(last, other) ? last : other), undefined);
    return orderIdBehind(message, previous);
  }

  private entriesOf(conversationId: string): HistoryEntry[] {
    return [...(this.conversations.get(conversationId) ?? [])].map((messageId) => this.entries.get(messageId)!);
  }

  private empty(conversationId: string): void {
    for (const messageId of this.idsOf(conversationId)) this.remove(messageId);
  }

  private remove(messageId: string): void {
    this.deletedIds.add(messageId);
    this.conversations.get(this.find(messageId)?.conversationRefId ?? '')?.delete(messageId);
    this.entries.delete(messageId);
  }

  private idsOf(conversationId: string): Set<string> {
    if (!this.conversations.has(conversationId)) this.conversations.set(conversationId, new Set());
    return this.conversations.get(conversationId)!;
  }
}
