/** Scales the picture that it is sent, to each of the sizes; see pictures.ts. */
import { decode } from './decoding';
import { type ScaledPicture, scaledSize, type Scaling, type Size } from './scaling';

onmessage = ({ data }: MessageEvent<{ source: Blob | ImageBitmap; scalings: Scaling[] }>) => {
  scale(data.source, data.scalings).then(
    (scaled) => postMessage(scaled),
    () => postMessage(null),
  );
};

async function scale(source: Blob | ImageBitmap, scalings: Scaling[]): Promise<ScaledPicture[]> {
  const largest = (size: Size) => scalings.map((each) => scaledSize(size, each)).reduce((a, b) => (a.width > b.width ? a : b));
  const { bitmap, size } = source instanceof Blob ? await decode(source, largest) : { bitmap: source, size: sizeOf(source) };
  const canvases = scalings.map((scaling) => draw(bitmap, scaledSize(size, scaling)));
  bitmap.close();
  return Promise.all(canvases.map(async (canvas, index) => ({ picture: await canvas.convertToBlob(scalings[index]), ...size })));
}

function sizeOf({ width, height }: ImageBitmap): Size {
  return { width, height };
}

function draw(whole: ImageBitmap, { width, height }: Size): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext('2d')!;
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(whole, 0, 0, width, height);
  return canvas;
}
