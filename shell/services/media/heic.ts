import { once } from 'node:events';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

export interface HeicPaths {
  source: string;
  output: string;
}

export const isHeic = (path: string): boolean => /\.(heifs?|heics?|hevc)$/i.test(path);

/** Writes the bare pixels as a PAM file. Decoding takes seconds without a pause, so it has a thread of its own. */
export async function decodeHeic(source: string, output: string): Promise<void> {
  const workerData: HeicPaths = { source, output };
  await once(new Worker(join(__dirname, 'heic-worker.js'), { workerData }), 'exit');
}
