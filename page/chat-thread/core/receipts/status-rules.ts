import { MessageStatus } from '@core/records';

/** What is known of one message's way. `deliveredCount` are those who have it and have not read it. */
export interface Receipts {
  readCount: number;
  deliveredCount: number;
  isSent: boolean;
  isPending: boolean;
}

/** "seen" is the double tick in gold; in a group an eye stands for readers, in gold once all have read. */
export type StatusMark = 'pending' | 'sent' | 'delivered' | 'seen' | 'seenBySome' | 'seenByAll';

/** `others` are the people who can receive the message: one, or a group's members without the writer. */
export function statusFromReceipts(
  { readCount, deliveredCount, isSent, isPending }: Receipts,
  others: number,
): MessageStatus | null {
  if (others > 0) {
    // Those who left since are still counted, so there can be more receipts than members.
    if (readCount >= others) return MessageStatus.read;
    if (readCount + deliveredCount >= others) return MessageStatus.delivered;
    if (readCount + deliveredCount > 0) return MessageStatus.sent;
  }
  if (isSent) return MessageStatus.sent;
  return isPending ? MessageStatus.pending : null;
}

export function statusMark(
  status: MessageStatus | null,
  readCount: number,
  { isOwn, isGroup }: { isOwn: boolean; isGroup: boolean },
): StatusMark | null {
  if (isGroup && readCount > 0) return status === MessageStatus.read ? 'seenByAll' : 'seenBySome';
  return isOwn && status !== null ? TICKS[status] : null;
}

const TICKS: Record<MessageStatus, StatusMark> = {
  [MessageStatus.pending]: 'pending',
  [MessageStatus.sent]: 'sent',
  [MessageStatus.delivered]: 'delivered',
  [MessageStatus.read]: 'seen',
};
