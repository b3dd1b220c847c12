import { QueryType, RelayMessageType } from '@core/records';
import type { UpstreamMessage } from '../connection/mqtt-connector.service';

/** A shorter answer is the phone's last. */
export const HISTORY_PAGE_SIZE = 25;
/** So many messages are asked for in search of one that the phone may not have, such as a deleted or a forged one. */
export const SEARCHED_MESSAGES = 500;

/** Asks the phone for the page before that message, or for its newest one. The answer bears the same `messageId`. */
export function historyQuery(conversationId: string, isGroup: boolean, lastMessageId: string): UpstreamMessage {
  return {
    messageType: RelayMessageType.query,
    queryType: QueryType.message,
    messageId: crypto.randomUUID(),
    payloads: [],
    receivers: [],
    conversationRefId: isGroup ? '' : conversationId,
    groupRefId: isGroup ? conversationId : '',
    lastMessageId,
    offset: 0,
  };
}
