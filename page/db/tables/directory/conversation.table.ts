import { type Observable, Subject } from 'rxjs';
import { type ConversationRow, generateConversationSortingId, type RelayJson } from '@core/records';
import { type RowFields, TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

/** The conversations, as `mapToDbInterface` gives them. Its reads pass a failure on. */
export class ConversationTable extends WorkerTable<TableName.conversationDB> {
  private readonly changes$ = new Subject<ConversationRow>();

  constructor() {
    super(TableName.conversationDB, 'ConversationTable');
  }

  /** Saved and updated rows; none of a bulk write. */
  onConversationChange(): Observable<ConversationRow> {
    return this.changes$.asObservable();
  }

  /** Stores, announces and answers the row with a fresh sorting id. */
  async save(conversation: ConversationRow): Promise<ConversationRow> {
    if (this.warnsOfNothing(conversation)) return conversation;
    const row = { ...conversation, sortingId: generateConversationSortingId(conversation) };
    await this.putRow(row, 'ConversationTable::Webworker Error occurs when saving the conversation into db');
    this.changes$.next(row);
    return row;
  }

  bulkPut(conversations: readonly ConversationRow[]): Promise<void> {
    return this.putRows(conversations, 'ConversationTable::Webworker Error occurs when saving the conversation list into db');
  }

  /** See `DbOperationService.saveConversationList`. */
  saveList(conversations: readonly ConversationRow[], lastMessages: RelayJson[]): Promise<RelayJson[]> {
    const rows = conversations.map((row) => ({ ...row, sortingId: generateConversationSortingId(row) }));
    const failureText = 'ConversationTable::Webworker Error occurs when saving the list of the phone into db';
    return this.write('saveConversationList', { payload: rows, query: { lastMessages } }, failureText);
  }

  /** Leaves the sorting id as it is. */
  async updateFieldsInConvoDB(fields: RowFields<ConversationRow>): Promise<ConversationRow | undefined> {
    const row = await this.updateRow(
      fields,
      'ConversationTable::Webworker Error occur while updating conversation fields of conversation db',
    );
    if (row) this.changes$.next(row);
    return row;
  }

  getAllConversation(): Promise<ConversationRow[]> {
    return this.send('getAll', {}, 'ConversationTable::Webworker Error occur while getting all convo from db');
  }

  getById(id: string): Promise<ConversationRow | undefined> {
    return this.send('get', { query: { id } }, 'ConversationTable::Webworker Error occur while getting convo by id from db');
  }

  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'ConversationTable:- error during delete conversation');
  }
}
