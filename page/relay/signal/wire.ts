import { concatBytes } from '@noble/hashes/utils.js';
import { type Base64, fromBase64, toBase64 } from './bytes';
import { readPublicKey } from './curve';
import { type Fields, readFields, writeFields } from './protobuf';
import { ProtocolError } from './protocol-error';

/** A message as it travels. Every type but `CipherType.preKey` is read as an ordinary message. */
export interface CipherMessage {
  readonly type: number;
  readonly body: Base64;
}

export const CipherType = { ordinary: 1, preKey: 3 } as const;

/** What a pre-key message carries around its ordinary message, so that the receiver can build the session. */
export interface Opening {
  readonly registrationId: number;
  readonly preKeyId?: number;
  readonly signedPreKeyId: number;
  readonly baseKey: Base64;
  readonly identityKey: Base64;
}

export interface RatchetContent {
  readonly ratchetKey: Base64;
  /** The message's number under its ratchet key, from 0. */
  readonly counter: number;
  /** The number of the last message under the sender's previous ratchet key. */
  readonly previousCounter: number;
  readonly ciphertext: Uint8Array;
}

export interface RatchetMessage extends RatchetContent {
  /** The bytes that the MAC covers, exactly as they came. */
  readonly authenticated: Uint8Array;
  readonly mac: Uint8Array;
}

export const MAC_LENGTH = 8;

/** The message's version in the upper half, the highest one that the sender speaks in the lower. */
const VERSION_BYTE = 0x33;
const RatchetField = { ratchetKey: 1, counter: 2, previousCounter: 3, ciphertext: 4 } as const;
const OpeningField = { preKeyId: 1, baseKey: 2, identityKey: 3, message: 4, registrationId: 5, signedPreKeyId: 6 } as const;

/** An ordinary message up to its MAC. */
export function writeRatchetContent(content: RatchetContent): Uint8Array {
  return withVersion(
    writeFields([
      [RatchetField.ratchetKey, fromBase64(content.ratchetKey)],
      [RatchetField.counter, content.counter],
      [RatchetField.previousCounter, content.previousCounter],
      [RatchetField.ciphertext, content.ciphertext],
    ]),
  );
}

/** Makes an ordinary message ready to travel: as it is, or inside its opening. */
export function writeMessage(ordinary: Uint8Array, opening?: Opening): CipherMessage {
  if (!opening) return { type: CipherType.ordinary, body: toBase64(ordinary) };
  const fields = writeFields([
    [OpeningField.registrationId, opening.registrationId],
    [OpeningField.preKeyId, opening.preKeyId],
    [OpeningField.signedPreKeyId, opening.signedPreKeyId],
    [OpeningField.baseKey, fromBase64(opening.baseKey)],
    [OpeningField.identityKey, fromBase64(opening.identityKey)],
    [OpeningField.message, ordinary],
  ]);
  return { type: CipherType.preKey, body: toBase64(withVersion(fields)) };
}

export function readMessage({ type, body }: CipherMessage): { message: RatchetMessage; opening?: Opening } {
  if (type !== CipherType.preKey) return { message: readRatchetMessage(fromBase64(body)) };
  const { integers, bytes } = readVersioned(fromBase64(body));
  return {
    message: readRatchetMessage(required(bytes.get(OpeningField.message))),
    opening: {
      registrationId: integers.get(OpeningField.registrationId) ?? 0,
      // Some senders write 0 for "none".
      preKeyId: integers.get(OpeningField.preKeyId) || undefined,
      signedPreKeyId: required(integers.get(OpeningField.signedPreKeyId)),
      baseKey: readPublicKey(bytes.get(OpeningField.baseKey)),
      identityKey: readPublicKey(bytes.get(OpeningField.identityKey)),
    },
  };
}

/** Which keys a pre-key message asks for and who it claims to be from. Nothing of this is proved before it is decrypted. */
export function openingOf(message: CipherMessage): Opening | undefined {
  return message.type === CipherType.preKey ? readMessage(message).opening : undefined;
}

function readRatchetMessage(message: Uint8Array): RatchetMessage {
  const authenticated = message.subarray(0, -MAC_LENGTH);
  const { integers, bytes } = readVersioned(authenticated);
  return {
    ratchetKey: readPublicKey(bytes.get(RatchetField.ratchetKey)),
    counter: integers.get(RatchetField.counter) ?? 0,
    previousCounter: integers.get(RatchetField.previousCounter) ?? 0,
    ciphertext: required(bytes.get(RatchetField.ciphertext)),
    authenticated,
    mac: message.subarray(-MAC_LENGTH),
  };
}

function withVersion(fields: Uint8Array): Uint8Array {
  return concatBytes(Uint8Array.of(VERSION_BYTE), fields);
}

function readVersioned(message: Uint8Array): Fields {
  if (message.length === 0 || message[0] >> 4 !== VERSION_BYTE >> 4) throw new ProtocolError('malformed');
  return readFields(message.subarray(1));
}

function required<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new ProtocolError('malformed');
  return value;
}
