/** Decodes a HEIC file into one that ffmpeg reads; see heic.ts. */
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { workerData } from 'node:worker_threads';
import decode from 'heic-decode';
import type { HeicPaths } from './heic';

const { source, output } = workerData as HeicPaths;

void decode({ buffer: readFileSync(source) }).then(({ width, height, data }) => {
  writeFileSync(output, `P7\nWIDTH ${width}\nHEIGHT ${height}\nDEPTH 4\nMAXVAL 255\nTUPLTYPE RGB_ALPHA\nENDHDR\n`);
  appendFileSync(output, new Uint8Array(data.buffer));
});
