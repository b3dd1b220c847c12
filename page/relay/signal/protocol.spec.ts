import {
  type CipherMessage,
  encodePreKey,
  fromBase64,
  generateKeyPair,
  ProtocolError,
  readBundle,
  toBase64,
  verifySignature,
} from '.';
import { sign } from './curve';
import { SignalDevice, type SignalDeviceState } from './testing/signal-device';
import { recordedConversations, recordedSignatures, replay } from './testing/vectors';
import { openingOf, readMessage, writeMessage } from './wire';

const newDevice = () => SignalDevice.register(2);
const restarted = (device: SignalDevice) => new SignalDevice(JSON.parse(JSON.stringify(device)) as SignalDeviceState);

/** Alice has started a session with Bob and written nothing yet. */
async function startedPair({ withPreKey = true } = {}) {
  const [alice, bob] = [await newDevice(), await newDevice()];
  const upload = bob.bundleUpload();
  await alice.startSession('bob', readBundle({ ...upload, pre_key: withPreKey ? upload.pre_keys[0] : null })!);
  return { alice, bob };
}

describe('recorded cases', () => {
  it.each(recordedSignatures)('signature: $name', async ({ identity, signed, signature, valid }) => {
    expect(await verifySignature(identity.public33, fromBase64(signed), fromBase64(signature))).toBe(valid);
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
  it('signs with keys of either sign', async () => {
    for (const keyPair of await Promise.all(Array.from({ length: 24 }, generateKeyPair))) {
      const message = fromBase64(keyPair.pubKey);
      expect(await verifySignature(keyPair.pubKey, message, sign(keyPair, message))).toBe(true);
    }
  });

  it('never signs twice with one nonce, which would give the private key away', async () => {
    const keyPair = await generateKeyPair();
    const commitments = [1, 1, 2].map((byte) => toBase64(sign(keyPair, Uint8Array.of(byte)).subarray(0, 32)));
    expect(new Set(commitments).size).toBe(3);
  });

  it('are refused with an identity of low order, for which anybody can make a signature', async () => {
    const [device, identityKey] = [await newDevice(), toBase64(new Uint8Array(33).fill(5, 0, 1))];
    const signature = toBase64(new Uint8Array(64).fill(1, 0, 1));
    for (let keyId = 1; keyId < 16; keyId++) {
      const { pubKey: publicKey } = await generateKeyPair();
      const started = device.startSession('bob', { identityKey, signedPreKey: { keyId, publicKey, signature } });
      await expect(started).rejects.toThrow(ProtocolError);
    }
  });

  it('publishes pre-keys 1 to 500, each behind its id, and the signed pre-key 501', async () => {
    const upload = (await SignalDevice.register()).bundleUpload();
    expect([upload.pre_keys.length, upload.signed_prekey_id]).toEqual([500, 501]);
    expect([...fromBase64(upload.pre_keys[9]).subarray(0, 5)]).toEqual([0, 0, 0, 10, 5]);
    expect(readBundle({ ...upload, pre_key: upload.pre_keys[499] })?.preKey?.keyId).toBe(500);
  });

  it('tells a missing bundle from one that cannot be used', async () => {
    const upload = (await newDevice()).bundleUpload();
    const lowOrderKey = encodePreKey({ keyId: 1, publicKey: toBase64(new Uint8Array(33).fill(5, 0, 1)) });
    expect(readBundle({ ...upload, signed_prekey: null })).toBeNull();
    expect(() => readBundle({ ...upload, identity_public_key: 'BQ==' })).toThrow('malformed');
    const started = (await newDevice()).startSession('bob', readBundle({ ...upload, pre_key: lowOrderKey })!);
    await expect(started).rejects.toThrow('malformed');
  });
});

describe('sessions', () => {
  it('go on from their saved state, skipped messages included', async () => {
    const { alice, bob } = await startedPair();
    const [late, early] = [alice.encrypt('bob', 'late'), alice.encrypt('bob', 'early')];
    expect(await bob.decrypt('alice', early)).toBe('early');

    const [aliceAgain, bobAgain] = [restarted(alice), restarted(bob)];
    expect(await aliceAgain.decrypt('bob', bobAgain.encrypt('alice', 'answer'))).toBe('answer');
    expect(await bobAgain.decrypt('alice', aliceAgain.encrypt('bob', 'next'))).toBe('next');
    expect(await bobAgain.decrypt('alice', late)).toBe('late');
  });

  it('recover with the next turn when thousands of messages were lost', async () => {
    const { alice, bob } = await startedPair();
    await bob.decrypt('alice', alice.encrypt('bob', 'first'));
    for (let count = 0; count < 2100; count++) alice.encrypt('bob', 'lost');
    await alice.decrypt('bob', bob.encrypt('alice', 'still there?'));
    expect(await bob.decrypt('alice', alice.encrypt('bob', 'yes'))).toBe('yes');
  });

  it('skip 2,000 messages at once and no more, and keep the keys of the last 2,000 skipped', async () => {
    const { alice, bob } = await startedPair();
    const messages = Array.from({ length: 2003 }, (_, index) => alice.encrypt('bob', String(index)));
    const read = (index: number) => bob.decrypt('alice', messages[index]);
    await expect(read(2001)).rejects.toThrow('too-far');
    for (const index of [2000, 2002, 1]) expect(await read(index)).toBe(String(index));
    await expect(read(0)).rejects.toThrow('repeated');
  });

  it('are not piled up by a peer who keeps starting new ones', async () => {
    const { alice, bob } = await startedPair({ withPreKey: false });
    for (let count = 0; count < 8; count++) {
      await alice.startSession('bob', readBundle(bob.bundleUpload())!);
      await bob.decrypt('alice', alice.encrypt('bob', 'anew'));
    }
    expect(bob.toJSON().peers['alice'].sessions).toHaveLength(6);
  });

  it.each<[string, (opening: Uint8Array) => Uint8Array]>([
    ['another version', (opening) => opening.with(0, 0x23)],
    ['a field longer than the rest', (opening) => Uint8Array.of(...opening, 0x3a, 2, 0)],
    ['an integer beyond 32 bits', (opening) => Uint8Array.of(...opening, 0x28, 0xff, 0xff, 0xff, 0xff, 0x10)],
    ['a base key of another type', (opening) => Uint8Array.of(...opening, 0x12, 33, 6, ...new Uint8Array(32).fill(9))],
    ['a base key of low order', (opening) => Uint8Array.of(...opening, 0x12, 33, 5, ...new Uint8Array(32))],
  ])('refuse an opening with %s, which no MAC covers', async (_, change) => {
    const { alice, bob } = await startedPair();
    const { type, body } = alice.encrypt('bob', 'true');
    await expect(bob.decrypt('alice', { type, body: toBase64(change(fromBase64(body))) })).rejects.toThrow('malformed');
    expect(await bob.decrypt('alice', { type, body })).toBe('true');
  });

  it.each([
    [0, 'repeated'],
    [8, 'bad-mac'],
  ])('do not read an opening message again under a rewritten base key, %i turns later', async (turns, refusal) => {
    const { alice, bob } = await startedPair({ withPreKey: false });
    const original = alice.encrypt('bob', 'once');
    await bob.decrypt('alice', original);
    for (let turn = 0; turn < turns; turn++) {
      await alice.decrypt('bob', bob.encrypt('alice', 'there'));
      await bob.decrypt('alice', alice.encrypt('bob', 'back'));
    }

    const { authenticated, mac } = readMessage(original).message;
    const opening = openingOf(original)!;
    const equivalentKey = fromBase64(opening.baseKey);
    equivalentKey[32] ^= 0x80;
    for (const baseKey of [toBase64(equivalentKey), (await generateKeyPair()).pubKey]) {
      const replayed = writeMessage(Uint8Array.of(...authenticated, ...mac), { ...opening, baseKey });
      await expect(bob.decrypt('alice', replayed)).rejects.toThrow(refusal);
    }
    expect(await alice.decrypt('bob', bob.encrypt('alice', 'undisturbed'))).toBe('undisturbed');
  });

  it('refuse a message cut at any length or changed in any byte, and stay as they were', async () => {
    const { alice, bob } = await startedPair();
    await bob.decrypt('alice', alice.encrypt('bob', 'first'));
    await alice.decrypt('bob', bob.encrypt('alice', 'answer'));
    const { type, body } = alice.encrypt('bob', 'true');
    const bytes = fromBase64(body);
    const damaged = [...bytes.keys()].flatMap((index) => [bytes.subarray(0, index), bytes.with(index, bytes[index] ^ 0x81)]);
    const forgeries: CipherMessage[] = [...damaged.map(toBase64), 'no base64!'].map((forged) => ({ type, body: forged }));

    const before = JSON.stringify(bob);
    for (const forgery of forgeries) await expect(bob.decrypt('alice', forgery)).rejects.toThrow(ProtocolError);
    expect(JSON.stringify(bob)).toBe(before);
    expect(await bob.decrypt('alice', { type, body })).toBe('true');
  });
});
