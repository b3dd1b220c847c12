import { ghash } from '@noble/ciphers/_polyval.js';
import type { OnShareDone } from './ask-worker';

export type Bytes = Uint8Array<ArrayBuffer>;

/** For anything larger the browser fetches new memory each time, which takes it longer than the cipher. */
export const PIECE_BYTES = 512 * 1024;

export const TAG_BYTES = 16;
const BLOCK = 16;

export async function encryptPiecewise(
  file: Blob,
  rawKey: Bytes,
  iv: Bytes,
  { pieceBytes = PIECE_BYTES, onShareDone }: { pieceBytes?: number; onShareDone?: OnShareDone } = {},
): Promise<Blob> {
  const cipher = await PiecewiseCipher.begin(rawKey, iv);
  const encrypted: Blob[] = [];
  for (let start = 0; start < file.size; start += pieceBytes) {
    const plain = new Uint8Array(await file.slice(start, start + pieceBytes).arrayBuffer());
    encrypted.push(new Blob([await cipher.encrypt(plain)]));
    onShareDone?.(start / file.size);
  }
  return new Blob([...encrypted, cipher.tag()]);
}

/** Pieces that the browser has yet to take over. */
const MOST_HELD = 8;

/** Takes an encrypted file as it comes, without its tag, in pieces of whole blocks; the last may have any length. */
export class PiecewiseDecryption {
  private readonly decrypted: Blob[] = [];

  private constructor(private readonly cipher: PiecewiseCipher) {}

  static async begin(rawKey: Bytes, iv: Bytes): Promise<PiecewiseDecryption> {
    return new PiecewiseDecryption(await PiecewiseCipher.begin(rawKey, iv));
  }

  async add(piece: Bytes): Promise<void> {
    this.decrypted.push(new Blob([await this.cipher.decrypt(piece)]));
    // Until the browser has fetched a blob's bytes they are held here. Only then can it be read.
    await this.decrypted.at(-MOST_HELD)?.slice(0, 1).arrayBuffer();
  }

  /** Throws, and gives nothing of the file, when a single byte of it or of its tag was changed. */
  end(givenTag: Bytes): Blob {
    const differences = xor(this.cipher.tag(), givenTag);
    if (givenTag.length !== TAG_BYTES || differences.some(Boolean)) throw new Error('The file is not what was encrypted');
    return new Blob(this.decrypted);
  }
}

/**
 * AES-GCM over a file that is at hand piece by piece, since Web Crypto only takes one whole. The result is the same, byte for
 * byte: counter mode from block 2 on, then the hash of ciphertext and length, masked with block 1.
 */
class PiecewiseCipher {
  private length = 0;
  private hash: Bytes = new Uint8Array(BLOCK);
  /** Where a piece is prepared for the hash. */
  private readonly blocks: Bytes = new Uint8Array(PIECE_BYTES);

  private constructor(
    private readonly iv: Bytes,
    private readonly counterKey: CryptoKey,
    private readonly tagKey: CryptoKey,
    private readonly hashKey: Bytes,
    private readonly mask: Bytes,
  ) {}

  static async begin(rawKey: Bytes, iv: Bytes): Promise<PiecewiseCipher> {
    const keyFor = (algorithm: string) => crypto.subtle.importKey('raw', rawKey, algorithm, false, ['encrypt']);
    const [counterKey, tagKey] = [await keyFor('AES-CTR'), await keyFor('AES-GCM')];
    const [hashKey, mask] = [new Uint8Array(BLOCK), counterBlock(iv, 1)].map((block) =>
      counterMode(counterKey, block, new Uint8Array(BLOCK)),
    );
    return new PiecewiseCipher(iv, counterKey, tagKey, await hashKey, await mask);
  }

  async encrypt(plain: Bytes): Promise<Bytes> {
    const encrypted = await this.goOn(plain);
    await this.addToHash(encrypted);
    return encrypted;
  }

  async decrypt(encrypted: Bytes): Promise<Bytes> {
    await this.addToHash(encrypted);
    return this.goOn(encrypted);
  }

  tag(): Bytes {
    return xor(this.mask, this.multiplied(xor(this.hash, lengthBlock(0, this.length))));
  }

  private goOn(piece: Bytes): Promise<Bytes> {
    const counter = counterBlock(this.iv, 2 + this.length / BLOCK);
    this.length += piece.length;
    return counterMode(this.counterKey, counter, piece);
  }

  /**
   * Each block is added to the hash, and the sum multiplied by a key. A script takes longer for that than for all the rest, but Web
   * Crypto does the same with additional data. It ends with a block that tells their length, so the last block goes in its place.
   */
  private async addToHash(encrypted: Bytes): Promise<void> {
    if (encrypted.length === 0) return;
    const blocks = this.blocks.subarray(0, Math.ceil(encrypted.length / BLOCK) * BLOCK);
    blocks.fill(0, -BLOCK);
    blocks.set(encrypted);
    blocks.set(xor(this.hash, blocks));
    const [additionalData, last] = [blocks.subarray(0, -BLOCK), blocks.subarray(-BLOCK)];
    const options = { name: 'AES-GCM', iv: this.iv, additionalData };
    const tag = new Uint8Array(await crypto.subtle.encrypt(options, this.tagKey, new Uint8Array()));
    this.hash = xor(xor(tag, this.mask), this.multiplied(xor(last, lengthBlock(additionalData.length, 0))));
  }

  private multiplied(block: Bytes): Bytes {
    return ghash(block, this.hashKey);
  }
}

/** The same in both directions. */
async function counterMode(key: CryptoKey, counter: Bytes, bytes: Bytes): Promise<Bytes> {
  return new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CTR', counter, length: 32 }, key, bytes));
}

function counterBlock(iv: Uint8Array, count: number): Bytes {
  const block = new Uint8Array(BLOCK);
  block.set(iv);
  new DataView(block.buffer).setUint32(12, count);
  return block;
}

function lengthBlock(additionalBytes: number, encryptedBytes: number): Bytes {
  const block = new DataView(new ArrayBuffer(BLOCK));
  block.setBigUint64(0, BigInt(additionalBytes) * 8n);
  block.setBigUint64(8, BigInt(encryptedBytes) * 8n);
  return new Uint8Array(block.buffer);
}

function xor(block: Bytes, other: Bytes): Bytes {
  return block.map((byte, index) => byte ^ other[index]);
}
