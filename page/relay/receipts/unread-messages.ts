import type { MessagePlace } from './message-receipts';

export interface FirstUnread {
  messageId: string | null;
  sequenceId: number | null;
}

const NONE: ReadonlySet<string> = new Set();

/** The messages that the user has not read. A key is a conversation's id, for its main line, or a thread root's. */
export class UnreadMessages {
  private readonly places = new Map<string, MessagePlace>();
  private readonly byKey = new Map<string, Set<string>>();
  private readonly repliesByConversation = new Map<string, Set<string>>();

  add(place: MessagePlace): void {
    this.remove(place.messageId);
    this.places.set(place.messageId, place);
    addTo(this.byKey, place.threadId ?? place.conversationRefId, place.messageId);
    if (place.threadId) addTo(this.repliesByConversation, place.conversationRefId, place.messageId);
  }

  /** Gives where the message lay, or nothing when it was not unread. */
  remove(messageId: string): MessagePlace | undefined {
    const place = this.places.get(messageId);
    if (!place) return undefined;
    this.places.delete(messageId);
    removeFrom(this.byKey, place.threadId ?? place.conversationRefId, messageId);
    removeFrom(this.repliesByConversation, place.conversationRefId, messageId);
    return place;
  }

  placeOf(messageId: string): MessagePlace | undefined {
    return this.places.get(messageId);
  }

  under(key: string): ReadonlySet<string> {
    return this.byKey.get(key) ?? NONE;
  }

  /** The unread replies of all threads of a conversation. */
  repliesIn(conversationId: string): ReadonlySet<string> {
    return this.repliesByConversation.get(conversationId) ?? NONE;
  }

  /** Everything unread under a key; for a conversation, its threads included. */
  allOf(key: string): MessagePlace[] {
    return [...this.under(key), ...this.repliesIn(key)].map((id) => this.places.get(id)!);
  }

  count(key: string): number {
    return this.under(key).size + this.repliesIn(key).size;
  }

  /** The earliest of these; one without a sequence id only when no other has one. */
  first(messageIds: Iterable<string>): FirstUnread {
    let first: FirstUnread = { messageId: null, sequenceId: null };
    for (const messageId of messageIds) {
      const { sequenceId } = this.places.get(messageId)!;
      if (!first.sequenceId || (sequenceId && sequenceId < first.sequenceId)) first = { messageId, sequenceId };
    }
    return first;
  }

  clear(): void {
    for (const map of [this.places, this.byKey, this.repliesByConversation]) map.clear();
  }
}

function addTo(sets: Map<string, Set<string>>, key: string, id: string): void {
  sets.set(key, (sets.get(key) ?? new Set<string>()).add(id));
}

function removeFrom(sets: Map<string, Set<string>>, key: string, id: string): void {
  const set = sets.get(key);
  set?.delete(id);
  if (set?.size === 0) sets.delete(key);
}
