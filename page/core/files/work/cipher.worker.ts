/** Encrypts or decrypts the large file that it is sent; see attachment-cipher.ts. */
import { decryptPiecewise, encryptPiecewise } from './piecewise-cipher';

export interface CipherJob {
  file: Blob;
  key: Uint8Array<ArrayBuffer>;
  iv: Uint8Array<ArrayBuffer>;
  isEncrypted: boolean;
}

onmessage = ({ data: { file, key, iv, isEncrypted } }: MessageEvent<CipherJob>) => {
  (isEncrypted ? decryptPiecewise : encryptPiecewise)(file, key, iv).then(
    (result) => postMessage(result),
    () => postMessage(null),
  );
};
