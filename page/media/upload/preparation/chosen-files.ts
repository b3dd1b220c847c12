/** What can be told of a file that somebody has chosen, before it is sent. */
import { getFileContentType } from '@core/files/file-kinds';
import { generatePdfImage, generateTxtFilePreviewImage } from '@core/files/file-previews';
import { dataURLtoBlob } from '@core/files/data-url';
import { generateImageThumb, getCompressedImage, PHOTOS_AT_A_TIME, type ScaledPicture } from '@core/files/pictures';
import { extensionOf } from '@core/messages/file-icons';
import { MessageContentType as Type, type Preparation } from '@core/records';
import { isMacPlatform } from '@core/device/platform';
import { KeyedQueue } from '@relay/keyed-queue';
import { generateVideoThumb } from './media-utils';

/** What not every device can play goes as a plain file. */
const UNPLAYABLE = /^(video\/(avi|x-msvideo|(x-)?matroska|3gpp|x-flv|x-ms-wma)|audio\/(vnd\.dlna\.adts|x-ms-wma|aac))$/;
/** A picture of any other kind can hold what a single one can't: every size, pages, layers, or all that a camera has seen. */
const SINGLE_PICTURE = /^image\/(jpe?g|png|webp|gif|bmp|x-ms-bmp|x-icon|vnd\.microsoft\.icon|avif|hei[cf]|jp2|jxl)$/;
const HEIC_EXTENSIONS = ['heif', 'heifs', 'heic', 'heics', 'hevc'];
/** A PDF is read whole for its first page. */
const MAX_PDF_BYTES = 64 * 1024 * 1024;

/** A format made for photographs. As PNG they would be several times as large. */
const PHOTO = /^image\/(jpe?g|hei[cf])/;

/** With the size of the picture or film that it shows. */
interface Preview extends Partial<ScaledPicture> {
  picture: Blob;
}

const OTHERS_AT_A_TIME = 3;
const documents = new WeakSet<File>();
const previews = new WeakMap<File, Promise<Preview | null>>();
const smallerCopies = new WeakMap<File, ReturnType<typeof getCompressedImage>>();
const makings = new KeyedQueue();
let count = 0;

/** "Image", "Video", "Audio" or "File". */
export function kindOfFile({ type, name }: File): Type {
  if (isPlainFile({ type })) return Type.file;
  const extension = extensionOf(name);
  if (!type && HEIC_EXTENSIONS.includes(extension)) return Type.image;
  if (type === 'video/quicktime' || extension === 'mov') return isMacPlatform() ? Type.video : Type.file;
  return getFileContentType(type);
}

/** Whoever chooses a picture or film as a document wants to send the very file. */
export function chooseAsDocuments(files: readonly File[]): void {
  for (const file of files) documents.add(file);
}

export function isMedia(file: File): boolean {
  return !documents.has(file) && [Type.image, Type.video].includes(kindOfFile(file));
}

export function preparationOf(file: File, isActualSize: boolean): Preparation {
  if (documents.has(file)) return 'as it is';
  return isActualSize ? 'actual size' : 'smaller';
}

/** It is sent byte for byte. */
export function isPlainFile({ type }: Pick<File, 'type'>): boolean {
  return UNPLAYABLE.test(type) || (type.startsWith('image/') && !SINGLE_PICTURE.test(type));
}

/** A smaller copy would stand still. */
export async function isMoving(file: File): Promise<boolean> {
  if (file.type === 'image/gif') return true;
  if (!/^image\/(png|webp|avif)$/.test(file.type)) return false;
  try {
    const decoder = new ImageDecoder({ data: file.stream(), type: file.type });
    await decoder.tracks.ready;
    const isMoving = !!decoder.tracks.selectedTrack?.animated;
    decoder.close();
    return isMoving;
  } catch {
    return false; // it is broken, or this browser can't tell
  }
}

/** A small picture of the file, or null. Each is made once, and a few at a time, so that thirty photos don't fill the memory. */
export async function previewOf(file: File): Promise<Blob | null> {
  return (await sizedPreviewOf(file))?.picture ?? null;
}

/** The same, unless it has yet to be made. */
export function previewAtHand(file: File): Promise<Preview | null> {
  return Promise.race([sizedPreviewOf(file), Promise.resolve(null)]);
}

function sizedPreviewOf(file: File): Promise<Preview | null> {
  const known = previews.get(file);
  if (known) return known;
  const track = file.type === 'image/jpeg' ? `photo ${count++ % PHOTOS_AT_A_TIME}` : `${count++ % OTHERS_AT_A_TIME}`;
  const preview = makings.run(track, () => makePreview(file)).catch(() => null);
  previews.set(file, preview);
  return preview;
}

/** What a picture is sent as, unless its actual size is wanted. It is made once, for the preview or for sending. */
export function smallerCopyOf(picture: File, originalType = picture.type): ReturnType<typeof getCompressedImage> {
  const copy = smallerCopies.get(picture) ?? getCompressedImage(picture, typeOfCopy(originalType, picture.type));
  smallerCopies.set(picture, copy);
  return copy;
}

export function typeOfCopy(originalType: string, type = originalType): string {
  if (PHOTO.test(originalType)) return 'image/jpeg';
  // As small, and what can be seen through stays so.
  return originalType === 'image/avif' ? 'image/webp' : type;
}

async function makePreview(file: File): Promise<Preview | null> {
  const kind = kindOfFile(file);
  if (kind === Type.image) {
    const { thumbnail, width, height } = await smallerCopyOf(file);
    return { picture: thumbnail, width, height };
  }
  if (kind === Type.video) return generateVideoThumb(file);
  if (file.type === 'image/svg+xml') return generateImageThumb(file);
  const page = await firstPageOf(file);
  return page ? { picture: dataURLtoBlob(page) } : null;
}

async function firstPageOf(file: File): Promise<string | null> {
  if (file.type === 'application/pdf' && file.size <= MAX_PDF_BYTES) return generatePdfImage(file);
  const isText = file.type === 'text/plain' || file.type === 'text/x-log';
  return isText && file.size > 0 ? generateTxtFilePreviewImage(file) : null;
}
