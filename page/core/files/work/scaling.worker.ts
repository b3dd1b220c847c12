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
  const whole = source instanceof Blob ? await decode(source) : source;
  const size = { width: whole.width, height: whole.height };
  const canvases = scalings.map((scaling) => draw(whole, scaledSize(size, scaling)));
  whole.close();
  return Promise.all(canvases.map(async (canvas, index) => ({ picture: await canvas.convertToBlob(scalings[index]), ...size })));
}

function draw(whole: ImageBitmap, { width, height }: Size): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext('2d')!;
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(whole, 0, 0, width, height);
  return canvas;
}
