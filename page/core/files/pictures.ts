/** Smaller copies of pictures, made off the page's thread. What can't be decoded rejects. */
import { convertHeic, isHeic } from './heic';
import { answerOf } from './work/ask-worker';
import type { ScaledPicture, Scaling } from './work/scaling';

export type { ScaledPicture };

/** A JPEG is decoded no larger than it is needed, so that five together take less than two whole pictures. */
export const PHOTOS_AT_A_TIME = Math.floor(Math.min(5, navigator.hardwareConcurrency / 2 + 2));

/** A worker takes as long to start as a small picture takes, so the next picture takes it over. All end with the last one. */
const idleWorkers: Worker[] = [];
let scalingCount = 0;

const THUMBNAIL_SIDE = 350;
const THUMBNAIL: Scaling = { maxLongerSide: THUMBNAIL_SIDE, type: 'image/png' };

/** For sending, with the thumbnail: both from one decoding, which takes longer than all the rest. */
export async function getCompressedImage(file: Blob, type = file.type): Promise<ScaledPicture & { thumbnail: Blob }> {
  const [compressed, thumbnail] = await scale(file, [{ maxShorterSide: 1080, type, quality: 0.7 }, THUMBNAIL]);
  return { ...compressed, thumbnail: thumbnail.picture };
}

/** For sending at its actual size, without what it tells beside. */
export function getWholeImage(file: Blob, type: string): Promise<ScaledPicture> {
  return scalePicture(file, { type, quality: 0.95 });
}

export function generateImageThumb(file: Blob): Promise<ScaledPicture> {
  return scalePicture(file, THUMBNAIL);
}

export async function scalePicture(picture: Blob | ImageBitmap, scaling: Scaling): Promise<ScaledPicture> {
  return (await scale(picture, [scaling]))[0];
}

async function scale(picture: Blob | ImageBitmap, scalings: Scaling[]): Promise<ScaledPicture[]> {
  scalingCount++;
  try {
    const source = picture instanceof Blob ? await decodable(picture) : picture;
    const worker = idleWorkers.pop() ?? new Worker(new URL('./work/scaling.worker', import.meta.url), { type: 'module' });
    const scaled = await answerOf<ScaledPicture[]>(worker, { source, scalings }).catch((error: unknown) => {
      worker.terminate();
      throw error;
    });
    idleWorkers.push(worker);
    return scaled;
  } finally {
    scalingCount--;
    if (scalingCount === 0) for (const idle of idleWorkers.splice(0)) idle.terminate();
  }
}

export async function isHeicFile(file: Blob): Promise<boolean> {
  return isHeic(await file.slice(0, 12).arrayBuffer());
}

/** A HEIC picture as PNG, any other file as it is. */
export async function showable(file: Blob): Promise<Blob> {
  return (await isHeicFile(file)) ? convertHeic(await file.arrayBuffer(), { type: 'image/png' }) : file;
}

/** Only the page can draw an SVG. Since that holds every size, it is at least as large as a thumbnail. */
async function decodable(picture: Blob): Promise<Blob | ImageBitmap> {
  if (picture.type !== 'image/svg+xml') return showable(picture);
  const image = Object.assign(new Image(), { src: URL.createObjectURL(picture) });
  try {
    await image.decode();
    const { naturalWidth, naturalHeight } = image;
    const scale = Math.max(1, THUMBNAIL_SIDE / Math.max(naturalWidth, naturalHeight));
    const canvas = new OffscreenCanvas(naturalWidth * scale, naturalHeight * scale);
    canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
    return canvas.transferToImageBitmap();
  } finally {
    URL.revokeObjectURL(image.src);
  }
}
