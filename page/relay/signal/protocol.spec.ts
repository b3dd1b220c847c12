import {
  type CipherMessage,
  createRegistration,
  encodePreKey,
  fromBase64,
  generateKeyPair,
  generatePreKeys,
  ProtocolError,
  readBundle,
  toBase64,
  verifySignature,
} from '.';
import { sign } from './curve';
import { SignalDevice, type SignalDeviceState } from './testing/signal-device';
import { recordedConversations, recordedSignatures, replay } from './testing/vectors';
import { openingOf, readMessage, writeMessage } from './wire';

const newDevice = () => new SignalDevice({ registration: createRegistration(generatePreKeys(2)), peers: {} });
const restarted = (device: SignalDevice) => new SignalDevice(JSON.parse(JSON.stringify(device)) as SignalDeviceState);

/** Alice has started a session with Bob and written nothing yet. */
function startedPair({ withPreKey = true } = {}) {
  const [alice, bob] = [newDevice(), newDevice()];
  const upload = bob.bundleUpload();
  alice.startSession('bob', readBundle({ ...upload, pre_key: withPreKey ? upload.pre_keys[0] : null })!);
  return { alice, bob };
}

describe('recorded cases', () => {
  it.each(recordedSignatures)('signature: $name', ({ identity, signed, signature, valid }) => {
    expect(verifySignature(identity.public33, fromBase64(signed), fromBase64(signature))).toBe(valid);
  });

  it.each(recordedConversations)('$name', async (conversation) => {
    const { outcomes, recorded } = await replay(
      conversation,
      (registration, drawKeyPair) => new SignalDevice({ registration, peers: {} }, drawKeyPair),
    );
    expect(outcomes).toEqual(recorded);
  });
});

describe('bundles', () => {
  it('signs with keys of either sign', () => {
    for (const keyPair of generatePreKeys(24)) {
      const message = fromBase64(keyPair.pubKey);
      expect(verifySignature(keyPair.pubKey, message, sign(keyPair, message))).toBe(true);
    }
  });

  it('never signs twice with one nonce, which would give the private key away', () => {
    const keyPair = generateKeyPair();
    const commitments = [1, 1, 2].map((byte) => toBase64(sign(keyPair, Uint8Array.of(byte)).subarray(0, 32)));
    expect(new Set(commitments).size).toBe(3);
  });

  it('takes no signature from an identity of low order, for which anybody can make one', () => {
    const identity = toBase64(new Uint8Array(33).fill(5, 0, 1));
    const forged = new Uint8Array(64).fill(1, 0, 1);
    for (let byte = 0; byte < 16; byte++) expect(verifySignature(identity, Uint8Array.of(byte), forged)).toBe(false);
  });

  it('publishes pre-keys 1 to 500, each behind its id, and the signed pre-key 501', () => {
    const upload = new SignalDevice().bundleUpload();
    expect([upload.pre_keys.length, upload.signed_prekey_id]).toEqual([500, 501]);
    expect([...fromBase64(upload.pre_keys[9]).subarray(0, 5)]).toEqual([0, 0, 0, 10, 5]);
    expect(readBundle({ ...upload, pre_key: upload.pre_keys[499] })?.preKey?.keyId).toBe(500);
  });

  it('tells a missing bundle from one that cannot be used', () => {
    const upload = newDevice().bundleUpload();
    const lowOrderKey = encodePreKey({ keyId: 1, publicKey: toBase64(new Uint8Array(33).fill(5, 0, 1)) });
    expect(readBundle({ ...upload, signed_prekey: null })).toBeNull();
    expect(() => readBundle({ ...upload, identity_public_key: 'BQ==' })).toThrow('malformed');
    expect(() => newDevice().startSession('bob', readBundle({ ...upload, pre_key: lowOrderKey })!)).toThrow('malformed');
  });
});

describe('sessions', () => {
  it('go on from their saved state, skipped messages included', () => {
    const { alice, bob } = startedPair();
    const [late, early] = [alice.encrypt('bob', 'late'), alice.encrypt('bob', 'early')];
    expect(bob.decrypt('alice', early)).toBe('early');

    const [aliceAgain, bobAgain] = [restarted(alice), restarted(bob)];
    expect(aliceAgain.decrypt('bob', bobAgain.encrypt('alice', 'answer'))).toBe('answer');
    expect(bobAgain.decrypt('alice', aliceAgain.encrypt('bob', 'next'))).toBe('next');
    expect(bobAgain.decrypt('alice', late)).toBe('late');
  });

  it('recover with the next turn when thousands of messages were lost', () => {
    const { alice, bob } = startedPair();
    bob.decrypt('alice', alice.encrypt('bob', 'first'));
    for (let count = 0; count < 2100; count++) alice.encrypt('bob', 'lost');
    alice.decrypt('bob', bob.encrypt('alice', 'still there?'));
    expect(bob.decrypt('alice', alice.encrypt('bob', 'yes'))).toBe('yes');
  });

  it('skip 2,000 messages at once and no more, and keep the keys of the last 2,000 skipped', () => {
    const { alice, bob } = startedPair();
    const messages = Array.from({ length: 2003 }, (_, index) => alice.encrypt('bob', String(index)));
    const read = (index: number) => bob.decrypt('alice', messages[index]);
    expect(() => read(2001)).toThrow('too-far');
    expect([2000, 2002, 1].map(read)).toEqual(['2000', '2002', '1']);
    expect(() => read(0)).toThrow('repeated');
  });

  it('are not piled up by a peer who keeps starting new ones', () => {
    const { alice, bob } = startedPair({ withPreKey: false });
    for (let count = 0; count < 8; count++) {
      alice.startSession('bob', readBundle(bob.bundleUpload())!);
      bob.decrypt('alice', alice.encrypt('bob', 'anew'));
    }
    expect(bob.toJSON().peers['alice'].sessions).toHaveLength(6);
  });

  it.each<[string, (opening: Uint8Array) => Uint8Array]>([
    ['another version', (opening) => opening.with(0, 0x23)],
    ['a field longer than the rest', (opening) => Uint8Array.of(...opening, 0x3a, 2, 0)],
    ['an integer beyond 32 bits', (opening) => Uint8Array.of(...opening, 0x28, 0xff, 0xff, 0xff, 0xff, 0x10)],
    ['a base key of another type', (opening) => Uint8Array.of(...opening, 0x12, 33, 6, ...new Uint8Array(32).fill(9))],
    ['a base key of low order', (opening) => Uint8Array.of(...opening, 0x12, 33, 5, ...new Uint8Array(32))],
  ])('refuse an opening with %s, which no MAC covers', (_, change) => {
    const { alice, bob } = startedPair();
    const { type, body } = alice.encrypt('bob', 'true');
    expect(() => bob.decrypt('alice', { type, body: toBase64(change(fromBase64(body))) })).toThrow('malformed');
    expect(bob.decrypt('alice', { type, body })).toBe('true');
  });

  it.each([
    [0, 'repeated'],
    [8, 'bad-mac'],
  ])('do not read an opening message again under a rewritten base key, %i turns later', (turns, refusal) => {
    const { alice, bob } = startedPair({ withPreKey: false });
    const original = alice.encrypt('bob', 'once');
    bob.decrypt('alice', original);
    for (let turn = 0; turn < turns; turn++) {
      alice.decrypt('bob', bob.encrypt('alice', 'there'));
      bob.decrypt('alice', alice.encrypt('bob', 'back'));
    }

    const { authenticated, mac } = readMessage(original).message;
    const opening = openingOf(original)!;
    const equivalentKey = fromBase64(opening.baseKey);
    equivalentKey[32] ^= 0x80;
    for (const baseKey of [toBase64(equivalentKey), generateKeyPair().pubKey]) {
      const replayed = writeMessage(Uint8Array.of(...authenticated, ...mac), { ...opening, baseKey });
      expect(() => bob.decrypt('alice', replayed)).toThrow(refusal);
    }
    expect(alice.decrypt('bob', bob.encrypt('alice', 'undisturbed'))).toBe('undisturbed');
  });

  it('refuse a message cut at any length or changed in any byte, and stay as they were', () => {
    const { alice, bob } = startedPair();
    bob.decrypt('alice', alice.encrypt('bob', 'first'));
    alice.decrypt('bob', bob.encrypt('alice', 'answer'));
    const { type, body } = alice.encrypt('bob', 'true');
    const bytes = fromBase64(body);
    const damaged = [...bytes.keys()].flatMap((index) => [bytes.subarray(0, index), bytes.with(index, bytes[index] ^ 0x81)]);
    const forgeries: CipherMessage[] = [...damaged.map(toBase64), 'no base64!'].map((forged) => ({ type, body: forged }));

    const before = JSON.stringify(bob);
    for (const forgery of forgeries) expect(() => bob.decrypt('alice', forgery)).toThrow(ProtocolError);
    expect(JSON.stringify(bob)).toBe(before);
    expect(bob.decrypt('alice', { type, body })).toBe('true');
  });
});
