import { once } from 'node:events';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

export interface DecodedPicture {
  width: number;
  height: number;
  /** Red, green, blue and alpha of each pixel. */
  data: Uint8ClampedArray;
}

export const isHeic = (path: string): boolean => /\.(heifs?|heics?|hevc)$/i.test(path);

/** Decoding takes seconds without a pause, so it has a thread of its own. */
export async function convertHeicToPng(source: string, output: string): Promise<void> {
  const worker = new Worker(join(__dirname, 'heic-worker.js'), { workerData: source });
  const [{ width, height, data }] = (await once(worker, 'message')) as [DecodedPicture];
  const { default: sharp } = await import('sharp');
  await sharp(data, { raw: { width, height, channels: 4 } })
    .png()
    .toFile(output);
}
