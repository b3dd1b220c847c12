import {
  createMessageStatusRecord,
  MessageContentType,
  MessageStatus,
  type MessageStatusRecord,
  type RelayJson,
} from '@core/records';
import { toStoredMessage } from '@db/worker/message-places';

export const OWN_LINK_ID = crypto.randomUUID();
export const CONVERSATIONS = Array.from({ length: 2000 }, () => crypto.randomUUID());
/** Holds every second message. */
export const LONG_CONVERSATION = CONVERSATIONS[0];

const LETTERS = 'eeettaaooiinnsshhrrdlcumwfgypbvk';
const VOCABULARY = Array.from({ length: 20_000 }, () =>
  Array.from({ length: 2 + below(8) }, () => LETTERS[below(LETTERS.length)]).join(''),
);

export function sampleMessage(sequenceId: number, conversationRefId = conversationOf(sequenceId)): RelayJson {
  const createAt = 1_700_000_000_000 + sequenceId * 1000;
  return toStoredMessage({
    messageId: crypto.randomUUID(),
    conversationRefId,
    from: conversationRefId,
    fromLinkId: conversationRefId,
    receivers: [OWN_LINK_ID],
    senderName: 'Ana Berg',
    sequenceId,
    createAt,
    modifyAt: createAt,
    contentType: MessageContentType.text,
    msg: Array.from({ length: 3 + below(15) }, sampleWord).join(' '),
    contentJson: '',
    quoteJson: '',
  });
}

/** Three unread messages in every conversation, beside three that were read. */
export function sampleStatuses(): MessageStatusRecord[] {
  const { delivered, read } = MessageStatus;
  return CONVERSATIONS.flatMap((conversation) =>
    [read, read, read, delivered, delivered, delivered].map((status) =>
      createMessageStatusRecord(crypto.randomUUID(), OWN_LINK_ID, status, conversation, 1),
    ),
  );
}

function conversationOf(sequenceId: number): string {
  return sequenceId % 2 === 0 ? LONG_CONVERSATION : CONVERSATIONS[1 + below(CONVERSATIONS.length - 1)];
}

/** As in a language, few words are very common and most are rare. */
function sampleWord(): string {
  return VOCABULARY[Math.floor(VOCABULARY.length ** Math.random()) - 1];
}

function below(limit: number): number {
  return Math.floor(Math.random() * limit);
}
