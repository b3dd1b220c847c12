import { normalizeContentType } from '@core/messages/content-json';
import { contentOf, MessageContentType as Type, type RelayJson } from '@core/records';
import { isYoutubeVideoUrl } from '@core/utils/youtube';

/** What the viewer shows: a message's file, a video link, or a file that has not been sent yet. Without a flag, a still picture. */
export interface ImagePreviewInput {
  fileName: string;
  isVideo?: boolean;
  isGif?: boolean;
  youtubeUrl?: string;
  msg?: RelayJson;
  /** Shown as it is; whoever made an object URL releases it. */
  previewSrc?: string;
}

/** Null for a message that has nothing for the viewer. */
export function previewInputOf(msg: RelayJson): ImagePreviewInput | null {
  const type = normalizeContentType(msg.contentType);
  const content = contentOf(msg);
  const fileName = content.name || content.title;
  if (type === Type.webLink) {
    const youtubeUrl = [content.url, content.onlyUrl, content.baseUrl].find(isYoutubeVideoUrl);
    return youtubeUrl ? { msg, youtubeUrl, fileName: fileName || 'YouTube' } : null;
  }
  if (type !== Type.image && type !== Type.camera && type !== Type.giphy && type !== Type.video) return null;
  return { msg, fileName: fileName || 'Attachment', isVideo: type === Type.video, isGif: type === Type.giphy };
}

export function canOpenMessageInImageModal(message: RelayJson): boolean {
  return previewInputOf(message) !== null;
}
