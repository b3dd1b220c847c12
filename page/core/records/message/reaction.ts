import type { QuoteType } from './message';

/** One person's reaction with one emoji to one message; the row stays when the reaction is taken back. */
export interface ReactionRecord {
  /** Equal to `reactionId`. */
  id: string;
  /** `sourceMsgId`, `text` and `senderLinkId`, joined. */
  reactionId: string;
  /** The reaction message that made the row's present state. */
  messageId: string;
  sourceMsgId: string;
  type: QuoteType.replied | QuoteType.deleted;
  text: string;
  senderId: string;
  senderLinkId: string;
  conversationId: string;
}
