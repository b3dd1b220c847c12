import { decryptPiecewise, encryptPiecewise } from './piecewise-cipher';
import { scaledSize } from './scaling';

describe('the piecewise cipher', () => {
  // A piece is two blocks here: 32 bytes.
  it.each([0, 1, 16, 31, 32, 33, 64, 1000])('gives what AES-GCM gives for %i bytes in one piece', async (length) => {
    const [rawKey, iv, plain] = [32, 12, length].map((size) => crypto.getRandomValues(new Uint8Array(size)));
    const key = await crypto.subtle.importKey('raw', rawKey, 'AES-GCM', false, ['encrypt']);
    const whole = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, plain);
    const pieced = await encryptPiecewise(new Blob([plain]), rawKey, iv, 2);
    expect([...new Uint8Array(await pieced.arrayBuffer())]).toEqual([...new Uint8Array(whole)]);
    const decrypted = await decryptPiecewise(pieced, rawKey, iv, 2);
    expect([...new Uint8Array(await decrypted.arrayBuffer())]).toEqual([...plain]);
  });

  it.each([
    ['a changed byte at the beginning', (bytes: Uint8Array) => bytes.with(0, bytes[0] ^ 1)],
    ['a changed tag', (bytes: Uint8Array) => bytes.with(-1, bytes.at(-1)! ^ 1)],
    ['a missing end', (bytes: Uint8Array) => bytes.slice(0, -1)],
    ['less than a tag', (bytes: Uint8Array) => bytes.slice(0, 9)],
  ])('gives nothing of a file with %s', async (_, spoil) => {
    const [rawKey, iv, plain] = [32, 12, 100].map((size) => crypto.getRandomValues(new Uint8Array(size)));
    const encrypted = new Uint8Array(await (await encryptPiecewise(new Blob([plain]), rawKey, iv, 2)).arrayBuffer());
    await expect(decryptPiecewise(new Blob([spoil(encrypted)]), rawKey, iv, 2)).rejects.toThrow();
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
