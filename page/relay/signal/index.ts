/**
 * The encryption protocol: X3DH over Curve25519 and the Double Ratchet, message version 3.
 *
 * All state is plain JSON and is never changed in place. An operation returns the state that follows it, and the caller
 * decides when to keep that; one that throws has changed nothing. Agreeing on a secret takes a moment, so a peer may have
 * moved on when `decrypt` is done: its result is then of no use, and the message is to be decrypted again.
 * Begin reading at `peer.ts`.
 */
export * from './bundle';
export { type Base64, fromBase64, toBase64 } from './bytes';
export { generateKeyPair, type KeyPair, type KeyPairSource, verifySignature } from './curve';
export * from './peer';
export * from './protocol-error';
export { initiateSession } from './session';
export { type CipherMessage, CipherType, type Opening, openingOf } from './wire';
