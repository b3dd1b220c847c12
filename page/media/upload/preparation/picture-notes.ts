import { orientationIn } from '@core/files/orientation';

/** How the notes begin that pictures of other kinds than JPEG can hold. */
const NOTES = /eXIf|EXIF|Exif|XMP |adobe\.xmp|Raw profile/;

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
    const orientation = marker === EXIF ? orientationIn(new DataView(jpeg.buffer, segment.byteOffset + 4)) : 1;
    if (orientation > 1) parts.push(exifWith(orientation));
  }
  return [...parts, jpeg.subarray(at)];
}

function exifWith(orientation: number): Uint8Array<ArrayBuffer> {
  const head = [0xff, 0xe1, 0, 34, ...new TextEncoder().encode('Exif\0\0MM\0*'), 0, 0, 0, 8];
  return new Uint8Array([...head, 0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]);
}
