import { contentOf, type LocalMessageFields, MessageContentType, quoteOf, QuoteType, type RelayJson } from './message';

const STORED_ONLY = {
  sortingId: true,
  hasGapAfter: true,
  isOnItsWay: true,
  readCount: true,
  deliveredCount: true,
  isContentExists: true,
  isThumbExists: true,
  isThumbDecrypted: true,
  isThumbDownloadCompleted: true,
  errorOccured: true,
  retrying: true,
  isEdited: true,
  isSynced: true,
  isEntry: true,
  uploadStatus: true,
  absoluteFilePath: true,
  preparation: true,
  replaced: true,
  unsentText: true,
  contactName: true,
  contactNumber: true,
  joiners: true,
} satisfies Record<keyof LocalMessageFields, true>;

/** What other programs note on a message while they show it. Here it is worked out anew each time. */
// prettier-ignore
const VIEW_FIELDS = [
  'outgoing', 'dateFromEpochTime', 'groupMessageUser', 'isMedia', 'fileSize', 'thumbHeight', 'thumbWidth', 'downloadState',
  'filteredMsg', 'className', 'isSingleEmoji', 'isShowAvatarName', 'isShowTopPadding', 'isShowDateSection',
];

const LOCAL_FIELDS = new Set([...Object.keys(STORED_ONLY), ...VIEW_FIELDS]);

// prettier-ignore
const BARE_FIELDS = [
  'messageId', 'conversationRefId', 'groupId', 'from', 'senderName', 'senderAvatar', 'target', 'mentionUsers', 'sequenceId',
  'createAt', 'modifyAt', 'contentType', 'type', 'msg', 'contentJson', 'quoteJson', 'messageStatus', 'headerIcon',
  'headerIconStr', 'headerText', 'threadId', 'threadTitle', 'threadAvatar', 'attachmentAlgorithm', 'attachmentKey',
  'attachmentIV', 'contentRemoteFileIds', 'contentUrls', 'thumbRemoteFileIds', 'thumbUrls', 'quoteThumbUrl',
] as const satisfies (keyof RelayJson)[];

/** A copy with the message itself and nothing of its road or its row, from which a forward starts. */
export function toRelayJson(message: RelayJson): RelayJson {
  const given = BARE_FIELDS.filter((key) => message[key] !== undefined).map((key) => [key, message[key]] as const);
  return { ...Object.fromEntries(given), messageThreadId: message.threadId } as RelayJson;
}

/** A copy without what only one device may know. `orderId` stays: the phone's history carries it. */
export function withoutLocalFields(message: RelayJson): RelayJson {
  return Object.fromEntries(Object.entries(message).filter(([key]) => !LOCAL_FIELDS.has(key))) as RelayJson;
}

/** A copy in stored form: `contentJson` and `quoteJson` as records; an empty one stays as it is. */
export function parseContentAndQuoteJson(message: RelayJson): RelayJson {
  return {
    ...message,
    contentJson: message.contentJson ? contentOf(message) : '',
    quoteJson: message.quoteJson ? quoteOf(message) : '',
  };
}

/** A copy in wire form: JSON texts, save the content of an edited note, and nothing that belongs to this device. */
export function updatePayloadBeforePublishing(message: RelayJson): RelayJson {
  const quote = { ...quoteOf(message) };
  delete quote.sourceThumbURL;
  const isEditedNote = message.contentType === MessageContentType.note && quote.quoteType === QuoteType.edited;
  const contentJson = isEditedNote ? contentOf(message) : asText(contentOf(message));
  const wire = { ...withoutLocalFields(message), contentJson, quoteJson: asText(quote) };
  delete wire.orderId;
  delete wire.deleteForOther;
  return wire;
}

function asText(record: object): string {
  return Object.keys(record).length > 0 ? JSON.stringify(record) : '';
}
