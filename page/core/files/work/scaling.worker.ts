/** Scales the picture that it is sent; see pictures.ts. */
import { type ScaledPicture, scaledSize, type Scaling } from './scaling';

onmessage = ({ data }: MessageEvent<{ source: Blob | ImageBitmap; scaling: Scaling }>) => {
  scale(data.source, data.scaling).then(
    (scaled) => postMessage(scaled),
    () => postMessage(null),
  );
};

async function scale(source: Blob | ImageBitmap, scaling: Scaling): Promise<ScaledPicture> {
  const whole = source instanceof Blob ? await createImageBitmap(source) : source;
  const { width, height } = scaledSize(whole, scaling);
  const canvas = new OffscreenCanvas(width, height);
  const pen = canvas.getContext('2d')!;
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(whole, 0, 0, width, height);
  const size = { width: whole.width, height: whole.height };
  whole.close();
  return { picture: await canvas.convertToBlob(scaling), ...size };
}
