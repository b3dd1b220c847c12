import { createMessageStatusRecord, DELIVERED_COUNT, MessageStatus, type MessageStatusRecord, READ_COUNT } from '@core/records';

/** The `count` in the user's row of an own message. */
export const AUTHOR = 0;
/** The `count` in the user's row of a message that was read and marked unread since: the user stays among its readers. */
export const FORMER_READER = 2;

/** Names a message and where it stands. Every status row repeats it. */
export interface MessageRef {
  messageId: string;
  conversationRefId: string;
  /** The root's id, for a reply. */
  threadId: string | null;
  sequenceId: number | null;
}

/**
 * How far one message has come. Two sources tell of the same people, their receipts and the back end's counts, so the
 * larger one holds and they are never added up. Those who read and those reached only ever grow.
 */
export class MessageReceipts {
  /** Link ids. */
  readonly readers = new Set<string>();
  /** Link ids of those who received the message and have not read it. */
  readonly receivers = new Set<string>();
  /** Set on the account's own messages only. */
  ownStatus?: MessageStatus.pending | MessageStatus.sent;
  /** Unknown until the user reads the message, marks it unread, or its rows are loaded. */
  isReadByMe?: boolean;
  updatedAt?: Date;
  /** A view has loaded the counts, and need not do so again. */
  isLoaded = false;
  /** The counts are known, from the store, the back end or a receipt. */
  isCounted = false;
  private reportedRead = 0;
  private reportedReached = 0;

  get readCount(): number {
    return Math.max(this.readers.size, this.reportedRead);
  }

  /** Received and not read. */
  get deliveredCount(): number {
    return Math.max(this.readers.size + this.receivers.size, this.reportedReached) - this.readCount;
  }

  /** False when the person had received or read it already. */
  addReceiver(linkId: string): boolean {
    if (this.readers.has(linkId) || this.receivers.has(linkId)) return false;
    this.receivers.add(linkId);
    this.isCounted = true;
    return true;
  }

  /** False when the person had read it already. */
  addReader(linkId: string): boolean {
    if (this.readers.has(linkId)) return false;
    this.receivers.delete(linkId);
    this.readers.add(linkId);
    this.isCounted = true;
    return true;
  }

  /** Takes the back end's counts; false when they tell nothing new. A malformed count counts as 0. */
  report(read: unknown, delivered: unknown): boolean {
    const before = { isCounted: this.isCounted, read: this.readCount, delivered: this.deliveredCount };
    this.reportedRead = Math.max(this.reportedRead, asCount(read));
    this.reportedReached = Math.max(this.reportedReached, asCount(read) + asCount(delivered));
    this.isCounted = true;
    return !before.isCounted || before.read !== this.readCount || before.delivered !== this.deliveredCount;
  }

  /** Merges the message's stored rows into what has been learnt since they were asked for. */
  restore(rows: MessageStatusRecord[], ownLinkId: string): void {
    const readRow = rows.find((row) => row.userLinkId === READ_COUNT);
    const deliveredRow = rows.find((row) => row.userLinkId === DELIVERED_COUNT);
    for (const row of rows) if (row !== readRow && row !== deliveredRow) this.restorePerson(row, ownLinkId);
    if (readRow || deliveredRow) this.report(readRow?.count, deliveredRow?.count);
    if (this.isCounted) this.updatedAt ??= new Date(Math.max(0, ...rows.map(({ modifyAt }) => modifyAt ?? 0)));
  }

  /** The two rows that keep the counts. */
  countRows({ messageId, conversationRefId, threadId }: MessageRef): MessageStatusRecord[] {
    return [
      createMessageStatusRecord(messageId, READ_COUNT, MessageStatus.read, conversationRefId, null, threadId, this.readCount),
      createMessageStatusRecord(
        messageId,
        DELIVERED_COUNT,
        MessageStatus.delivered,
        conversationRefId,
        null,
        threadId,
        this.deliveredCount,
      ),
    ];
  }

  private restorePerson({ userLinkId, messageStatus, count }: MessageStatusRecord, ownLinkId: string): void {
    const isOwnRow = userLinkId === ownLinkId;
    if (messageStatus === MessageStatus.pending || messageStatus === MessageStatus.sent) {
      if (isOwnRow && this.ownStatus !== MessageStatus.sent) this.ownStatus = messageStatus;
      return;
    }
    const isRead = messageStatus === MessageStatus.read;
    if (isOwnRow) this.isReadByMe ??= isRead;
    // An author who marked the own message unread is none of its recipients.
    if (isOwnRow && count === AUTHOR) this.ownStatus = MessageStatus.sent;
    else if (isRead || count === FORMER_READER) this.addReader(userLinkId);
    else this.addReceiver(userLinkId);
  }
}

/** One person's row. Only the user's own has another `count` than 1. */
export function statusRow(ref: MessageRef, linkId: string, status: MessageStatus, count = 1): MessageStatusRecord {
  return createMessageStatusRecord(ref.messageId, linkId, status, ref.conversationRefId, ref.sequenceId, ref.threadId, count);
}

function asCount(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;
}
