/** A picture takes four bytes of memory for each pixel, however small its file is. */
export const MOST_PIXELS = { content: 60e6, thumb: 16e6 };

/** Mostly it holds the size, and a picture of many megabytes need not be read for it. */
const HEAD_BYTES = 64 * 1024;

interface Size {
  width: number;
  height: number;
}

/** Nothing is decoded. What doesn't tell its size can't be drawn at all. */
export async function isTooLargeToDraw(picture: Blob, mostPixels = MOST_PIXELS.content): Promise<boolean> {
  const head = await picture.slice(0, HEAD_BYTES).arrayBuffer();
  const { width = 0, height = 0 } = readPictureSize(head) ?? readPictureSize(await picture.arrayBuffer()) ?? {};
  return width * height > mostPixels;
}

/** From the header of a PNG, JPEG, GIF, WebP, BMP, AVIF or HEIC picture. The browser draws no other kind of any size. */
export function readPictureSize(bytes: ArrayBuffer): Size | undefined {
  const view = new DataView(bytes);
  try {
    if (textAt(view, 1, 3) === 'PNG') return { width: view.getUint32(16), height: view.getUint32(20) };
    if (view.getUint16(0) === 0xffd8) return sizeOfJpeg(view);
    if (textAt(view, 0, 4) === 'GIF8') return sizeOfGif(view);
    if (textAt(view, 8, 4) === 'WEBP') return sizeOfWebp(view);
    if (textAt(view, 0, 2) === 'BM') return sizeOfBmp(view);
    if (textAt(view, 4, 4) === 'ftyp') return sizeOfHeif(view);
  } catch {
    // A file that ends before its header does can't be drawn either.
  }
  return undefined;
}

/** Stands in the "start of frame", whose markers are C0 to CF without C4, C8 and CC. */
function sizeOfJpeg(view: DataView): Size {
  for (let at = 2; ;) {
    while (view.getUint8(at) !== 0xff) at++;
    while (view.getUint8(at) === 0xff) at++;
    const marker = view.getUint8(at++);
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      return { height: view.getUint16(at + 3), width: view.getUint16(at + 5) };
    }
    const standsAlone = marker <= 0x01 || (marker >= 0xd0 && marker <= 0xd9);
    if (!standsAlone) at += view.getUint16(at);
  }
}

/** The first frame may be larger than the picture claims to be, and is drawn whole. */
function sizeOfGif(view: DataView): Size {
  const flags = view.getUint8(10);
  let at = 13 + (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0);
  while (view.getUint8(at) !== 0x2c) {
    if (view.getUint8(at) !== 0x21) throw new RangeError('No frame');
    at += 2;
    while (view.getUint8(at) > 0) at += 1 + view.getUint8(at);
    at++;
  }
  const [left, top, width, height] = [1, 3, 5, 7].map((offset) => view.getUint16(at + offset, true));
  return { width: Math.max(view.getUint16(6, true), left + width), height: Math.max(view.getUint16(8, true), top + height) };
}

function sizeOfWebp(view: DataView): Size | undefined {
  const uint24At = (at: number) => view.getUint16(at, true) + view.getUint8(at + 2) * 0x1_0000;
  switch (textAt(view, 12, 4)) {
    case 'VP8X':
      return { width: 1 + uint24At(24), height: 1 + uint24At(27) };
    case 'VP8L':
      return { width: 1 + (view.getUint32(21, true) & 0x3fff), height: 1 + ((view.getUint32(21, true) >>> 14) & 0x3fff) };
    case 'VP8 ':
      return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
    default:
      return undefined;
  }
}

/** A negative height means that the lines go downwards. */
function sizeOfBmp(view: DataView): Size {
  if (view.getUint32(14, true) === 12) return { width: view.getUint16(18, true), height: view.getUint16(20, true) };
  return { width: Math.abs(view.getInt32(18, true)), height: Math.abs(view.getInt32(22, true)) };
}

/** The "meta" box names the size of each part and of the whole, which is the largest. */
function sizeOfHeif(view: DataView): Size {
  const [META, IMAGE_SIZE] = [0x6d657461, 0x69737065];
  let at = 0;
  while (view.getUint32(at + 4) !== META) {
    const length = view.getUint32(at) === 1 ? Number(view.getBigUint64(at + 8)) : view.getUint32(at);
    if (length < 8) throw new RangeError('No further box');
    at += length;
  }
  const size = { width: 0, height: 0 };
  for (const end = at + view.getUint32(at) - 16; at <= end; at++) {
    if (view.getUint32(at) !== IMAGE_SIZE) continue;
    size.width = Math.max(size.width, view.getUint32(at + 8));
    size.height = Math.max(size.height, view.getUint32(at + 12));
  }
  return size;
}

function textAt(view: DataView, at: number, length: number): string {
  return String.fromCharCode(...new Uint8Array(view.buffer, view.byteOffset + at, length));
}
