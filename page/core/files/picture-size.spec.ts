import { readPictureSize } from './picture-size';

const text = (letters: string) => [...letters].map((letter) => letter.charCodeAt(0).toString(16)).join('');
const bytesOf = (hex: string) => Uint8Array.from(hex.replaceAll(' ', '').match(/../g)!, (pair) => parseInt(pair, 16)).buffer;

/** 20,000 is 4e20 in hexadecimal. */
test.each([
  ['a PNG', `89 ${text('PNG')} 0d0a1a0a 0000000d ${text('IHDR')} 00004e20 00004e20`],
  ['a JPEG behind a preview', 'ffd8 ffe1 000a ffc0 0011 08 0001 00 ffff c2 0011 08 4e20 4e20'],
  [
    'a GIF whose first frame outgrows it',
    `${text('GIF89a')} 0100 0100 80 00 00 000000ffffff 21f9 04 00000000 00 2c 00000000 204e 204e`,
  ],
  ['a WebP with features', `${text('RIFF')} 00000000 ${text('WEBPVP8X')} 0a000000 00000000 1f4e00 1f4e00`],
  ['a BMP from the top downwards', `${text('BM')} 000000000000000000000000 28000000 204e0000 e0b1ffff`],
  [
    'an AVIF',
    `0000000c ${text('ftypavif')} 00000020 ${text('meta')} 00000000 00000014 ${text('ispe')} 00000000 00004e20 00004e20`,
  ],
])('%s tells its size', (_, hex) => {
  expect(readPictureSize(bytesOf(hex))).toEqual({ width: 20_000, height: 20_000 });
  for (const length of [0, 3, 9, hex.length / 4]) expect(readPictureSize(bytesOf(hex).slice(0, length))).toBeUndefined();
});

test.each([
  ['lossy', `${text('VP8 ')} 00000000 000000 9d012a ff3f ff3f`, 16_383],
  ['lossless', `${text('VP8L')} 00000000 2f ffffff0f`, 16_384],
])('a plain %s WebP tells its size', (_, hex, side) => {
  expect(readPictureSize(bytesOf(`${text('RIFF')} 00000000 ${text('WEBP')} ${hex}`))).toEqual({ width: side, height: side });
});
