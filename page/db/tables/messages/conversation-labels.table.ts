import type { ConversationLabelRecord } from '@core/records';
import { type RowFields, TableName } from '../../stores';
import { WorkerTable } from '../worker-table';

const READ_FAILED = 'ConversationLabelsTable:- error during getting conversation labels';

/** The labels of notes, one row each. */
export class ConversationLabelsTable extends WorkerTable<TableName.conversationLabelsDB> {
  constructor() {
    super(TableName.conversationLabelsDB, 'ConversationLabels');
  }

  save(row: ConversationLabelRecord): Promise<ConversationLabelRecord> {
    return this.putRow(row, 'ConversationLabels::Webworker Error occurs when saving the conversationLabels into db');
  }

  bulkPut(rows: readonly ConversationLabelRecord[]): Promise<void> {
    return this.putRows(rows, 'ConversationLabels::Webworker Error occurs when saving the conversationLabels list into db');
  }

  updateFieldsInConversationLabelsDB(fields: RowFields<ConversationLabelRecord>): Promise<ConversationLabelRecord | undefined> {
    return this.updateRow(
      fields,
      'ConversationLabels::Webworker Error occur while updating conversationLabels fields of conversationLabels db',
    );
  }

  /** Passes a failure on. */
  getAllConversationLabels(): Promise<ConversationLabelRecord[]> {
    return this.send('getAll', {}, READ_FAILED);
  }

  /** Passes a failure on. */
  getById(id: string): Promise<ConversationLabelRecord | undefined> {
    return this.send('get', { query: { id } }, READ_FAILED);
  }

  async getConversationLabelListByConvoId(convoId: string): Promise<ConversationLabelRecord[]> {
    if (convoId) return this.attempt('getConversationLabelListByConvoId', { query: { convoId } }, READ_FAILED, []);
    this.loggerService.warn('ConversationLabelsTable:- skipped getConversationLabelListByConvoId due to missing convoId.');
    return [];
  }

  /** Nothing after a failure. */
  getConversationLabelListByMessageId(messageId: string): Promise<ConversationLabelRecord[] | undefined> {
    return this.attempt('getConversationLabelListByMessageId', { query: { messageId } }, READ_FAILED, undefined);
  }

  deleteById(id: string): Promise<void> {
    return this.deleteRow(id, 'ConversationLabels:- error during delete conversation label');
  }
}
