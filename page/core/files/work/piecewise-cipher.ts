import { ghash } from '@noble/ciphers/_polyval.js';

const BLOCK = 16;

/**
 * AES-GCM over a file that is read piece by piece, since Web Crypto only takes one whole. The result is the same, byte for
 * byte: counter mode from block 2 on, then the hash of ciphertext and length, masked with block 1.
 */
export async function encryptPiecewise(file: Blob, rawKey: Bytes, iv: Bytes, blocksInPiece?: number): Promise<Blob> {
  const { pieces, tag } = await work(file, rawKey, iv, (_, encrypted) => encrypted, blocksInPiece);
  return new Blob([...pieces, tag]);
}

/** Rejects, and gives nothing of the file, when a single byte of it or of its tag was changed. */
export async function decryptPiecewise(encrypted: Blob, rawKey: Bytes, iv: Bytes, blocksInPiece?: number): Promise<Blob> {
  const end = Math.max(0, encrypted.size - BLOCK);
  const { pieces, tag } = await work(encrypted.slice(0, end), rawKey, iv, (read) => read, blocksInPiece);
  const given = new Uint8Array(await encrypted.slice(end).arrayBuffer());
  if (given.length !== BLOCK || tag.reduce((difference, byte, index) => difference | (byte ^ given[index]), 0)) {
    throw new Error('The file is not what was encrypted');
  }
  return new Blob(pieces);
}

type Bytes = Uint8Array<ArrayBuffer>;

/** Counter mode is the same in both directions; the hash is always that of the ciphertext. */
async function work(
  file: Blob,
  rawKey: Bytes,
  iv: Bytes,
  ciphertextOf: (read: Bytes, written: Bytes) => Bytes,
  blocksInPiece = 65_536,
): Promise<{ pieces: Blob[]; tag: Bytes }> {
  const key = await crypto.subtle.importKey('raw', rawKey, 'AES-CTR', false, ['encrypt']);
  const apply = async (counter: Bytes, bytes: Uint8Array) =>
    new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CTR', counter, length: 32 }, key, bytes as Bytes));

  const hash = ghash.create(await apply(new Uint8Array(BLOCK), new Uint8Array(BLOCK)), file.size);
  const pieces: Blob[] = [];
  for (let block = 0; block * BLOCK < file.size; block += blocksInPiece) {
    const read = new Uint8Array(await file.slice(block * BLOCK, (block + blocksInPiece) * BLOCK).arrayBuffer());
    const written = await apply(counterBlock(iv, 2 + block), read);
    hash.update(ciphertextOf(read, written));
    pieces.push(new Blob([written]));
  }
  return { pieces, tag: await apply(counterBlock(iv, 1), hash.update(lengthBlock(file.size)).digest()) };
}

function counterBlock(iv: Uint8Array, count: number): Bytes {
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
