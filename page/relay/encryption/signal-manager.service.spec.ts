import { getUserInformationFromUserObject, SignalErrorStatus } from '@core/records';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { DbOperationService } from '@db/db-operation.service';
import { TestDatabase } from '@db/testing/test-database';
import { Directory } from '../directory';
import { type CipherMessage, openingOf, readBundle } from '../signal';
import { SignalDevice } from '../signal/testing/signal-device';
import { type PlayerFactory, recordedConversations, replay } from '../signal/testing/vectors';
import { TestDevice, TestPeer } from '../testing/test-device';
import { KEY_PAIR_SOURCE, SignalManagerService } from './signal-manager.service';
import { SignalProtocolStore } from './signal-protocol-store';

let device: TestDevice;
const manager = () => device.get(SignalManagerService);

async function receive({ id, deviceId }: Pick<TestPeer, 'id' | 'deviceId'>, message: CipherMessage): Promise<string> {
  const reading = await manager().read(id, deviceId, message);
  await reading.keep();
  await device.get(SignalProtocolStore).flush();
  return reading.plaintext;
}

/** Both directions work, over a restart. */
async function expectConversation(peer: TestPeer): Promise<void> {
  expect(await peer.decrypt(await manager().encryptMsg(peer.id, 'there'))).toBe('there');
  device.restart();
  expect(await receive(peer, await peer.encrypt(device, 'back'))).toBe('back');
  expect(await peer.decrypt(await manager().encryptMsg(peer.id, 'again'))).toBe('again');
}

afterEach(() => device.get(ProtectedStorage).clear());

describe('the recorded cases, through the manager and the stored table', () => {
  const createPlayer: PlayerFactory = async (registration, drawKeyPair) => {
    const own = (device = await TestDevice.registered([{ provide: KEY_PAIR_SOURCE, useValue: drawKeyPair }], registration));
    let steps = 0;
    /** What the directory names: the key of the first session with an address. */
    const identityKeys = new Map<string, string>();
    /** Starts the program anew whenever the other side has acted, and every few steps besides. */
    const turnTo = async (address: string, identityKey = identityKeys.get(address)) => {
      if (device !== own || ++steps % 4 === 0) (device = own).restart();
      await own.get(SignalProtocolStore).open();
      const [id, deviceId] = [address.split('.')[0], Number(address.split('.')[1])];
      own.learn(getUserInformationFromUserObject({ id, device_id: deviceId, identity_public_key: identityKey }));
      return { id, deviceId };
    };
    return {
      startSession: async (address, bundle) => {
        const { id, deviceId } = await turnTo(address);
        await manager().processBundle(id, deviceId, bundle);
        identityKeys.set(address, bundle.identityKey);
        await own.get(SignalProtocolStore).flush();
      },
      forget: async (address) => {
        const { id, deviceId } = await turnTo(address);
        identityKeys.delete(address);
        await manager().removeSessionFromUser(id, deviceId);
      },
      encrypt: async (address, text) => {
        const { id } = await turnTo(address);
        return manager().encryptMsg(id, text);
      },
      decrypt: async (address, message) => {
        const identityKey = identityKeys.get(address) ?? openingOf(message)?.identityKey;
        const text = await receive(await turnTo(address, identityKey), message);
        if (identityKey) identityKeys.set(address, identityKey);
        return text;
      },
    };
  };

  it.each(recordedConversations)('$name', async (conversation) => {
    const { outcomes, recorded } = await replay(conversation, createPlayer);
    expect(outcomes).toEqual(recorded);
  });
});

describe('SignalManagerService', () => {
  let ben: TestPeer;

  beforeEach(async () => {
    device = await TestDevice.registered();
    ben = await TestPeer.register('ben');
    device.learn(ben.user);
  });

  it(
    'registers with keys that outlive the run, lie sealed, and leave nothing of the former identity',
    { timeout: 300_000 },
    async () => {
      await manager().encryptMsg('ben', 'under the old identity');
      const upload = (await manager().initialize())!;
      device.restart();

      const cleo = await SignalDevice.register();
      device.learn(getUserInformationFromUserObject({ ...cleo.bundleUpload(), id: 'cleo', device_id: 1 }));
      await cleo.startSession('me', readBundle({ ...upload, pre_key: upload.pre_keys[499] })!);
      expect(await receive({ id: 'cleo', deviceId: 1 }, cleo.encrypt('me', 'hello'))).toBe('hello');

      const rows = await device.get(DbOperationService).signalTable.getAllSignalData();
      expect(rows.map(({ id }) => id).filter((id) => /ben|preKey500/.test(id))).toEqual([]);
      expect(JSON.stringify(rows)).not.toMatch(/privKey|rootKey/);
    },
  );

  it('reads rows that were stored in the clear', async () => {
    const { identityKeyPair } = device.get(SignalProtocolStore).loadOwnKeys();
    await device.get(DbOperationService).signalTable.commit([{ id: 'identityKey', value: identityKeyPair }]);
    device.restart();
    await expectConversation(ben);
  });

  it('survives both sides writing first at the same time', async () => {
    const theirs = await ben.encrypt(device, 'theirs');
    const [ours, received] = await Promise.all([manager().encryptMsg('ben', 'ours'), receive(ben, theirs)]);
    expect([received, await ben.decrypt(ours)]).toEqual(['theirs', 'ours']);
    await expectConversation(ben);
  });

  it('does not undo what was encrypted while a message was being taken in', async () => {
    await expectConversation(ben);
    const reading = await manager().read('ben', 1, await ben.encrypt(device, 'slow to store'));
    const meanwhile = await manager().encryptMsg('ben', 'meanwhile');
    await reading.keep();
    const afterwards = await manager().encryptMsg('ben', 'afterwards');
    expect([await ben.decrypt(meanwhile), await ben.decrypt(afterwards)]).toEqual(['meanwhile', 'afterwards']);

    const second = await manager().read('ben', 1, await ben.encrypt(device, 'first under a new ratchet key'));
    await second.keep();
    const third = await manager().read('ben', 1, await ben.encrypt(device, 'second under it'));
    const inSameChain = await manager().encryptMsg('ben', 'one');
    await third.keep();
    expect(await ben.decrypt(inSameChain)).toBe('one');
    expect(await ben.decrypt(await manager().encryptMsg('ben', 'two'))).toBe('two');
  });

  it('gives out no message whose session could not be written, and goes on afterwards', async () => {
    await expectConversation(ben);
    device.get(TestDatabase).failsWhen = () => true;
    await expect(manager().encryptMsg('ben', 'never')).rejects.toMatchObject({ status: SignalErrorStatus.encryptionFailed });
    device.restart();
    await expectConversation(ben);
  });

  it.each([
    ['a new device id', 2],
    ['the same device id', 1],
  ])('follows a peer who registered anew with %s, and still reads what the old one wrote', async (_, deviceId) => {
    await expectConversation(ben);
    const [stillWaiting, evenLater] = [await ben.encrypt(device, 'from before'), await ben.encrypt(device, 'also from before')];
    const benAnew = await TestPeer.register('ben', deviceId);
    await manager().removeSessionFromUser('ben', 1);
    device.learn(benAnew.user);

    expect(await receive(ben, stillWaiting)).toBe('from before');
    await expectConversation(benAnew);
    expect(await receive(ben, evenLater)).toBe('also from before');
    await expect(receive(ben, evenLater)).rejects.toThrow('repeated');
    await expectConversation(benAnew);
  });

  it('reads the first words of a registration that has ended since, and knows whose it was', async () => {
    const lastWords = await ben.encrypt(device, 'last words');
    const forgery = await (await TestPeer.register('ben', 99)).encrypt(device, 'forged');
    device.forget(ben.user);
    await manager().removeSessionFromUser('ben', ben.deviceId, ben.user);
    device.restart();

    await expect(receive({ id: 'ben', deviceId: 99 }, forgery)).rejects.toThrow('identity-changed');
    expect(await receive(ben, lastWords)).toBe('last words');
    expect(manager().formerLinkIdOf('ben')).toBe(ben.user.linkId);
  });

  it('believes the former keys of a device until the event that tells of their end, and nobody reads past that', async () => {
    await expectConversation(ben);
    const [before, beside, behind] = [
      await ben.encrypt(device, '1'),
      await ben.encrypt(device, '2'),
      await ben.encrypt(device, '3'),
    ];
    const end = async () => {
      device.forget(ben.user);
      await manager().removeSessionFromUser('ben', ben.deviceId, ben.user);
    };
    await end();
    expect(await receive(ben, before)).toBe('1');
    await manager().markOutdated('ben');
    const lookUp = manager().renewKeys('ben', end);
    await expect(receive(ben, beside)).rejects.toThrow('no-session');
    await lookUp;
    device.restart();
    await expect(receive(ben, behind)).rejects.toThrow('no-session');
  });

  it('believes no key of a device that there is news of, in this run or the next, until the directory has answered', async () => {
    await expectConversation(ben);
    const message = await ben.encrypt(device, 'perhaps from a thief');
    device.isDirectoryDown = true;
    await manager().markOutdated('ben');
    void manager().renewKeys('ben', () => device.get(Directory).fetchUser('ben'));
    await device.failed();
    await device.get(SignalProtocolStore).flush();
    device.restart();
    const reading = receive(ben, message);
    await device.failed();
    device.isDirectoryDown = false;
    expect(await reading).toBe('perhaps from a thief');
  });

  it('takes a changed key only when the fresh record holds it too', async () => {
    await expectConversation(ben);
    const benAnew = await TestPeer.register('ben');
    const opening = await benAnew.encrypt(device, 'it is me');
    await expect(receive(benAnew, opening)).rejects.toThrow('identity-changed');
    await expectConversation(ben);

    device.directory.set('ben', benAnew.user);
    device.isDirectoryDown = true;
    const reading = receive(benAnew, opening);
    await device.failed();
    device.isDirectoryDown = false;
    expect(await reading).toBe('it is me');
    await expectConversation(benAnew);
  });

  it('takes the first message under a person’s address only with the key that the directory names', async () => {
    const cleo = await TestPeer.register('cleo');
    device.directory.set('cleo', cleo.user);
    const forgers = [TestPeer.register('ben'), TestPeer.register('cleo'), TestPeer.register('cleo', 99)];
    for (const forger of await Promise.all(forgers))
      await expect(receive(forger, await forger.encrypt(device, 'forged'))).rejects.toThrow('identity-changed');
    expect(await receive(cleo, await cleo.encrypt(device, 'genuine'))).toBe('genuine');
    await expectConversation(cleo);
  });

  it('lets nobody open a session under an address that nobody has', async () => {
    const cleo = await TestPeer.register('cleo');
    const opening = await (await TestPeer.register('cleo')).encrypt(device, 'from nobody');
    await expect(receive(cleo, opening)).rejects.toThrow('identity-changed');
    device.directory.set('cleo', cleo.user);
    await expectConversation(cleo);
  });

  it('looks for missing keys before it gives a device up', async () => {
    const statusFor = (id: string) =>
      manager()
        .encryptMsg(id, 'text')
        .then(
          () => 'encrypted',
          ({ status }: { status: string }) => status,
        );
    const [cleo, dan, eve] = await Promise.all(['cleo', 'dan', 'eve'].map((id) => TestPeer.register(id)));
    device.learn(cleo.userWithoutKeys);
    device.directory.set('cleo', cleo.user);
    device.learn(dan.userWithoutKeys);
    device.learn({ ...eve.user, signed_prekey_signature: dan.user.signed_prekey_signature });

    device.isDirectoryDown = true;
    expect(await statusFor('cleo')).toBe('encryptionFailed');
    device.isDirectoryDown = false;
    expect(await Promise.all(['cleo', 'dan', 'eve', 'nobody'].map(statusFor))).toEqual([
      'encrypted',
      'preKeyNotFound',
      'encryptionFailed',
      'userNotFound',
    ]);
  });
});
