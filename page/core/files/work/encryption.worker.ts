/** Encrypts the large file that it is sent; see attachment-cipher.ts. */
import { type Bytes, encryptPiecewise } from './piecewise-cipher';

export interface EncryptionJob {
  file: Blob;
  key: Bytes;
  iv: Bytes;
}

onmessage = ({ data: { file, key, iv } }: MessageEvent<EncryptionJob>) => {
  encryptPiecewise(file, key, iv, { onShareDone: (share) => postMessage(share) }).then(
    (encrypted) => postMessage(encrypted),
    () => postMessage(null),
  );
};
