import { type Observable, Subject } from 'rxjs';
import {
  type Holdings,
  type MediaRecord,
  MessageContentType,
  type ReactionRecord,
  type RecentDeletionsRecord,
  type RelayJson,
} from '@core/records';
import { type HistoryBound, messageRange, TableName } from '../../stores';
import type { Belongings, RowWrite, SavedMessage } from '../../worker/message-operations';
import type { LastMessage } from '../../worker/message-places';
import type { Unsent } from '../../worker/new-beginning';
import type { RowRepair } from '../../worker/row-repair';
import { WorkerTable } from '../worker-table';
import type { ThreadTable } from './thread.table';

const INSERT_FAILED = 'MessageTable::Webworker Error occur while inserting message into message db';
const READ_FAILED = 'MessageTable:- error during getting messages';
const DELETE_CONVERSATION_FAILED = 'MessageTable:- error during delete conversation';

/** The messages. A `key` is a conversation's id, or the id of a thread's root for its replies; a `cursor` is a sorting id. */
export class MessageTable extends WorkerTable<TableName.messageDB> {
  private readonly changes$ = new Subject<RelayJson>();
  private readonly textChanges$ = new Subject<RelayJson>();
  private readonly searchIndexChanges$ = new Subject<RelayJson>();

  constructor(private readonly threadTable: ThreadTable) {
    super(TableName.messageDB, 'MessageTable');
  }

  /** Saved and updated messages, once they are stored. Of a bulk write only the reactions. */
  onMessageDbChanges(): Observable<RelayJson> {
    return this.changes$.asObservable();
  }

  /** Messages whose text is new, and all of a bulk write. */
  onMessageTextChanges(): Observable<RelayJson> {
    return this.textChanges$.asObservable();
  }

  /** Every message that was written. */
  onMessageSearchIndexChanges(): Observable<RelayJson> {
    return this.searchIndexChanges$.asObservable();
  }

  /**
   * Stores, announces and answers the record in its stored form, even when the store has kept a newer one in its place. One
   * without an order id gets its place now; `last` is the conversation's last message, which need not be stored here. A record
   * without a sequence id is not announced.
   */
  async save(record: RelayJson, { last }: { last?: LastMessage } = {}): Promise<RelayJson> {
    if (this.warnsOfNothing(record)) return record;
    const saved = await this.write('saveMessage', { payload: record, query: { last } }, INSERT_FAILED);
    return this.announceSaved(record, saved);
  }

  /** The same for all of the records with what belongs to them, or for none. */
  async saveTogether(records: readonly RelayJson[], belongings: Belongings): Promise<RelayJson[]> {
    const saved = await this.write('saveTogether', { payload: [...records], query: belongings }, INSERT_FAILED);
    return records.map((record, index) => this.announceSaved(record, saved[index]));
  }

  /** Changes a message whose upload has failed, and puts it last in its conversation. Null when another has done so before. */
  async renewFailed(messageId: string, fields: Partial<RelayJson>): Promise<RelayJson | null> {
    const renewal = await this.write('renewFailed', { query: { id: messageId }, payload: fields }, INSERT_FAILED);
    const { result: row, threads } = renewal;
    this.threadTable.announce(threads);
    if (row) this.announce(row, false);
    return row ?? null;
  }

  /** Stores all of the records as they are, or none: the caller gives them their stored form. */
  async bulkPut(records: readonly RelayJson[]): Promise<void> {
    if (this.warnsOfNothing(records, 'bulk save')) return;
    this.threadTable.announce(await this.write('putMessages', { payload: [...records] }, INSERT_FAILED));
    this.announceBulk(records);
  }

  /**
   * The same for a page of the phone's history that was compared with the rows of the messages `held`. Answers it without those that
   * have been deleted, here or since then.
   */
  async saveHistory(records: readonly RelayJson[], held: readonly string[]): Promise<RelayJson[]> {
    const page = { payload: [...records], query: { held } };
    const { result: ids, threads } = await this.write('putHistory', page, INSERT_FAILED);
    this.threadTable.announce(threads);
    const stored = records.filter(({ messageId }) => ids.includes(messageId));
    this.announceBulk(stored);
    return stored;
  }

  /** A reaction, and the message that it came as, in its stored form. False when it does not stand. */
  async saveReaction(row: ReactionRecord, message: RelayJson): Promise<boolean> {
    const stands = await this.write('saveReaction', { payload: message, query: { row } }, INSERT_FAILED);
    if (stands !== undefined) this.announceBulk([message]);
    return !!stands;
  }

  /** Answers the row as it is stored afterwards, null when there is none. Fields that change nothing are not announced. */
  async updateFieldsInMessageDB(
    fields: Partial<RelayJson> & { messageId: string },
    files?: readonly RowWrite<MediaRecord>[],
  ): Promise<RelayJson | null> {
    if (!fields?.messageId) {
      this.loggerService.warn('MessageTable::updateFieldsInMessageDB skipped due to missing messageId');
      return null;
    }
    const { result, threads } = await this.write(
      'updateMessage',
      { query: { id: fields.messageId, files }, payload: { ...fields, readCount: 0, deliveredCount: 0 } },
      'MessageTable::Webworker Error occur while updating message fields of message db',
    );
    const { before, after } = result;
    this.threadTable.announce(threads);
    if (after) this.announce(after, after.msg !== before?.msg);
    else if (before)
      this.loggerService.log('MessageTable::updateFieldsInMessageDB skipping no-op update for messageId', fields.messageId);
    return after ?? before ?? null;
  }

  /** Takes in a version of a note that may be older than the stored one. Answers the row as it is stored afterwards, if there is one. */
  async joinNote(version: RelayJson): Promise<RelayJson | undefined> {
    const { result, threads } = await this.write('joinNote', { payload: version }, 'MessageTable:- error in joinNote');
    this.threadTable.announce(threads);
    if (result.after) this.announce(result.after, false);
    return result.after ?? result.before;
  }

  /** For an own message that has left. Announces and answers its row when others have put it in another place than this device. */
  async settlePlace(messageId: string): Promise<RelayJson | undefined> {
    const settled = await this.write('settlePlace', { query: { messageId } }, 'MessageTable:- error in settlePlace');
    const { result: moved, threads } = settled;
    this.threadTable.announce(threads);
    if (moved) this.announce(moved, false);
    return moved;
  }

  /** From now on whatever is written comes here by itself, if it doesn't already. */
  async noteHeldSince(): Promise<void> {
    await this.write('noteHeldSince', {}, 'MessageTable:- error in noteHeldSince');
  }

  /**
   * Has the history fetched anew: drops it, the conversations and whatever else repeats or describes it, save what is given and what
   * drafts are about; or leaves all as it was. Whatever is written from now on comes here by itself.
   */
  async beginAnew(unsent: Unsent): Promise<void> {
    await this.write('beginAnew', { query: unsent }, 'MessageTable:- error in beginAnew');
  }

  /** For rows that were stored by earlier rules, of which all that is noted is given. Answers how many were changed. */
  repairRows(holdings: Holdings): Promise<RowRepair> {
    return this.write('repairRows', { payload: holdings }, 'MessageTable:- error in repairRows');
  }

  /**
   * For a message that is on the phone: unless it is held here too, the older ones have lost their neighbours. Answers the last of
   * these.
   */
  async markGapBefore(message: RelayJson): Promise<RelayJson | undefined> {
    const row = await this.write('markGapBefore', { payload: message }, 'MessageTable:- error in markGapBefore');
    if (row) this.announceGaps([row]);
    return row;
  }

  /** For messages that turn out to be followed by a gap. */
  announceGaps(rows: readonly RelayJson[]): void {
    for (const row of rows) this.announce(row, false);
  }

  /** Null when there is none, and after a failure. */
  async getById(messageId: string): Promise<RelayJson | null> {
    const failureText = 'MessageTable::Webworker Error occur while getting message by id from db';
    return (await this.attempt('get', { query: { id: messageId } }, failureText, null)) ?? null;
  }

  /** Like `getById`, but passes a failure on: for a caller that throws something away when there is no such message. */
  async getStoredById(messageId: string): Promise<RelayJson | null> {
    return (await this.send('get', { query: { id: messageId } }, READ_FAILED)) ?? null;
  }

  /** The messages just below the cursor, the newest without one; oldest first. */
  getPaginatedMessages(key: string, cursor?: string | null, limit?: number): Promise<RelayJson[]> {
    const sortingId = { lowerBound: key, upperBound: cursor || messageRange(key).upperBound };
    return this.attempt('findBySortingId', { query: { sortingId, limit } }, 'MessageTable:- error in getPaginatedMessages', []);
  }

  /** The messages just above the cursor, none without one; newest first. */
  getNewerPaginatedMessages(key: string, cursor?: string | null, limit?: number): Promise<RelayJson[]> {
    const { upperBound } = messageRange(key);
    const query = { sortingId: { lowerBound: cursor || upperBound, upperBound }, limit };
    return this.attempt('findNewMessageBySortingId', { query }, 'MessageTable:- error in getNewerPaginatedMessages', []);
  }

  /** One page from the first unread message on, oldest first. Without that message, the `limit` newest. */
  getFirstUnreadPaginatedMessages(key: string, firstUnreadOrderId?: string | null, limit?: number): Promise<RelayJson[]> {
    if (!firstUnreadOrderId) return this.getPaginatedMessages(key, null, limit);
    const query = { sortingId: { ...messageRange(key), lowerBound: `${key}_${firstUnreadOrderId}` } };
    return this.attempt('findBySortingIdTopToBottom', { query }, 'MessageTable:- error in getFirstUnreadPaginatedMessages', []);
  }

  /** The first page, oldest first. */
  getOldestMessages(key: string): Promise<RelayJson[]> {
    return this.attempt('getOldestMessagesByConv', { query: { convId: key } }, READ_FAILED, []);
  }

  /** The next page across all conversations, strictly above the order id. */
  getPaginatedMessagesByOrderId(orderId: string): Promise<RelayJson[]> {
    return this.attempt(
      'getMessagesByOrderId',
      { query: { orderId } },
      'MessageTable:- error in getPaginatedMessagesByOrderId',
      [],
    );
  }

  /** Nothing while no message is stored, and after a failure. */
  getHighestOrderId(): Promise<string | undefined> {
    return this.attempt('getHighestOrderId', {}, READ_FAILED, undefined);
  }

  /** Those that have failed too. Passes a failure on. */
  getUnfinishedUploads(): Promise<RelayJson[]> {
    return this.send('getUnfinishedUploads', {}, READ_FAILED);
  }

  getMessageIdsByConvRefId(key: string): Promise<string[]> {
    return this.attempt('getAllMessageIdsByConv', { query: { convId: key } }, READ_FAILED, []);
  }

  getMessagesByConvRefId(key: string): Promise<RelayJson[]> {
    return this.attempt('getAllMessagesByConv', { query: { convId: key } }, READ_FAILED, []);
  }

  /** Passes a failure on. */
  getAllMessages(): Promise<RelayJson[]> {
    return this.send('getAll', {}, 'MessageTable::Webworker Error occur getting all messages');
  }

  /** The row alone; `DbOperationService.deleteSingleMessage` also takes what hangs on it. */
  deleteMessageById(messageId: string): Promise<void> {
    return this.deleteRow(messageId, 'MessageTable:- error during delete message');
  }

  /** The rows alone; `DbOperationService.deleteChatHistory` also takes what hangs on them. */
  deleteMessageByConvRefId(key: string): Promise<number | undefined> {
    return this.attempt('deleteMsgByConv', { query: { convId: key } }, DELETE_CONVERSATION_FAILED, undefined);
  }

  deleteMessageByConvRefIdToSortingId(key: string, sortingId: string): Promise<number | undefined> {
    return this.attempt(
      'deleteMsgByConvToSortingId',
      { query: { convId: key, sortingId } },
      DELETE_CONVERSATION_FAILED,
      undefined,
    );
  }

  /** See `DbOperationService.deleteSingleMessage`. */
  async deleteWithDependents(messageId: string, deletions?: RecentDeletionsRecord): Promise<string[]> {
    const deletion = { query: { messageId }, payload: deletions };
    const failureText = 'MessageTable:- error during delete message';
    const { messageIds, ...threads } = await this.write('deleteSingleMessage', deletion, failureText);
    this.threadTable.announce(threads);
    return messageIds;
  }

  /** See `DbOperationService.deleteChatHistory`. */
  async deleteHistoryWithDependents(convId: string, upTo?: HistoryBound): Promise<string[]> {
    const query = { convId, upTo };
    const { messageIds, ...threads } = await this.write('deleteChatHistory', { query }, DELETE_CONVERSATION_FAILED);
    this.threadTable.announce(threads);
    return messageIds;
  }

  /** What was written in the conversation until then has been deleted; 0 when nothing was. Passes a failure on. */
  deletedUntil(convId: string): Promise<number> {
    return this.send('deletedUntil', { query: { convId } }, READ_FAILED);
  }

  private announceSaved(record: RelayJson, { hasNewText, threads, ...place }: SavedMessage): RelayJson {
    this.threadTable.announce(threads);
    const row: RelayJson = { ...record, ...place, readCount: 0, deliveredCount: 0 };
    delete row.messageStatus;
    if (row.sequenceId) this.announce(row, hasNewText);
    return row;
  }

  private announceBulk(records: readonly RelayJson[]): void {
    for (const record of records) {
      this.searchIndexChanges$.next(record);
      if (record.contentType === MessageContentType.reaction) this.changes$.next(record);
      this.textChanges$.next(record);
    }
  }

  private announce(row: RelayJson, hasNewText: boolean): void {
    this.changes$.next(row);
    this.searchIndexChanges$.next(row);
    if (hasNewText) this.textChanges$.next(row);
  }
}
