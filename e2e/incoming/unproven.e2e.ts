/*
 * Checks which messages a desktop takes in when their sender has changed, signed out or left
 * since, and that forged ones stay out. Two tables, `honest` and `forged`, pair a text with a way
 * to send it. The forged ones go out once while the desktop is on and again while it is off, the
 * honest ones while it is off. The desktop then starts with a silent phone, where the `PROVEN`
 * texts must do without it; once the phone answers, every honest text must be stored and no forged
 * one.
 */
import { randomUUID } from 'node:crypto';
import { TestDesktop } from '../../backend/testing/test-desktop';
import { chatPageOpen, seeded, shareSignedIn } from '../support/signed-in';
import { authorOf, recordOf, Stranger, textsAt, waitingRows } from './stranger';

const { ana, ben, cleo, dov, weekend } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives', eventDelay: 0 } });

/** These need no phone. */
const PROVEN = ['a desktop that has signed out since', 'a desktop never seen before', 'a member who has left since'];

/**
 * The first entry serves as label and as message: the test calls `write(text)` with it and later
 * looks for the same words among the stored texts.
 */
type Writing = [sender: string, write: (text: string) => Promise<unknown>];
const texts = () => textsAt(shared.desktop.page);
const waiting = (prefix: 'inbox_' | 'missed_') => waitingRows(shared.desktop.page, prefix);
const control = () => shared.backend.control;
const logOut = (person: string) => control().request({ person, on: 'desktop', method: 'POST', path: '/auth/logout', body: {} });

/** Each writes who it is, while Ana's desktop is off. */
const honest: Writing[] = [
  [
    'a desktop that has signed out since',
    async (text) => {
      await control().write({ from: ben, on: 'desktop', to: ana, text });
      // Signing out comes after writing, so the sender is already gone when Ana's desktop starts
      // and finds the message.
      await logOut(ben);
    },
  ],
  [
    'a desktop never seen before',
    async (text) => {
      await control().switch('peer-device', 'second', { match: ben });
      await control().write({ from: ben, on: 'desktop', to: ana, text });
    },
  ],
  [
    'a desktop never seen before that has signed out since',
    async (text) => {
      await control().switch('peer-device', 'second', { match: cleo });
      await control().write({ from: cleo, on: 'desktop', to: ana, text });
      await logOut(cleo);
    },
  ],
  ...[1, 2, 3].map((time): Writing => [
    `a phone before it registered anew for the ${time}. time`,
    async (text) => {
      // The three rounds run one after another, each writing before it registers anew. In the end
      // the first text is three registrations old, the second two and the third one.
      await control().write({ from: cleo, to: ana, text });
      await control().switch('peer-device', 'anew', { match: cleo });
    },
  ]),
  [
    'a new desktop of a member who has left since',
    async (text) => {
      await control().switch('peer-device', 'second', { match: dov });
      await control().write({ from: dov, on: 'desktop', to: weekend, text });
      await logOut(dov);
    },
  ],
  [
    'a member who has left since',
    async (text) => {
      // He has to write before he leaves. This entry stands last because the one above still
      // writes to the group as him.
      await control().write({ from: dov, to: weekend, text });
      const path = `/v2/group/remove-group-member/${weekend}`;
      await control().request({ person: dov, method: 'POST', path, body: { members: [dov] } });
    },
  ],
];

/**
 * Both are set at the start of the test; the functions in `forged` read them when they are called,
 * not when the table is built.
 */
let stranger: Stranger;
let laptop: TestDesktop;
/** Each is sent to Ana's phone and to her desktop, which is on, and once more while it is off. */
const forged: Writing[] = [
  [
    'a stolen laptop that its owner has signed out',
    async (text) => {
      const record = recordOf(authorOf(ben, laptop.userId), ana, { msg: text });
      // The laptop seals the record for each device, but the stranger's device publishes it, as
      // the laptop itself has been signed out by then.
      for (const to of await anasDevices())
        await stranger.device.publish(`${to}/inbox`, await laptop.seal(to, record, stranger.device));
    },
  ],
  ['nobody under a known name', (text) => sendAs({ ...authorOf(ben), userId: 'nobody', linkId: 'nobody' }, text)],
  ['nobody under a known id', (text) => sendAs(authorOf(ben, randomUUID()), text)],
];

async function sendAs(author: ReturnType<typeof authorOf>, msg: string): Promise<void> {
  for (const to of await anasDevices()) await stranger.sendEnciphered(recordOf(author, ana, { msg }), {}, to);
}

async function anasDevices(): Promise<string[]> {
  const desktops = await control().desktops();
  // The phone is reached by Ana's own id, each desktop by a user id of its own.
  return [ana, ...desktops.filter(({ linkId }) => linkId === ana).map(({ userId }) => userId)];
}

test('what no key in use proves is heard once the phone says so, and nothing else', async () => {
  const { backend, desktop } = shared;
  stranger = await Stranger.signIn(backend);
  laptop = await TestDesktop.signIn(backend, ben);
  await laptop.write(ana, 'From the laptop, before it was stolen');
  // Awaited before the laptop signs out, so that the desktop has already accepted this very device
  // once.
  await expect.poll(texts).toContain('From the laptop, before it was stolen');
  // Nobody can tell at once what has become of it.
  await control().switch('status', 500, { match: `/v2/user/${laptop.userId}`, times: 2 });
  await laptop.call('POST', '/auth/logout', {});
  await control().write({ from: ben, to: ana, text: 'Signed out' });
  await expect.poll(texts).toContain('Signed out');
  for (const [text, write] of forged) await write(text);

  await desktop.stop();
  for (const [text, write] of [...forged, ...honest]) await write(text);
  await control().switch('phone', 'silent');
  await chatPageOpen(await desktop.start());
  await expect.poll(texts).toEqual(expect.arrayContaining(PROVEN));
  await expect.poll(() => waiting('inbox_')).toEqual([]);
  // The phone is still silent here, so what waits for its word has to outlast a restart.
  await chatPageOpen(await desktop.restart());
  await control().reset('phone');

  await expect.poll(texts).toEqual(expect.arrayContaining(honest.map(([text]) => text)));
  await expect.poll(() => waiting('missed_')).toEqual([]);
  // Looked at once nothing waits for the phone any more; earlier, a forged text could be absent
  // merely because it was still undecided.
  for (const [text] of forged) expect(await texts()).not.toContain(text);
});
