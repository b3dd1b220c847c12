import { orientationIn } from '../orientation';
import { readPictureSize } from '../picture-size';
import type { Size } from './scaling';

interface Decoded {
  bitmap: ImageBitmap;
  /** That of the whole picture. */
  size: Size;
}

const [RIFF_HEAD_BYTES, CHUNK_HEAD_BYTES] = [12, 8];
const EXIF = 0x45584946;
/** In degrees, by orientation. The others are mirrored, which no camera does. */
const TURNS: Partial<Record<number, number>> = { 3: 180, 6: 90, 8: 270 };

/** As upright as it was taken, and at least as large as is asked for. */
export async function decode(picture: Blob, sizeFor: (whole: Size) => Size): Promise<Decoded> {
  const reduced = /jpe?g$/.test(picture.type) && (await decodeReduced(picture, sizeFor).catch(() => null));
  if (reduced) return reduced;
  const bitmap = await decodeWhole(picture);
  return { bitmap, size: { width: bitmap.width, height: bitmap.height } };
}

/** A JPEG can be decoded at any number of eighths of its size, in a fraction of the time and memory. Null where that is of no use. */
async function decodeReduced(jpeg: Blob, sizeFor: (whole: Size) => Size): Promise<Decoded | null> {
  const data = await jpeg.arrayBuffer();
  const size = readPictureSize(data);
  // Older browsers don't tell how the picture is turned.
  if (!size || !('rotation' in VideoFrame.prototype)) return null;
  const eighths = Math.ceil((8 * sizeFor(size).width) / size.width);
  if (eighths >= 8) return null;
  const [desiredWidth, desiredHeight] = [size.width, size.height].map((side) => Math.ceil((side * eighths) / 8));
  const decoder = new ImageDecoder({ data, type: 'image/jpeg', desiredWidth, desiredHeight });
  try {
    const { image } = await decoder.decode();
    const bitmap = await createImageBitmap(image);
    image.close();
    const isOnItsSide = bitmap.width > bitmap.height !== size.width > size.height;
    return { bitmap, size: isOnItsSide ? { width: size.height, height: size.width } : size };
  } finally {
    decoder.close();
  }
}

/** The browser turns the picture itself, save for a WebP. */
async function decodeWhole(picture: Blob): Promise<ImageBitmap> {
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
