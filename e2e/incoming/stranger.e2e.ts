import { randomUUID } from 'node:crypto';
import type { RelayJson, RestUser } from '@core/records';
import { addressOf, readBundle } from '@relay/signal/index';
import { type Author, chatDeletion, completed, type Draft } from '../../backend/device/drafts';
import { MAIN_PEOPLE } from '../../backend/seed/ids';
import { TestDesktop } from '../../backend/testing/test-desktop';
import { storedRows } from '../relay/observations';
import { seeded, shareSignedIn } from '../support/signed-in';

const { ana, ben, cleo, dov, design, allHands } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });

/** Dov knows nothing but the id of Ana's desktop, which the back end gives to whoever looks her up. */
class Stranger {
  private constructor(
    private readonly device: TestDesktop,
    private readonly victimId: string,
  ) {}

  static async signIn(): Promise<Stranger> {
    const [{ userId }] = await shared.backend.control.desktops();
    return new Stranger(await TestDesktop.signIn(shared.backend, dov), userId);
  }

  async sendInClear(record: RelayJson): Promise<string> {
    await this.device.publish(`${this.victimId}/inbox`, record);
    return record.messageId;
  }

  /** Under any device id, each time in a new session. */
  async sendEnciphered(record: RelayJson, sessionId = this.device.deviceId): Promise<string> {
    const { signal } = this.device;
    const user = await this.device.get<RestUser>(`/v2/user/${this.victimId}?share-prekey=true`);
    const address = addressOf(this.victimId, user.device_id!);
    signal.startSession(address, readBundle(user)!);
    const { type, body } = signal.encrypt(address, JSON.stringify(record));
    const { from, fromLinkId, messageId, sequenceId, receivers } = record;
    const envelope = { cipherType: type, msg: body, sessionId, from, fromLinkId, messageId, sequenceId, receivers };
    await this.device.publish(`${this.victimId}/inbox`, envelope);
    return messageId;
  }

  get author(): Author {
    return { userId: this.device.userId, linkId: dov, fullName: 'Dov Lindqvist' };
  }
}

function authorOf(linkId: string, userId = linkId): Author {
  return { userId, linkId, fullName: MAIN_PEOPLE.find((person) => person.linkId === linkId)!.fullName };
}

function recordOf(author: Author, conversationId: string, draft: Draft): RelayJson {
  const placement = { conversationId, isGroup: conversationId === design, sequenceId: 1_000_000, time: Date.now() };
  return { ...completed(draft, author, placement), conversationRefId: '' };
}

afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

test('a stranger can speak for nobody else, while honest people are heard on every road', async () => {
  const { backend, desktop } = shared;
  const { control } = backend;
  const texts = async () => (await storedRows<RelayJson>(desktop.page, 'messages')).map(({ msg }) => msg);
  const stranger = await Stranger.signIn();
  const [last] = (await control.write({ from: cleo, to: ana, text: 'Not to be wiped' })).slice(-1);
  await expect.poll(texts).toContain('Not to be wiped');

  const forged = { msg: 'Forged' };
  const refused = [
    await stranger.sendInClear(recordOf(authorOf(ben), ana, forged)),
    await stranger.sendInClear(recordOf(authorOf(cleo), design, forged)),
    await stranger.sendInClear(recordOf(authorOf(ana), ben, forged)),
    await stranger.sendInClear(recordOf(authorOf(ana), cleo, chatDeletion(last))),
    await stranger.sendEnciphered(recordOf(authorOf(ben), ana, forged), 4711),
    await stranger.sendEnciphered(recordOf(authorOf(ben, randomUUID()), ana, forged)),
  ];

  await stranger.sendEnciphered(recordOf(stranger.author, ana, { msg: 'In my own name' }));
  await control.write({ from: ben, to: ana, text: 'From the phone' });
  await control.write({ from: ben, to: ana, on: 'desktop', text: 'From the desktop' });
  await control.write({ from: ana, to: ben, text: 'From the own phone' });
  await control.write({ from: cleo, to: design, text: 'In a small group' });
  await control.write({ from: cleo, to: allHands, text: 'In a large group' });

  const honest = ['In my own name', 'From the phone', 'From the desktop', 'From the own phone'];
  await expect
    .poll(texts)
    .toEqual(expect.arrayContaining([...honest, 'In a small group', 'In a large group', 'Not to be wiped']));
  expect(await texts()).not.toContain('Forged');
  for (const id of refused) expect(desktop.logs()).toMatch(new RegExp(`refused message "${id}"|${id} .* could not be taken in`));
});
