/** How the notes begin that a PNG or WebP can hold. */
const NOTES = /eXIf|EXIF|XMP |adobe\.xmp|Raw profile/;

/** Markers of a JPEG's segments. Marker and length take two bytes each. */
const [START_OF_SCAN, EXIF, COMMENT] = [0xffda, 0xffe1, 0xfffe];
/** Of what programs may add, a decoder needs the density, the colour profile and the kind of colours. */
const NEEDED = [0xffe0, 0xffe2, 0xffee];

/**
 * The same picture, as upright as it was, without what it tells beside: where and when it was taken, with what, by whom. Rejects
 * where only encoding it anew gets rid of that.
 */
export async function pictureWithoutNotes(picture: File): Promise<File> {
  const bytes = new Uint8Array(await picture.arrayBuffer());
  if (/jpe?g$/.test(picture.type)) return new File(bareParts(bytes), picture.name, { type: picture.type });
  if (NOTES.test(new TextDecoder('latin1').decode(bytes))) throw new Error('The picture holds notes');
  return picture;
}

function bareParts(jpeg: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] {
  const view = new DataView(jpeg.buffer);
  const parts = [jpeg.subarray(0, 2)];
  let at = 2;
  for (let marker = view.getUint16(at); marker !== START_OF_SCAN; marker = view.getUint16(at)) {
    if (marker < 0xffc0 || marker > COMMENT) throw new Error('No segment where one should be');
    const segment = jpeg.subarray(at, (at += 2 + view.getUint16(at + 2)));
    const isAdded = (marker >= 0xffe0 && marker <= 0xffef) || marker === COMMENT;
    if (!isAdded || NEEDED.includes(marker)) parts.push(segment);
    const orientation = marker === EXIF ? orientationIn(segment) : 1;
    if (orientation > 1) parts.push(exifWith(orientation));
  }
  return [...parts, jpeg.subarray(at)];
}

/** How a viewer has to turn the picture; 1 when it need not. */
function orientationIn(segment: Uint8Array): number {
  const tiff = new DataView(segment.buffer, segment.byteOffset + 10, segment.length - 10);
  const isLittleEndian = tiff.getUint16(0) === 0x4949;
  if (tiff.getUint16(2, isLittleEndian) !== 42) return 1; // the same marker has other uses
  const directory = tiff.getUint32(4, isLittleEndian);
  const entries = Array.from({ length: tiff.getUint16(directory, isLittleEndian) }, (_, index) => directory + 2 + 12 * index);
  const entry = entries.find((entry) => tiff.getUint16(entry, isLittleEndian) === 0x0112);
  return entry ? tiff.getUint16(entry + 8, isLittleEndian) : 1;
}

function exifWith(orientation: number): Uint8Array<ArrayBuffer> {
  const head = [0xff, 0xe1, 0, 34, ...new TextEncoder().encode('Exif\0\0MM\0*'), 0, 0, 0, 8];
  return new Uint8Array([...head, 0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]);
}
