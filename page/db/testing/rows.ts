import { MessageContentType, type RelayJson, type ThreadRecord } from '@core/records';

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

/** A thread of the conversation "chat" under the id of its root. */
export function testThread(id: string, fields: Partial<ThreadRecord> = {}): ThreadRecord {
  return { id, type: 'thread', conversationRefId: 'chat', ownerId: 'ana', ...fields };
}
