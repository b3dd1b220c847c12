/** What kind of file a message carries, or would carry. */
import { environment } from '../environment';
import { messageKindOf } from '../messages/message-kinds';
import { contentOf, MessageContentType as Type, type RelayJson } from '../records';
import { isContentKept, shouldExistThumbInMediaDb } from './media-rules';

const TYPE_OF_FAMILY = new Map([
  ['image', Type.image],
  ['audio', Type.audio],
  ['video', Type.video],
]);

/** The content type under which a chosen file is sent. */
export function getFileContentType(mimeType: string): Type {
  return TYPE_OF_FAMILY.get(mimeType.toLowerCase().split('/')[0]) ?? Type.file;
}

/** Messages of this type can come with a file; a link's is its picture. */
export function isMedia(contentType: Type): boolean {
  return !!messageKindOf({ contentType }).files;
}

/** The media store is where the message's file or picture belongs. Other files are only ever saved to the disk. */
export function isMediaInDb(contentType: Type, contentJson?: RelayJson['contentJson']): boolean {
  if (contentType === Type.webLink && isRoomUrlFromMobile(contentJson)) return false;
  return isContentKept(contentType) || shouldExistThumbInMediaDb(contentType);
}

/** The link leads into a call room. The phone sends such links without a picture. */
export function isRoomUrlFromMobile(contentJson: RelayJson['contentJson']): boolean {
  const { url } = contentOf({ contentJson });
  return typeof url === 'string' && url.startsWith(`${environment.videoAppBaseUrl}/room/`);
}
