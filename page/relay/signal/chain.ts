import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { type Base64, fromBase64, toBase64 } from './bytes';
import { agree, type KeyPair } from './curve';
import { ProtocolError } from './protocol-error';

/** Gives one seed for each message under one ratchet key. A chain key does not reveal the seeds before it. */
export interface Chain {
  readonly key: Base64;
  /** The number of the message that `key` is for. */
  readonly counter: number;
}

export interface ReceivingChain extends Chain {
  readonly ratchetKey: Base64;
  /** The seeds of messages that were passed over and may still come, oldest first. */
  readonly skipped: readonly { readonly counter: number; readonly seed: Base64 }[];
}

export interface MessageKeys {
  readonly cipherKey: Uint8Array;
  readonly macKey: Uint8Array;
  readonly iv: Uint8Array;
}

/** Bounds the work that one forged counter can cause, and the seeds that a chain keeps. */
const MAX_SKIPPED = 2000;

const ZERO_SALT = new Uint8Array(32);
const AGREEMENT_PREFIX = new Uint8Array(32).fill(0xff);
const AGREEMENT_INFO = utf8ToBytes('WhisperText');
const RATCHET_INFO = utf8ToBytes('WhisperRatchet');
const MESSAGE_KEYS_INFO = utf8ToBytes('WhisperMessageKeys');
const SEED_INPUT = Uint8Array.of(1);
const CHAIN_INPUT = Uint8Array.of(2);

/** A session's first root key, from the three or four secrets of its key agreement. */
export function firstRootKey(secrets: readonly Uint8Array[]): Base64 {
  return toBase64(hkdf(sha256, concatBytes(AGREEMENT_PREFIX, ...secrets), ZERO_SALT, AGREEMENT_INFO, 32));
}

/** One step of the Diffie-Hellman ratchet: the next root key, and the chain that belongs to these two ratchet keys. */
export async function stepRoot(rootKey: Base64, ours: KeyPair, theirs: Base64): Promise<{ rootKey: Base64; chain: Chain }> {
  const derived = hkdf(sha256, await agree(ours, theirs), fromBase64(rootKey), RATCHET_INFO, 64);
  return { rootKey: toBase64(derived.subarray(0, 32)), chain: { key: toBase64(derived.subarray(32)), counter: 0 } };
}

/** The keys for the chain's next message, and the chain without them. */
export function takeNextKeys(chain: Chain): { keys: MessageKeys; chain: Chain } {
  const key = fromBase64(chain.key);
  return { keys: expandSeed(seedOf(key)), chain: { key: toBase64(nextChainKey(key)), counter: chain.counter + 1 } };
}

/** The keys for the message with that number, early or late, and the chain without them. */
export function takeKeysAt(chain: ReceivingChain, counter: number): { keys: MessageKeys; chain: ReceivingChain } {
  if (counter < chain.counter) return takeSkippedKeys(chain, counter);
  const reached = skipTo(chain, counter);
  const taken = takeNextKeys(reached);
  return { keys: taken.keys, chain: { ...reached, ...taken.chain } };
}

function takeSkippedKeys(chain: ReceivingChain, counter: number): { keys: MessageKeys; chain: ReceivingChain } {
  const kept = chain.skipped.find((entry) => entry.counter === counter);
  if (!kept) throw new ProtocolError('repeated');
  const skipped = chain.skipped.filter((entry) => entry !== kept);
  return { keys: expandSeed(fromBase64(kept.seed)), chain: { ...chain, skipped } };
}

function skipTo(chain: ReceivingChain, counter: number): ReceivingChain {
  if (counter === chain.counter) return chain;
  if (counter - chain.counter > MAX_SKIPPED) throw new ProtocolError('too-far');
  const skipped = [...chain.skipped];
  let key: Uint8Array = fromBase64(chain.key);
  for (let passed = chain.counter; passed < counter; passed++) {
    skipped.push({ counter: passed, seed: toBase64(seedOf(key)) });
    key = nextChainKey(key);
  }
  return { ...chain, key: toBase64(key), counter, skipped: skipped.slice(-MAX_SKIPPED) };
}

function seedOf(chainKey: Uint8Array): Uint8Array {
  return hmac(sha256, chainKey, SEED_INPUT);
}

function nextChainKey(chainKey: Uint8Array): Uint8Array {
  return hmac(sha256, chainKey, CHAIN_INPUT);
}

function expandSeed(seed: Uint8Array): MessageKeys {
  const derived = hkdf(sha256, seed, ZERO_SALT, MESSAGE_KEYS_INFO, 80);
  return { cipherKey: derived.subarray(0, 32), macKey: derived.subarray(32, 64), iv: derived.subarray(64) };
}
