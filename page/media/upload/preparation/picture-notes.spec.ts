import { pictureWithoutNotes } from './picture-notes';

const segment = (marker: number, ...content: number[]) => [0xff, marker, 0, content.length + 2, ...content];
const text = (value: string) => [...new TextEncoder().encode(value)];
const NOTE = text('taken at home');
const PICTURE = [...segment(0xdb, 1, 2, 3), ...segment(0xda, 4), 5, 6, 7];
const jpegWith = (...segments: number[]) => [0xff, 0xd8, ...segments, ...PICTURE];
const turned = (...tiff: number[]) => segment(0xe1, ...text('Exif\0\0'), ...tiff);

/** Two entries, the second of which turns the picture. */
const MOTOROLA = [
  ...text('MM\0*'),
  0,
  0,
  0,
  8,
  0,
  2,
  ...[1, 0x0f, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0],
  ...[1, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0],
];
const INTEL = [
  ...text('II*\0'),
  8,
  0,
  0,
  0,
  2,
  0,
  ...[0x0f, 1, 2, 0, 1, 0, 0, 0, 0, 0, 0, 0],
  ...[0x12, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0],
];
const ONLY_TURNED = turned(...text('MM\0*'), 0, 0, 0, 8, 0, 1, ...[1, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0], 0, 0, 0, 0);

it.each<[string, number[], number[]]>([
  ['a photo on its side', jpegWith(...turned(...MOTOROLA, ...NOTE)), jpegWith(...ONLY_TURNED)],
  ['one of a camera with the other byte order', jpegWith(...turned(...INTEL, ...NOTE)), jpegWith(...ONLY_TURNED)],
  ['other notes', jpegWith(...segment(0xe1, ...NOTE), ...segment(0xed, ...NOTE), ...segment(0xfe, ...NOTE)), jpegWith()],
  ['a colour profile', jpegWith(...segment(0xe2, 8, 9)), jpegWith(...segment(0xe2, 8, 9))],
])('leaves the picture and how it is turned: %s', async (_, before, after) => {
  const bare = await pictureWithoutNotes(new File([new Uint8Array(before)], 'photo.jpg', { type: 'image/jpeg' }));
  expect([...new Uint8Array(await bare.arrayBuffer())]).toEqual(after);
});

it.each([
  ['image/png', text('…IHDR…eXIf…')],
  ['image/jpeg', [0xff, 0xd8, 0, 0, 0, 0, 0, 0]],
])('has a picture encoded anew where it cannot take the notes out: %s', async (type, bytes) => {
  await expect(pictureWithoutNotes(new File([new Uint8Array(bytes)], 'photo', { type }))).rejects.toThrow();
});
