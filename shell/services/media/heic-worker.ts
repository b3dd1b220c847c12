/** Decodes the HEIC file whose path it is started with; see heic.ts. */
import { readFileSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import decode from 'heic-decode';
import type { DecodedPicture } from './heic';

void decode({ buffer: readFileSync(workerData as string) }).then(({ width, height, data }) => {
  parentPort?.postMessage({ width, height, data } satisfies DecodedPicture);
});
