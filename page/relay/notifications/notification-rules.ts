/** What is known of a message and of the window at the moment of deciding. */
export interface NotificationFacts {
  isOwn: boolean;
  isSystemMessage: boolean;
  isReadByMe: boolean;
  /** The conversation is muted or archived. */
  isSilenced: boolean;
  isWindowFocused: boolean;
  isThreadMuted: boolean;
  isModalOpen: boolean;
  /** A column shows the message's thread or, outside a thread, its conversation. */
  isOnScreen: boolean;
  isColumnDisabled: boolean;
}

/** By the system, or, for what appears before the person's eyes, by their screen reader alone. */
export type Notice = 'shown' | 'spoken';

/** A muted thread is silent only while the window has the focus. */
export function noticeFor(facts: NotificationFacts): Notice | null {
  if (facts.isOwn || facts.isSystemMessage || facts.isSilenced || (facts.isWindowFocused && facts.isThreadMuted)) return null;
  if (facts.isWindowFocused && facts.isOnScreen && !facts.isModalOpen && !facts.isColumnDisabled) return 'spoken';
  return facts.isReadByMe ? null : 'shown';
}
