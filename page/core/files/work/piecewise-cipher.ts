import { ghash } from '@noble/ciphers/_polyval.js';

const BLOCK = 16;

/**
 * AES-GCM over a file that is read piece by piece, since Web Crypto only takes one whole. The result is the same, byte for
 * byte: counter mode from block 2 on, then the hash of ciphertext and length, masked with block 1.
 */
export async function encryptPiecewise(
  file: Blob,
  rawKey: Uint8Array<ArrayBuffer>,
  iv: Uint8Array,
  blocksInPiece = 262_144,
): Promise<Blob> {
  const key = await crypto.subtle.importKey('raw', rawKey, 'AES-CTR', false, ['encrypt']);
  const encrypt = async (counter: Uint8Array<ArrayBuffer>, bytes: Uint8Array) =>
    new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CTR', counter, length: 32 }, key, bytes as Uint8Array<ArrayBuffer>));

  const hash = ghash.create(await encrypt(new Uint8Array(BLOCK), new Uint8Array(BLOCK)), file.size);
  const pieces: Blob[] = [];
  for (let block = 0; block * BLOCK < file.size; block += blocksInPiece) {
    const plain = await file.slice(block * BLOCK, (block + blocksInPiece) * BLOCK).arrayBuffer();
    const piece = await encrypt(counterBlock(iv, 2 + block), new Uint8Array(plain));
    hash.update(piece);
    pieces.push(new Blob([piece]));
  }
  const tag = await encrypt(counterBlock(iv, 1), hash.update(lengthBlock(file.size)).digest());
  return new Blob([...pieces, tag]);
}

function counterBlock(iv: Uint8Array, count: number): Uint8Array<ArrayBuffer> {
  const block = new Uint8Array(BLOCK);
  block.set(iv);
  new DataView(block.buffer).setUint32(12, count);
  return block;
}

/** The first half would count additional data, of which there is none. */
function lengthBlock(bytes: number): Uint8Array {
  const block = new Uint8Array(BLOCK);
  new DataView(block.buffer).setBigUint64(8, BigInt(bytes) * 8n);
  return block;
}
