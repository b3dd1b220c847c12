/** What can be told of a file that somebody has chosen, before it is sent. */
import { getFileContentType } from '@core/files/file-kinds';
import { generatePdfImage, generateTxtFilePreviewImage } from '@core/files/file-previews';
import { dataURLtoBlob } from '@core/files/data-url';
import { getCompressedImage } from '@core/files/pictures';
import { extensionOf } from '@core/messages/file-icons';
import { MessageContentType as Type } from '@core/records';
import { isMacPlatform } from '@core/device/platform';
import { generateVideoThumb } from './media-utils';

/** What not every device can play goes as a plain file. */
const UNPLAYABLE = /^(video\/(avi|x-msvideo|(x-)?matroska|3gpp|x-flv|x-ms-wma)|audio\/(vnd\.dlna\.adts|x-ms-wma|aac))$/;
/** A picture of any other kind can hold what a single one can't: pages, layers, or all that a camera has seen. */
const SINGLE_PICTURE = /^image\/(jpe?g|png|webp|gif|bmp|x-ms-bmp|svg\+xml|x-icon|vnd\.microsoft\.icon|avif|hei[cf]|jp2|jxl)$/;
const HEIC_EXTENSIONS = ['heif', 'heifs', 'heic', 'heics', 'hevc'];
/** A PDF is read whole for its first page. */
const MAX_PDF_BYTES = 64 * 1024 * 1024;

/** A format made for photographs. As PNG they would be several times as large. */
const PHOTO = /^image\/(jpe?g|hei[cf]|avif)/;

const previews = new WeakMap<File, Promise<Blob | null>>();
const smallerCopies = new WeakMap<File, ReturnType<typeof getCompressedImage>>();
let lastPreview: Promise<unknown> = Promise.resolve();

/** "Image", "Video", "Audio" or "File". */
export function kindOfFile({ type, name }: File): Type {
  if (isPlainFile({ type })) return Type.file;
  const extension = extensionOf(name);
  if (!type && HEIC_EXTENSIONS.includes(extension)) return Type.image;
  if (type === 'video/quicktime' || extension === 'mov') return isMacPlatform() ? Type.video : Type.file;
  return getFileContentType(type);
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
    const { tracks } = new ImageDecoder({ data: file.stream(), type: file.type });
    await tracks.ready;
    return !!tracks.selectedTrack?.animated;
  } catch {
    return false; // it is broken, or this browser can't tell
  }
}

/** A small picture of the file, or null. Each is made once, and one after another, so that thirty photos don't fill the memory. */
export function previewOf(file: File): Promise<Blob | null> {
  const known = previews.get(file);
  if (known) return known;
  const preview = lastPreview.then(() => makePreview(file)).catch(() => null);
  previews.set(file, preview);
  lastPreview = preview;
  return preview;
}

/** The same, unless it has yet to be made. */
export function previewAtHand(file: File): Promise<Blob | null> {
  return Promise.race([previewOf(file), Promise.resolve(null)]);
}

/** What a picture is sent as, unless its actual size is wanted. It is made once, for the preview or for sending. */
export function smallerCopyOf(picture: File, originalType = picture.type): ReturnType<typeof getCompressedImage> {
  const copy = smallerCopies.get(picture) ?? getCompressedImage(picture, PHOTO.test(originalType) ? 'image/jpeg' : picture.type);
  smallerCopies.set(picture, copy);
  return copy;
}

async function makePreview(file: File): Promise<Blob | null> {
  const kind = kindOfFile(file);
  if (kind === Type.image) return (await smallerCopyOf(file)).thumbnail;
  if (kind === Type.video) return (await generateVideoThumb(file)).picture;
  if (file.type === 'application/pdf' && file.size <= MAX_PDF_BYTES) return dataURLtoBlob(await generatePdfImage(file));
  if (file.size === 0) return null;
  if (file.type === 'text/plain' || file.type === 'text/x-log') return dataURLtoBlob(await generateTxtFilePreviewImage(file));
  return null;
}
