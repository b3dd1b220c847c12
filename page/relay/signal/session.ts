import { cbc } from '@noble/ciphers/aes.js';
import { equalBytes } from '@noble/ciphers/utils.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes } from '@noble/hashes/utils.js';
import type { OwnIdentity, PreKeyBundle } from './bundle';
import { type Base64, fromBase64 } from './bytes';
import { type Chain, firstRootKey, type MessageKeys, type ReceivingChain, stepRoot, takeKeysAt, takeNextKeys } from './chain';
import { agree, generateKeyPair, type KeyPair, type KeyPairSource, verifySignature } from './curve';
import { ProtocolError } from './protocol-error';
import { type CipherMessage, MAC_LENGTH, type Opening, type RatchetMessage, writeMessage, writeRatchetContent } from './wire';

/** One Double Ratchet between two devices. */
export interface Session {
  readonly ownIdentityKey: Base64;
  readonly peerIdentityKey: Base64;
  /** The key that the starting side drew for the key agreement. It names the session. */
  readonly baseKey: Base64;
  /** In a session that the peer started: the ratchet key of its opening messages, remembered after their chain has gone. */
  readonly openingRatchetKey?: Base64;
  readonly rootKey: Base64;
  readonly ratchetKeyPair: KeyPair;
  readonly sendingChain: Chain;
  readonly previousCounter: number;
  /** Newest first. The older ones stay for messages that come late. */
  readonly receivingChains: readonly ReceivingChain[];
  /** Travels with every message of a session started here, until the peer has answered. */
  readonly opening?: Opening;
}

/** A session that the peer started, before its first message is read: it cannot send yet. */
export type AcceptedSession = Omit<Session, 'sendingChain'> & { readonly sendingChain?: Chain };

const MAX_RECEIVING_CHAINS = 5;

/** The starting side of the key agreement, followed by the first ratchet step against the signed pre-key. */
export async function initiateSession(
  own: OwnIdentity,
  bundle: PreKeyBundle,
  drawKeyPair: KeyPairSource = generateKeyPair,
): Promise<Session> {
  const { identityKey, signedPreKey, preKey } = bundle;
  const [isSigned, baseKeyPair, ratchetKeyPair] = await Promise.all([
    verifySignature(identityKey, fromBase64(signedPreKey.publicKey), fromBase64(signedPreKey.signature)),
    drawKeyPair(),
    drawKeyPair(),
  ]);
  if (!isSigned) throw new ProtocolError('bad-signature');
  const secrets = await Promise.all([
    agree(own.identityKeyPair, signedPreKey.publicKey),
    agree(baseKeyPair, identityKey),
    agree(baseKeyPair, signedPreKey.publicKey),
    ...(preKey ? [agree(baseKeyPair, preKey.publicKey)] : []),
  ]);
  const { rootKey, chain } = await stepRoot(firstRootKey(secrets), ratchetKeyPair, signedPreKey.publicKey);
  return {
    ownIdentityKey: own.identityKeyPair.pubKey,
    peerIdentityKey: identityKey,
    baseKey: baseKeyPair.pubKey,
    rootKey,
    ratchetKeyPair,
    sendingChain: chain,
    previousCounter: 0,
    receivingChains: [],
    opening: {
      registrationId: own.registrationId,
      preKeyId: preKey?.keyId,
      signedPreKeyId: signedPreKey.keyId,
      baseKey: baseKeyPair.pubKey,
      identityKey: own.identityKeyPair.pubKey,
    },
  };
}

/** The answering side of the key agreement. The signed pre-key serves as its first ratchet key. */
export async function acceptSession(
  own: OwnIdentity,
  opening: Opening,
  signedPreKey: KeyPair,
  preKey?: KeyPair,
): Promise<AcceptedSession> {
  const secrets = await Promise.all([
    agree(signedPreKey, opening.identityKey),
    agree(own.identityKeyPair, opening.baseKey),
    agree(signedPreKey, opening.baseKey),
    ...(preKey ? [agree(preKey, opening.baseKey)] : []),
  ]);
  return {
    ownIdentityKey: own.identityKeyPair.pubKey,
    peerIdentityKey: opening.identityKey,
    baseKey: opening.baseKey,
    rootKey: firstRootKey(secrets),
    ratchetKeyPair: signedPreKey,
    previousCounter: 0,
    receivingChains: [],
  };
}

export function encryptInSession(session: Session, plaintext: Uint8Array): { session: Session; message: CipherMessage } {
  const { keys, chain } = takeNextKeys(session.sendingChain);
  const content = writeRatchetContent({
    ratchetKey: session.ratchetKeyPair.pubKey,
    counter: session.sendingChain.counter,
    previousCounter: session.previousCounter,
    ciphertext: cbc(keys.cipherKey, keys.iv).encrypt(plaintext),
  });
  const mac = macOf(keys, session.ownIdentityKey, session.peerIdentityKey, content);
  return { session: { ...session, sendingChain: chain }, message: writeMessage(concatBytes(content, mac), session.opening) };
}

export async function decryptInSession(
  session: AcceptedSession,
  message: RatchetMessage,
  drawKeyPair: KeyPairSource,
): Promise<{ session: Session; plaintext: Uint8Array }> {
  const { sendingChain, receivingChains } = session;
  const known = receivingChains.find((chain) => chain.ratchetKey === message.ratchetKey);
  if (!known || !sendingChain) return decryptUnderNewRatchetKey(session, message, drawKeyPair);

  const { chain, plaintext } = decryptInChain(session, known, message);
  return {
    session: { ...session, sendingChain, receivingChains: receivingChains.map((other) => (other === known ? chain : other)) },
    plaintext,
  };
}

/** The ratchet turns twice: once to read this message, and once more, with a fresh key pair, for our answers. */
async function decryptUnderNewRatchetKey(
  session: AcceptedSession,
  message: RatchetMessage,
  drawKeyPair: KeyPairSource,
): Promise<{ session: Session; plaintext: Uint8Array }> {
  const { ratchetKey } = message;
  const receiving = await stepRoot(session.rootKey, session.ratchetKeyPair, ratchetKey);
  const { chain, plaintext } = decryptInChain(session, { ...receiving.chain, ratchetKey, skipped: [] }, message);

  const ratchetKeyPair = await drawKeyPair();
  const sending = await stepRoot(receiving.rootKey, ratchetKeyPair, ratchetKey);
  return {
    session: {
      ...session,
      rootKey: sending.rootKey,
      ratchetKeyPair,
      sendingChain: sending.chain,
      previousCounter: Math.max((session.sendingChain?.counter ?? 0) - 1, 0),
      receivingChains: [chain, ...session.receivingChains].slice(0, MAX_RECEIVING_CHAINS),
      opening: undefined,
    },
    plaintext,
  };
}

function decryptInChain(
  session: AcceptedSession,
  receivingChain: ReceivingChain,
  message: RatchetMessage,
): { chain: ReceivingChain; plaintext: Uint8Array } {
  const { keys, chain } = takeKeysAt(receivingChain, message.counter);
  const expectedMac = macOf(keys, session.peerIdentityKey, session.ownIdentityKey, message.authenticated);
  // `equalBytes` takes the same time wherever the two differ.
  if (!equalBytes(expectedMac, message.mac)) throw new ProtocolError('bad-mac');
  try {
    return { chain, plaintext: cbc(keys.cipherKey, keys.iv).decrypt(message.ciphertext) };
  } catch {
    throw new ProtocolError('malformed');
  }
}

function macOf(keys: MessageKeys, senderIdentityKey: Base64, receiverIdentityKey: Base64, content: Uint8Array): Uint8Array {
  const covered = concatBytes(fromBase64(senderIdentityKey), fromBase64(receiverIdentityKey), content);
  return hmac(sha256, keys.macKey, covered).subarray(0, MAC_LENGTH);
}
