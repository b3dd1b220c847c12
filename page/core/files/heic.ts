import { askWorker } from './work/ask-worker';

/** What a HEIC or HEIF file names as its brand, after the size and the word "ftyp" of its first box. */
const HEIC_HEAD = /^ftyp(heic|heix|hevc|hevx|mif1|msf1)$/;

/** Told by the bytes: senders label such pictures in many ways. */
export function isHeic(bytes: ArrayBuffer): boolean {
  return HEIC_HEAD.test(String.fromCharCode(...new Uint8Array(bytes.slice(4, 12))));
}

/** `quality` is from 0 to 1. */
export function convertHeicToJpeg(bytes: ArrayBuffer, quality: number): Promise<Blob> {
  return convertHeic(bytes, { type: 'image/jpeg', quality });
}

/** Decodes off the page's thread, which can't show the format. Rejects when the picture is broken. */
export function convertHeic(bytes: ArrayBuffer, format: ImageEncodeOptions): Promise<Blob> {
  // A classic worker, since the decoder is a classic script.
  const worker = new Worker(new URL('./heic.worker', import.meta.url), { type: 'classic' });
  return askWorker(worker, { bytes, format, decoderUrl: new URL('assets/libheif/libheif.js', document.baseURI).href });
}
