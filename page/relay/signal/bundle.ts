import { concatBytes, randomBytes } from '@noble/hashes/utils.js';
import { type Base64, fromBase64, toBase64 } from './bytes';
import { generateKeyPair, type KeyPair, readPublicKey, sign } from './curve';

export interface OwnIdentity {
  readonly identityKeyPair: KeyPair;
  readonly registrationId: number;
}

/** Everything that a device draws when it registers. */
export interface Registration extends OwnIdentity {
  readonly signedPreKey: { readonly keyId: number; readonly keyPair: KeyPair; readonly signature: Base64 };
  /** The one-time pre-keys, by id. */
  readonly preKeys: Readonly<Record<number, KeyPair>>;
}

export interface PublicPreKey {
  readonly keyId: number;
  readonly publicKey: Base64;
}

/** What it takes to start a session with a device that is not there to answer. */
export interface PreKeyBundle {
  readonly identityKey: Base64;
  readonly signedPreKey: PublicPreKey & { readonly signature: Base64 };
  readonly preKey?: PublicPreKey;
}

/** The public half of a registration, as the back end takes it. */
export interface BundleUpload {
  registration_id: number;
  identity_public_key: Base64;
  signed_prekey_id: number;
  signed_prekey: Base64;
  signed_prekey_signature: Base64;
  pre_keys: Base64[];
}

/** A bundle as the back end hands it out in a user record. */
export interface BundleFields {
  readonly identity_public_key?: Base64 | null;
  readonly signed_prekey_id?: number | null;
  readonly signed_prekey?: Base64 | null;
  readonly signed_prekey_signature?: Base64 | null;
  readonly pre_key?: Base64 | null;
}

export const PRE_KEY_COUNT = 500;
const SIGNED_PRE_KEY_ID = PRE_KEY_COUNT + 1;
const MAX_REGISTRATION_ID = 16_380;
const KEY_ID_LENGTH = 4;

/** Draws a new identity. The one-time pre-keys get the ids from 1. */
export async function createRegistration(preKeyCount = PRE_KEY_COUNT): Promise<Registration> {
  const [identityKeyPair, keyPair, ...preKeys] = await Promise.all(Array.from({ length: 2 + preKeyCount }, generateKeyPair));
  return {
    identityKeyPair,
    registrationId: 1 + (viewOf(randomBytes(4)).getUint32(0) % MAX_REGISTRATION_ID),
    signedPreKey: { keyId: SIGNED_PRE_KEY_ID, keyPair, signature: toBase64(sign(identityKeyPair, fromBase64(keyPair.pubKey))) },
    preKeys: Object.fromEntries(preKeys.map((preKey, index) => [index + 1, preKey])),
  };
}

export function toBundleUpload({ registrationId, identityKeyPair, signedPreKey, preKeys }: Registration): BundleUpload {
  return {
    registration_id: registrationId,
    identity_public_key: identityKeyPair.pubKey,
    signed_prekey_id: signedPreKey.keyId,
    signed_prekey: signedPreKey.keyPair.pubKey,
    signed_prekey_signature: signedPreKey.signature,
    pre_keys: Object.entries(preKeys).map(([keyId, { pubKey }]) => encodePreKey({ keyId: Number(keyId), publicKey: pubKey })),
  };
}

/** Null when the fields hold no bundle. One that is there but cannot be read is refused as "malformed". */
export function readBundle(fields: BundleFields): PreKeyBundle | null {
  const { identity_public_key, signed_prekey_id, signed_prekey, signed_prekey_signature, pre_key } = fields;
  if (!identity_public_key || signed_prekey_id == null || !signed_prekey || !signed_prekey_signature) return null;
  return {
    identityKey: readPublicKey(fromBase64(identity_public_key)),
    signedPreKey: {
      keyId: signed_prekey_id,
      publicKey: readPublicKey(fromBase64(signed_prekey)),
      signature: signed_prekey_signature,
    },
    preKey: pre_key ? decodePreKey(pre_key) : undefined,
  };
}

/** The id in four bytes, most significant first, then the key. */
export function encodePreKey({ keyId, publicKey }: PublicPreKey): Base64 {
  const id = new Uint8Array(KEY_ID_LENGTH);
  viewOf(id).setUint32(0, keyId);
  return toBase64(concatBytes(id, fromBase64(publicKey)));
}

/** An id of 0 gives none: a message cannot name such a key, since 0 means "none" there. */
function decodePreKey(encoded: Base64): PublicPreKey | undefined {
  const bytes = fromBase64(encoded);
  const publicKey = readPublicKey(bytes.subarray(KEY_ID_LENGTH));
  const keyId = viewOf(bytes).getUint32(0);
  return keyId === 0 ? undefined : { keyId, publicKey };
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
