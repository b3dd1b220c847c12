import { type MessageContent, MessageContentType, MessageStatus, type RelayJson } from '../records';

export function isGroup(message: { groupId?: string }): boolean {
  return !!message.groupId;
}

export function removeThreadIdFromPayload(message: RelayJson): RelayJson {
  return { ...message, threadId: null, messageThreadId: null };
}

export function isContentUrlChanged(before: string[] | undefined, after: string[] | undefined): boolean {
  return (before?.[0] ?? '') !== (after?.[0] ?? '');
}

export function isWeblinkEmptyString(urls: string[] | undefined): boolean {
  return urls?.[0] === '';
}

/** The fresh copy of a message with what the stored one knows of its files on this device. */
export function copyMsgExtraKeys(fresh: RelayJson, stored: RelayJson): RelayJson {
  const { contactName, contactNumber, isContentExists, isThumbExists, isThumbDecrypted, isThumbDownloadCompleted } = stored;
  return {
    ...fresh,
    ...(contactName && { contactName }),
    ...(contactNumber && { contactNumber }),
    isContentExists,
    isThumbExists,
    isThumbDecrypted,
    isThumbDownloadCompleted,
  };
}

/** A link whose picture changed must fetch it again. */
export function resetWeblinkExtraKeys(message: RelayJson): RelayJson {
  return { ...message, isThumbDecrypted: false, isThumbDownloadCompleted: false };
}

export function getCallType(content: MessageContent): 'VR' | 'Video' | 'Voice' {
  if (content.quovanRoomId) return 'VR';
  return content.hasVideo ? 'Video' : 'Voice';
}

/** A line that this device writes into a conversation. It has no sequence id until it is taken in. */
export function constructSystemMessagePayload(
  conversationRefId: string,
  messageId: string,
  msg: string,
  groupId = '',
): RelayJson {
  const now = Date.now();
  return {
    messageId,
    conversationRefId,
    groupId,
    from: '',
    senderName: '',
    senderAvatar: '',
    mentionUsers: {},
    target: [],
    sequenceId: 0,
    createAt: now,
    modifyAt: now,
    contentType: MessageContentType.systemMessage,
    type: 'system',
    msg,
    messageStatus: MessageStatus.pending,
    contentJson: '',
    quoteJson: '',
    quoteThumbUrl: '',
    attachmentAlgorithm: '',
    attachmentKey: '',
    attachmentIV: '',
    contentUrls: [],
    thumbUrls: [],
  };
}
