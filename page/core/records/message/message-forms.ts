import { contentOf, type LocalMessageFields, MessageContentType, quoteOf, QuoteType, type RelayJson } from './message';

/** Names under which older rows and other programs keep what one device shows of a message. */
export enum MessageUiKey {
  conversationRefId = 'conversationRefId',
  isGroup = 'isGroup',
  fromLinkId = 'fromLinkId',
  isContentExists = 'isContentExists',
  isThumbExists = 'isThumbExists',
  isOutgoing = 'outgoing',
  createAtStr = 'dateFromEpochTime',
  contactName = 'contactName',
  contactNumber = 'contactNumber',
  isMedia = 'isMedia',
  fileSize = 'fileSize',
  sentByUser = 'groupMessageUser',
  thumbHeight = 'thumbHeight',
  thumbWidth = 'thumbWidth',
  downloadState = 'downloadState',
  isSynced = 'isSynced',
  filteredMsg = 'filteredMsg',
  className = 'className',
  isSingleEmoji = 'isSingleEmoji',
  showAvatarName = 'isShowAvatarName',
  showTopPadding = 'isShowTopPadding',
  showDateSection = 'isShowDateSection',
  isErrorOccurred = 'errorOccured',
  isRetrying = 'retrying',
  isEdited = 'isEdited',
  isWebLinkThumbExists = 'isThumbDecrypted',
  isWebLinkThumbDownloadCompleted = 'isThumbDownloadCompleted',
}

const ALSO_TRAVEL: string[] = [MessageUiKey.conversationRefId, MessageUiKey.isGroup, MessageUiKey.fromLinkId];
const STORE_ONLY: (keyof LocalMessageFields)[] = ['sortingId', 'readCount', 'deliveredCount', 'uploadStatus', 'absoluteFilePath'];
const LOCAL_FIELDS = new Set<string>([...STORE_ONLY, ...Object.values(MessageUiKey).filter((key) => !ALSO_TRAVEL.includes(key))]);

const BARE_FIELDS = [
  ...['messageId', 'conversationRefId', 'groupId', 'from', 'senderName', 'senderAvatar', 'target', 'mentionUsers', 'sequenceId'],
  ...['createAt', 'modifyAt', 'contentType', 'type', 'msg', 'contentJson', 'quoteJson', 'messageStatus', 'headerIcon'],
  ...['headerIconStr', 'headerText', 'threadId', 'threadTitle', 'threadAvatar', 'attachmentAlgorithm', 'attachmentKey'],
  ...['attachmentIV', 'contentRemoteFileIds', 'contentUrls', 'thumbRemoteFileIds', 'thumbUrls', 'quoteThumbUrl'],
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
export function updatepayloadBeforePublishing(message: RelayJson): RelayJson {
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
