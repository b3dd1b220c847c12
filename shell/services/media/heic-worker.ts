/** Decodes a HEIC file into one that ffmpeg reads; see heic.ts. */
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { workerData } from 'node:worker_threads';
import type { HeicPaths } from './heic';

type Picture = Pick<ImageData, 'width' | 'height' | 'data'>;

interface HeifImage {
  get_width(): number;
  get_height(): number;
  display(target: Picture, done: (picture: Picture | null) => void): void;
}

/** In WebAssembly, which the page may not run. It stays a file of its own, since its licence wants it replaceable. */
const libheif = createRequire(__filename)('./app/assets/libheif/libheif-bundle.js') as () => {
  HeifDecoder: new () => { decode(bytes: Uint8Array): HeifImage[] };
};

const { source, output } = workerData as HeicPaths;
const [image] = new (libheif().HeifDecoder)().decode(readFileSync(source));
const [width, height] = [image.get_width(), image.get_height()];
image.display({ width, height, data: new Uint8ClampedArray(width * height * 4) }, (picture) => {
  if (!picture) throw new Error('The picture is broken');
  writeFileSync(output, `P7\nWIDTH ${width}\nHEIGHT ${height}\nDEPTH 4\nMAXVAL 255\nTUPLTYPE RGB_ALPHA\nENDHDR\n`);
  appendFileSync(output, new Uint8Array(picture.data.buffer));
});
