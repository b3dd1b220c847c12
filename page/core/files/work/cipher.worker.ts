/** Encrypts the large file that it is sent; see attachment-cipher.ts. */
import { encryptPiecewise } from './piecewise-cipher';

onmessage = ({ data }: MessageEvent<{ file: Blob; key: Uint8Array<ArrayBuffer>; iv: Uint8Array }>) => {
  encryptPiecewise(data.file, data.key, data.iv).then(
    (encrypted) => postMessage(encrypted),
    () => postMessage(null),
  );
};
