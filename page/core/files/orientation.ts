/** "Exif", with which the notes may begin. */
const NAME = 0x45786966;

/** How a viewer has to turn a picture, as its EXIF notes say: from 1, for not at all, to 8. */
export function orientationIn(notes: DataView): number {
  if (notes.getUint32(0) === NAME) return orientationIn(new DataView(notes.buffer, notes.byteOffset + 6));
  const isLittleEndian = notes.getUint16(0) === 0x4949;
  if (notes.getUint16(2, isLittleEndian) !== 42) return 1; // where they stand, there can be something else
  const directory = notes.getUint32(4, isLittleEndian);
  const entries = Array.from({ length: notes.getUint16(directory, isLittleEndian) }, (_, index) => directory + 2 + 12 * index);
  const entry = entries.find((entry) => notes.getUint16(entry, isLittleEndian) === 0x0112);
  return entry ? notes.getUint16(entry + 8, isLittleEndian) : 1;
}
