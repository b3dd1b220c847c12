import { orientationIn } from '../orientation';

const [RIFF_HEAD_BYTES, CHUNK_HEAD_BYTES] = [12, 8];
const EXIF = 0x45584946;
/** In degrees, by orientation. The others are mirrored, which no camera does. */
const TURNS: Partial<Record<number, number>> = { 3: 180, 6: 90, 8: 270 };

/** As upright as it was taken. The browser sees to that itself, save for a WebP. */
export async function decode(picture: Blob): Promise<ImageBitmap> {
  const decoded = await createImageBitmap(picture);
  const turn = picture.type === 'image/webp' && TURNS[orientationOfWebp(await picture.arrayBuffer())];
  if (!turn) return decoded;
  const { width, height } = decoded;
  const canvas = turn === 180 ? new OffscreenCanvas(width, height) : new OffscreenCanvas(height, width);
  const pen = canvas.getContext('2d')!;
  pen.translate(canvas.width / 2, canvas.height / 2);
  pen.rotate((turn * Math.PI) / 180);
  pen.drawImage(decoded, -width / 2, -height / 2);
  decoded.close();
  return canvas.transferToImageBitmap();
}

function orientationOfWebp(webp: ArrayBuffer): number {
  const view = new DataView(webp);
  try {
    let at = RIFF_HEAD_BYTES;
    while (view.getUint32(at) !== EXIF) {
      const length = view.getUint32(at + 4, true);
      at += CHUNK_HEAD_BYTES + length + (length % 2);
    }
    return orientationIn(new DataView(webp, at + CHUNK_HEAD_BYTES));
  } catch {
    return 1; // it has no such notes, or none that can be read
  }
}
