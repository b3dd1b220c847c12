/**
 * The encryption protocol: X3DH over Curve25519 and the Double Ratchet, message version 3.
 *
 * All state is plain JSON and is never changed in place. An operation returns the state that follows it, and the caller
 * decides when to keep that; one that throws has changed nothing. Begin reading at `peer.ts`.
 */
export * from './bundle';
export { type Base64, fromBase64, toBase64 } from './bytes';
export { generateKeyPair, type KeyPair, type KeyPairSource, verifySignature } from './curve';
export * from './peer';
export * from './protocol-error';
export { type CipherMessage, CipherType, type Opening, openingOf } from './wire';
