import { encryptPiecewise, PiecewiseDecryption, TAG_BYTES } from './piecewise-cipher';
import { scaledSize } from './scaling';

describe('the piecewise cipher', () => {
  /** Two blocks. */
  const PIECE = 32;
  const random = (length: number) => crypto.getRandomValues(new Uint8Array(length));
  const bytesOf = async (file: Blob) => new Uint8Array(await file.arrayBuffer());

  async function decrypted(file: Uint8Array<ArrayBuffer>, key: Uint8Array<ArrayBuffer>, iv: Uint8Array<ArrayBuffer>) {
    const decryption = await PiecewiseDecryption.begin(key, iv);
    const end = Math.max(0, file.length - TAG_BYTES);
    for (let start = 0; start < end; start += PIECE) await decryption.add(file.slice(start, Math.min(start + PIECE, end)));
    return bytesOf(decryption.end(file.slice(end)));
  }

  it.each([0, 1, 16, 31, 32, 33, 64, 1000])('gives what AES-GCM gives for %i bytes in one piece', async (length) => {
    const [rawKey, iv, plain] = [random(32), random(12), random(length)];
    const key = await crypto.subtle.importKey('raw', rawKey, 'AES-GCM', false, ['encrypt']);
    const whole = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, plain));
    expect(await bytesOf(await encryptPiecewise(new Blob([plain]), rawKey, iv, { pieceBytes: PIECE }))).toEqual(whole);
    expect(await decrypted(whole, rawKey, iv)).toEqual(plain);
  });

  it.each([
    ['a changed byte at the beginning', (bytes: Uint8Array) => bytes.with(0, bytes[0] ^ 1)],
    ['a changed tag', (bytes: Uint8Array) => bytes.with(-1, bytes.at(-1)! ^ 1)],
    ['a missing end', (bytes: Uint8Array) => bytes.slice(0, -1)],
    ['less than a tag', (bytes: Uint8Array) => bytes.slice(0, 9)],
  ])('gives nothing of a file with %s', async (_, spoil) => {
    const [rawKey, iv] = [random(32), random(12)];
    const encrypted = await bytesOf(await encryptPiecewise(new Blob([random(100)]), rawKey, iv, { pieceBytes: PIECE }));
    await expect(decrypted(new Uint8Array(spoil(encrypted)), rawKey, iv)).rejects.toThrow();
  });
});

describe('scaledSize', () => {
  it.each([
    [4000, 3000, { maxShorterSide: 1080 }, 1440, 1080],
    [3000, 4000, { maxShorterSide: 1080 }, 1080, 1440],
    [1000, 2000, { maxShorterSide: 1080 }, 1000, 2000],
    [4000, 3000, { maxLongerSide: 350 }, 350, 262],
    [200, 100, { maxLongerSide: 350 }, 200, 100],
    [5000, 2, { maxLongerSide: 350 }, 350, 1],
  ])('fits %i by %i into %o', (width, height, scaling, fittedWidth, fittedHeight) => {
    expect(scaledSize({ width, height }, scaling)).toEqual({ width: fittedWidth, height: fittedHeight });
  });
});
