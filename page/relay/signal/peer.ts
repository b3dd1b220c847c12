import type { OwnIdentity } from './bundle';
import type { Base64 } from './bytes';
import { generateKeyPair, type KeyPair, type KeyPairSource } from './curve';
import { ProtocolError } from './protocol-error';
import { acceptSession, decryptInSession, encryptInSession, type Session } from './session';
import { type CipherMessage, type Opening, type RatchetMessage, readMessage } from './wire';

/** All that a device remembers of one address. Forgetting it is the only way to accept another identity there. */
export interface Peer {
  readonly identityKey: Base64;
  /**
   * The first is the one last started or read in, and the one to send in. The others stay because both sides may start at
   * the same time, and because messages of a replaced session may still be on their way.
   */
  readonly sessions: readonly Session[];
}

/** The own keys that reading a message may take. It is enough to hold the two that `openingOf` names. */
export interface ReceiverKeys extends OwnIdentity {
  readonly signedPreKeys: Readonly<Partial<Record<number, KeyPair>>>;
  readonly preKeys: Readonly<Partial<Record<number, KeyPair>>>;
}

export interface Encryption {
  readonly message: CipherMessage;
  /** To be kept before the message leaves: encrypting twice from one state uses one key twice. */
  readonly peer: Peer;
}

export interface Decryption {
  readonly plaintext: string;
  readonly peer: Peer;
  /** The one-time pre-key to delete when `peer` is kept. */
  readonly usedPreKeyId?: number;
}

const MAX_SESSIONS = 6;

const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export function addressOf(userId: string, deviceId: number): string {
  return `${userId}.${deviceId}`;
}

/** Makes a session that was started from the peer's bundle the one to send in. */
export function addSession(peer: Peer | undefined, session: Session): Peer {
  assertSameIdentity(peer, session.peerIdentityKey);
  return withCurrentSession(peer, session);
}

export function encrypt(peer: Peer | undefined, plaintext: string): Encryption {
  if (!peer?.sessions.length) throw new ProtocolError('no-session');
  const { session, message } = encryptInSession(peer.sessions[0], encoder.encode(plaintext));
  return { message, peer: withCurrentSession(peer, session, peer.sessions[0]) };
}

export async function decrypt(
  own: ReceiverKeys,
  peer: Peer | undefined,
  cipherMessage: CipherMessage,
  drawKeyPair: KeyPairSource = generateKeyPair,
): Promise<Decryption> {
  const { message, opening } = readMessage(cipherMessage);
  if (opening) assertSameIdentity(peer, opening.identityKey);

  const candidates = sessionsToTry(peer?.sessions ?? [], message, opening);
  if (opening && candidates.length === 0) return decryptInNewSession(own, peer, message, opening, drawKeyPair);

  let firstRefusal: ProtocolError | undefined;
  for (const candidate of candidates) {
    try {
      const { session, plaintext } = await decryptInSession(candidate, message, drawKeyPair);
      return { plaintext: decoder.decode(plaintext), peer: withCurrentSession(peer, session, candidate) };
    } catch (error) {
      if (!(error instanceof ProtocolError)) throw error;
      firstRefusal ??= error;
    }
  }
  throw firstRefusal ?? new ProtocolError('no-session');
}

function assertSameIdentity(peer: Peer | undefined, identityKey: Base64): void {
  if (peer && peer.identityKey !== identityKey) throw new ProtocolError('identity-changed');
}

/**
 * A known ratchet key tells the session best: the MAC covers it, whereas an opening can be rewritten on the way so that an
 * old message looks like the start of a new session. Several base keys give the same secret, so its MAC would hold again.
 */
function sessionsToTry(sessions: readonly Session[], message: RatchetMessage, opening?: Opening): readonly Session[] {
  const { ratchetKey } = message;
  const knowing = sessions.filter(
    (session) =>
      session.openingRatchetKey === ratchetKey || session.receivingChains.some((chain) => chain.ratchetKey === ratchetKey),
  );
  if (knowing.length > 0) return knowing;
  return opening ? sessions.filter((session) => session.baseKey === opening.baseKey) : sessions;
}

async function decryptInNewSession(
  own: ReceiverKeys,
  peer: Peer | undefined,
  message: RatchetMessage,
  opening: Opening,
  drawKeyPair: KeyPairSource,
): Promise<Decryption> {
  const { preKeyId, signedPreKeyId } = opening;
  const signedPreKey = own.signedPreKeys[signedPreKeyId];
  const preKey = preKeyId === undefined ? undefined : own.preKeys[preKeyId];
  if (!signedPreKey || (preKeyId !== undefined && !preKey)) throw new ProtocolError('unknown-pre-key');

  const accepted = { ...(await acceptSession(own, opening, signedPreKey, preKey)), openingRatchetKey: message.ratchetKey };
  const { session, plaintext } = await decryptInSession(accepted, message, drawKeyPair);
  return { plaintext: decoder.decode(plaintext), peer: withCurrentSession(peer, session), usedPreKeyId: preKeyId };
}

function withCurrentSession(peer: Peer | undefined, current: Session, formerState?: Session): Peer {
  const others = peer?.sessions.filter((session) => session !== formerState) ?? [];
  return { identityKey: current.peerIdentityKey, sessions: [current, ...others].slice(0, MAX_SESSIONS) };
}
