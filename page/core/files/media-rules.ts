/** Which files of a message the media store keeps, under which keys, and how large they are shown. */
import { MediaType, type MessageContentType, type RelayJson } from '../records';
import { messageKindOf } from '../messages/message-kinds';
import { ATTACHMENT_ALGORITHM } from './attachment-cipher';

const BOX = { minHeight: 100, maxHeight: 330, minWidth: 122, maxWidth: 342 };

/** The id of the message's row in the media store. */
export function appendThumbPrefix(messageId: string, kind: MediaType): string {
  return { [MediaType.thumb]: 'T_', [MediaType.quoteThumb]: 'Q_', [MediaType.content]: 'C_' }[kind] + messageId;
}

export function isContentKept(contentType: MessageContentType): boolean {
  return !!messageKindOf({ contentType }).files?.includes(MediaType.content);
}

export function shouldSaveContentInMediaDb(contentType: MessageContentType, contentUrls: string[] | undefined): boolean {
  return isContentKept(contentType) && !!contentUrls?.length;
}

export function shouldExistThumbInMediaDb(contentType: MessageContentType): boolean {
  return !!messageKindOf({ contentType }).files?.includes(MediaType.thumb);
}

export function shouldContentPresentBeforeRenderingUi(contentType: MessageContentType): boolean {
  return messageKindOf({ contentType }).files?.[0] === MediaType.content;
}

/** The message lacks the address of the file that its bubble is drawn from. */
export function checkIfErrorOccurred({ contentType, contentUrls, thumbUrls }: RelayJson): boolean {
  if (shouldContentPresentBeforeRenderingUi(contentType)) return !contentUrls?.length;
  return shouldExistThumbInMediaDb(contentType) && !thumbUrls?.length;
}

export function shouldDownloadQuoteThumb({ attachmentKey, attachmentIV, quoteThumbUrl }: RelayJson): boolean {
  return !!(attachmentKey && attachmentIV && quoteThumbUrl);
}

export function getAttachmentAlgorithm(): string {
  return ATTACHMENT_ALGORITHM;
}

/** The box in which a picture is shown. It keeps the ratio, unless no such box fits the limits. */
export function getUpdatedHeightAndWidth(height?: number, width?: number): { height: number; width: number } {
  if (!height || !width) return { height: BOX.maxHeight, width: BOX.maxWidth };
  const [h, w] = [Math.max(height, 1), Math.max(width, 1)];
  const smallest = Math.max(BOX.minHeight / h, BOX.minWidth / w);
  const largest = Math.min(BOX.maxHeight / h, BOX.maxWidth / w);
  const scale = Math.min(largest, Math.max(1, smallest));
  return { height: Math.max(h * scale, BOX.minHeight), width: Math.max(w * scale, BOX.minWidth) };
}
