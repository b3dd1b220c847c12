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

/** A muted thread is silent only while the window has the focus. */
export function deservesNotification(facts: NotificationFacts): boolean {
  if (facts.isOwn || facts.isSystemMessage || facts.isReadByMe || facts.isSilenced) return false;
  if (!facts.isWindowFocused) return true;
  if (facts.isThreadMuted) return false;
  return facts.isModalOpen || !facts.isOnScreen || facts.isColumnDisabled;
}
