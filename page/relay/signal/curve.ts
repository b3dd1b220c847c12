import { ed25519 } from '@noble/curves/ed25519.js';
import { bytesToNumberLE, numberToBytesLE } from '@noble/curves/utils.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { concatBytes, hexToBytes, randomBytes } from '@noble/hashes/utils.js';
import { type Base64, fromBase64, toBase64 } from './bytes';
import { ProtocolError } from './protocol-error';

export interface KeyPair {
  /** 33 bytes: the key type, then the point. */
  readonly pubKey: Base64;
  /** 32 bytes. */
  readonly privKey: Base64;
}

export type KeyPairSource = () => Promise<KeyPair>;

const KEY_TYPE = 5;
const KEY_LENGTH = 32;
const SIGNATURE_LENGTH = 64;
const SIGN_BIT = 0x80;
/** What stands before a private key in its PKCS #8 form, the only binary one that the platform takes. */
const PRIVATE_KEY_HEADER = hexToBytes('302e020100300506032b656e04220420');
/** Sets the hash for a signature's nonce apart from every other use of SHA-512. */
const NONCE_PREFIX = new Uint8Array(KEY_LENGTH).fill(0xff).fill(0xfe, 0, 1);
const { BASE, Fp, Fn } = ed25519.Point;

export async function generateKeyPair(): Promise<KeyPair> {
  const { subtle } = crypto;
  const { publicKey, privateKey } = (await subtle.generateKey('X25519', true, ['deriveBits'])) as CryptoKeyPair;
  const [point, secret] = await Promise.all([subtle.exportKey('raw', publicKey), subtle.exportKey('pkcs8', privateKey)]);
  return {
    pubKey: toBase64(concatBytes(Uint8Array.of(KEY_TYPE), new Uint8Array(point))),
    privKey: toBase64(new Uint8Array(secret, PRIVATE_KEY_HEADER.length)),
  };
}

/** Takes in a public key from outside. Different texts may still agree on the same secret. */
export function readPublicKey(bytes: Uint8Array | undefined): Base64 {
  if (bytes?.length !== 1 + KEY_LENGTH || bytes[0] !== KEY_TYPE) throw new ProtocolError('malformed');
  return toBase64(bytes);
}

/** The Diffie-Hellman secret. Refuses a public key of low order, with which anybody would know the result. */
export async function agree(ours: KeyPair, theirs: Base64): Promise<Uint8Array> {
  const { subtle } = crypto;
  const secret = concatBytes(PRIVATE_KEY_HEADER, fromBase64(ours.privKey));
  try {
    const [privateKey, publicKey] = await Promise.all([
      subtle.importKey('pkcs8', secret, 'X25519', false, ['deriveBits']),
      subtle.importKey('raw', pointOf(theirs), 'X25519', false, []),
    ]);
    return new Uint8Array(await subtle.deriveBits({ name: 'X25519', public: publicKey }, privateKey, 8 * KEY_LENGTH));
  } catch {
    throw new ProtocolError('malformed');
  }
}

/** XEdDSA: an Ed25519 signature made with a Curve25519 key. */
export function sign(signer: KeyPair, message: Uint8Array): Uint8Array {
  const privateScalar = toScalar(clamp(fromBase64(signer.privKey)));
  // Two Edwards points belong to a Curve25519 key. The one that signs is the one whose sign bit is clear.
  const isNegative = (BASE.multiply(privateScalar).toBytes()[KEY_LENGTH - 1] & SIGN_BIT) !== 0;
  const scalar = isNegative ? Fn.neg(privateScalar) : privateScalar;
  const edwardsKey = BASE.multiply(scalar).toBytes();

  const nonce = hashToScalar(NONCE_PREFIX, numberToBytesLE(scalar, KEY_LENGTH), message, randomBytes(64));
  const commitment = BASE.multiply(nonce).toBytes();
  const response = Fn.add(nonce, Fn.mul(hashToScalar(commitment, edwardsKey, message), scalar));
  return concatBytes(commitment, numberToBytesLE(response, KEY_LENGTH));
}

/**
 * Also accepts signers who keep their key's sign and send it along in the top bit of the signature. For a key of low order
 * anybody can sign: `agree` refuses those.
 */
export async function verifySignature(signer: Base64, message: BufferSource, signature: Uint8Array): Promise<boolean> {
  if (signature.length !== SIGNATURE_LENGTH) return false;
  try {
    const u = Fp.fromBytes(pointOf(signer));
    const edwardsKey = Fp.toBytes(Fp.div(Fp.sub(u, Fp.ONE), Fp.add(u, Fp.ONE)));
    const bareSignature = Uint8Array.from(signature);
    edwardsKey[KEY_LENGTH - 1] |= signature[SIGNATURE_LENGTH - 1] & SIGN_BIT;
    bareSignature[SIGNATURE_LENGTH - 1] &= ~SIGN_BIT;
    const key = await crypto.subtle.importKey('raw', edwardsKey, 'Ed25519', false, ['verify']);
    return await crypto.subtle.verify('Ed25519', key, bareSignature, message);
  } catch {
    // The key is no point of the curve.
    return false;
  }
}

function clamp(privateKey: Uint8Array): Uint8Array {
  const clamped = Uint8Array.from(privateKey);
  clamped[0] &= 0b1111_1000;
  clamped[KEY_LENGTH - 1] = (clamped[KEY_LENGTH - 1] & 0b0111_1111) | 0b0100_0000;
  return clamped;
}

function pointOf(publicKey: Base64): Uint8Array<ArrayBuffer> {
  return fromBase64(publicKey).subarray(1);
}

function toScalar(bytes: Uint8Array): bigint {
  return Fn.create(bytesToNumberLE(bytes));
}

function hashToScalar(...parts: Uint8Array[]): bigint {
  return toScalar(sha512(concatBytes(...parts)));
}
