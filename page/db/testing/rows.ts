import { TestBed } from '@angular/core/testing';
import { generateThreadSortingId, MessageContentType, type RelayJson, type ThreadRecord } from '@core/records';
import { DbWorker } from '../channel/db-worker';
import { DbOperationService } from '../db-operation.service';
import { TableName } from '../stores';

/** A text message with an id like "m007" in the conversation "chat", created at the time of its sequence id. */
export function testMessage(sequenceId: number, fields: Partial<RelayJson> = {}): RelayJson {
  return {
    messageId: `m${String(sequenceId).padStart(3, '0')}`,
    conversationRefId: 'chat',
    from: 'ana',
    sequenceId,
    createAt: sequenceId,
    modifyAt: sequenceId,
    contentType: MessageContentType.text,
    msg: `Text ${sequenceId}`,
    ...fields,
  };
}

/** Puts a thread of the conversation "chat" into the store, without any messages, and announces it. */
export async function storeThread(id: string, fields: Partial<ThreadRecord> = {}): Promise<void> {
  const thread: ThreadRecord = { id, type: 'thread', conversationRefId: 'chat', ...fields };
  const row = { sortingId: generateThreadSortingId(thread), ...thread };
  await TestBed.inject(DbWorker).send({ operationType: 'put', dbName: TableName.threadDB, payload: row });
  TestBed.inject(DbOperationService).threadTable.announce({ changedThreads: [row], deletedThreadIds: [] });
}
