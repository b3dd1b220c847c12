import type { MessageRef } from './message-receipts';

export interface FirstUnread {
  messageId: string | null;
  sequenceId: number | null;
}

const NONE: ReadonlySet<string> = new Set();

/** The messages that the user has not read. A key is a conversation's id, for its main line, or a thread root's. */
export class UnreadMessages {
  private readonly refs = new Map<string, MessageRef>();
  private readonly byKey = new Map<string, Set<string>>();
  private readonly repliesByConversation = new Map<string, Set<string>>();

  add(ref: MessageRef): void {
    this.remove(ref.messageId);
    this.refs.set(ref.messageId, ref);
    addTo(this.byKey, ref.threadId ?? ref.conversationRefId, ref.messageId);
    if (ref.threadId) addTo(this.repliesByConversation, ref.conversationRefId, ref.messageId);
  }

  /** Gives where the message lay, or nothing when it was not unread. */
  remove(messageId: string): MessageRef | undefined {
    const ref = this.refs.get(messageId);
    if (!ref) return undefined;
    this.refs.delete(messageId);
    removeFrom(this.byKey, ref.threadId ?? ref.conversationRefId, messageId);
    removeFrom(this.repliesByConversation, ref.conversationRefId, messageId);
    return ref;
  }

  refOf(messageId: string): MessageRef | undefined {
    return this.refs.get(messageId);
  }

  under(key: string): ReadonlySet<string> {
    return this.byKey.get(key) ?? NONE;
  }

  /** The unread replies of all threads of a conversation. */
  repliesIn(conversationId: string): ReadonlySet<string> {
    return this.repliesByConversation.get(conversationId) ?? NONE;
  }

  /** Everything unread under a key; for a conversation, its threads included. */
  allOf(key: string): MessageRef[] {
    return [...this.under(key), ...this.repliesIn(key)].map((id) => this.refs.get(id)!);
  }

  count(key: string): number {
    return this.under(key).size + this.repliesIn(key).size;
  }

  /** The earliest of these; one without a sequence id only when no other has one. */
  first(messageIds: Iterable<string>): FirstUnread {
    let first: FirstUnread = { messageId: null, sequenceId: null };
    for (const messageId of messageIds) {
      const { sequenceId } = this.refs.get(messageId)!;
      if (!first.sequenceId || (sequenceId && sequenceId < first.sequenceId)) first = { messageId, sequenceId };
    }
    return first;
  }

  clear(): void {
    for (const map of [this.refs, this.byKey, this.repliesByConversation]) map.clear();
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
