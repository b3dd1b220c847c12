import { randomUUID } from 'node:crypto';
import { crc32, deflateSync } from 'node:zlib';
import { type ConversationRow, MessageContentType, type RelayJson } from '@core/records';
import { type Attachment, attachment, upload } from '../../backend/device/attachments';
import {
  callLine,
  chatDeletion,
  deletionOf,
  type Draft,
  editOf,
  inThreadOf,
  note,
  reactionTo,
} from '../../backend/device/drafts';
import { storedRows } from '../relay/observations';
import { Dice } from '../relay/soak/dice';
import { holdings } from '../support/database';
import { seeded, shareSignedIn, startSignedIn } from '../support/signed-in';
import { bubble, column, open } from './screen';
import { authorOf, recordOf, Stranger, textsAt, waitingRows } from './stranger';

const { ana, ben, cleo, dov, design, weekend, allHands } = seeded;
const shared = shareSignedIn({ backend: { manner: 'receives' } });

afterEach(async () => expect(await shared.desktop.pageErrors()).toEqual([]));

test('a stranger can speak for nobody else, while honest people are heard on every road', async () => {
  const { backend, desktop } = shared;
  const { control } = backend;
  const texts = () => textsAt(desktop.page);
  const stranger = await Stranger.signIn(shared.backend);
  const [last] = (await control.write({ from: cleo, to: ana, text: 'Not to be wiped' })).slice(-1);
  await expect.poll(texts).toContain('Not to be wiped');

  const forged = { msg: 'Forged' };
  const inClear = [
    recordOf(authorOf(ben), ana, forged),
    recordOf(authorOf(cleo), design, forged),
    recordOf(authorOf(ana), ben, forged),
    recordOf(authorOf(ana), cleo, chatDeletion(last)),
  ];
  const unknownDevice = recordOf(authorOf(ben, randomUUID()), ana, forged);
  // First to the phone, which the desktop asks about what it can't prove.
  for (const to of [ana, undefined]) {
    for (const record of inClear) await stranger.sendInClear(record, to);
    await stranger.sendEnciphered(unknownDevice, {}, to);
  }
  const refused = [
    ...[...inClear, unknownDevice].map(({ messageId }) => messageId),
    await stranger.sendEnciphered(recordOf(authorOf(ben), ana, forged), { sessionId: 4711 }),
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
  for (const id of refused)
    await expect.poll(() => desktop.logs()).toMatch(new RegExp(`refused message "${id}"|${id} .* could not be taken in`));
  // Nor does the program ask at its next start whether to fetch everything anew.
  await expect.poll(() => waitingRows(desktop.page, 'missed_')).toEqual([]);
  expect((await holdings(desktop.page)).hasMissedMessages).toBeFalsy();
  expect(await texts()).not.toContain('Forged');
});

test('a picture of 50 kB that would take 400 MB, and a sound without end, cost nothing but their mark', async () => {
  const { backend, desktop } = shared;
  const stranger = await Stranger.signIn(shared.backend);
  const row = async (id: string) =>
    (await storedRows<RelayJson>(desktop.page, 'messages')).find(({ messageId }) => messageId === id);
  const send = async (given: Attachment) =>
    stranger.sendEnciphered(recordOf(stranger.author, ana, await upload(stranger.rest, ana, given)));

  const huge = () => blankPng(20_000);
  const size = { width: 20_000, height: 20_000, aspectRatio: 1 };
  const picture = await send({
    contentType: MessageContentType.image,
    details: { name: 'sky.png', type: 'image/png', ...size },
    content: huge,
    thumbnail: huge,
  });
  const sound = await send({
    contentType: MessageContentType.voice,
    details: { name: 'hello.m4a', type: 'audio/mp4', duration: 4, size: 1000 },
    content: () => Buffer.alloc(65 * 1024 * 1024),
  });
  await backend.control.write({ from: ben, to: ana, text: 'Meanwhile' });

  await open(desktop, dov);
  for (const id of [picture, sound]) await expect.poll(() => row(id)).toMatchObject({ errorOccured: true });
  expect(await bubble(desktop, picture).locator('app-media-box img').count()).toBe(0);
  // What is too large to be drawn can still be saved.
  const storedIds = async () => (await storedRows<{ id: string }>(desktop.page, 'medias')).map(({ id }) => id);
  const isTheirs = (id: string) => [picture, sound].some((messageId) => id.endsWith(messageId));
  await expect.poll(async () => (await storedIds()).filter(isTheirs)).toEqual([`C_${picture}`]);
});

test('two hundred broken records of a stranger reach no other conversation, stop nothing and fetch nothing foreign', async () => {
  const { backend, desktop } = shared;
  const { page } = desktop;
  const stranger = await Stranger.signIn(shared.backend);
  const [victim] = await backend.control.write({ from: ben, to: ana, text: 'Not to be touched' });
  // The conversation is written after its message.
  await expect.poll(async () => JSON.stringify((await elsewhere())[1])).toContain(victim.messageId);
  const before = await elsewhere();
  const asked = new Set<string>();
  page.on('request', (request) => asked.add(new URL(request.url()).hostname));

  const dice = new Dice(20_261_226);
  const first = recordOf(stranger.author, ana, { msg: 'Hello' });
  const drafts: Draft[] = [
    { msg: '**Hello** https://foreign.test/a' },
    inThreadOf(first),
    reactionTo(first, '👍'),
    editOf(first, { msg: 'Bye' }),
    deletionOf(first),
    chatDeletion(first),
    callLine(true),
    note({ title: 'Plan', details: '' }, stranger.author),
    ...(await Promise.all((['picture', 'voice', 'contact'] as const).map((kind) => attachment(stranger.rest, ana, kind)))),
  ];
  // prettier-ignore
  const nasty: unknown[] = [
    null, '', -1, 1e308, true, [], {}, [null], { toString: 1 }, '\u202e\ud800', '../..', 'x'.repeat(5000), '__proto__',
    '<img src=https://foreign.test/b>', 'https://foreign.test/c.png', ['https://foreign.test/d'],
    nested(2400), { x: nested(2400) }, [nested(4000)],
    ben, design, victim.messageId, 253_370_764_800_000, '{"deleteChat":true}', { quoteType: 'Deleted', deleteChat: true },
  ];
  for (let count = 0; count < 200; count++) {
    const record = structuredClone(recordOf(stranger.author, ana, dice.pick(drafts))) as unknown as Record<string, unknown>;
    for (let changes = dice.pick([1, 2, 3]); changes > 0; changes--) {
      const inner = [record, record['contentJson'], record['quoteJson']].filter((part) => !!part && typeof part === 'object');
      const part = dice.pick(inner) as Record<string, unknown>;
      part[dice.pick(Object.keys(part))] = dice.pick(nasty);
    }
    const suffix = dice.pick(['inbox', 'inbox', 'inbox', 'inbox', 'read', 'delivered', 'typing']);
    if (suffix !== 'inbox' || dice.pick([true, false])) await stranger.publish(suffix, record);
    else await stranger.sendEnciphered(record as unknown as RelayJson);
  }
  const spying = {
    ...inThreadOf(recordOf(stranger.author, ana, { msg: 'Unknown here' })),
    threadAvatar: 'https://foreign.test/e.png',
  };
  await stranger.sendEnciphered(recordOf(stranger.author, ana, { msg: 'In a thread', ...spying }));
  await backend.control.write({ from: cleo, to: ana, text: 'Still heard' });

  await expect.poll(() => waitingRows(page, 'inbox_')).toEqual([]);
  await page.locator('#all_threads_entry').click();
  await page.locator('app-thread-card').filter({ hasText: 'In a thread' }).waitFor();
  await open(desktop, dov);
  expect(await page.locator('app-velmora').innerText()).not.toMatch(/NaN|undefined|\[object|Invalid/);
  await open(desktop, cleo);
  await column(desktop, cleo).getByText('Still heard').waitFor();
  expect(await elsewhere()).toEqual(before);
  expect([...asked].filter((host) => host.endsWith('foreign.test'))).toEqual([]);

  /** What stands in all conversations but those of Dov and Cleo. */
  async function elsewhere() {
    const messages = await storedRows<RelayJson>(page, 'messages');
    const conversations = await storedRows<ConversationRow>(page, 'conversations');
    return [
      messages.filter(({ conversationRefId }) => ![dov, cleo].includes(conversationRefId as typeof dov)),
      conversations.filter(({ id }) => ![dov, cleo].includes(id as typeof dov)),
    ];
  }
});

test('thirty messages of a stranger that name Ben and can never be read hold up none of his', async () => {
  const { backend, desktop } = shared;
  const stranger = await Stranger.signIn(backend);
  for (let count = 0; count < 30; count++) {
    const record = recordOf(stranger.author, ana, { msg: 'Forged' });
    await stranger.sendEnciphered(record, { from: `x\ud800${count}`, fromLinkId: ben });
  }
  const strange = { toString: 1 } as never;
  for (const field of ['groupId', 'receivers', 'fromLinkId', 'messageId', 'sequenceId', 'sessionId'])
    for (const value of [strange, [strange], 5 as never])
      await stranger.sendEnciphered(recordOf(stranger.author, ana, {}), { from: randomUUID(), [field]: value });
  await backend.control.write({ from: ben, to: ana, text: 'Heard all the same' });
  await expect.poll(() => textsAt(desktop.page)).toContain('Heard all the same');
  await expect.poll(() => waitingRows(desktop.page, 'inbox_')).toEqual([]);
});

test(
  'a member hides nothing of a group by records nested, long or odd, here or on a new desktop',
  { timeout: 300_000 },
  async () => {
    const { backend, desktop } = shared;
    const stranger = await Stranger.signIn(backend);
    const [{ userId }] = await backend.control.desktops();
    const dice = new Dice(20_261_227);
    const honest: string[] = [];
    const writeOdd = async (field: string, value: unknown) => {
      const record = { ...recordOf(stranger.author, weekend, { msg: 'Odd' }), [field]: value };
      for (const to of [ana, userId]) await stranger.sendEnciphered(record, {}, to);
    };
    const fields = Object.keys(recordOf(stranger.author, weekend, {})).filter((key) => !/^from|^groupId/.test(key));
    for (const text of ['Honest 1', 'Honest 2', 'Honest 3', 'Honest 4', 'Honest at last']) {
      // More than a page that can't be read at all.
      if (text === 'Honest 2') for (let count = 0; count < 30; count++) await writeOdd('contentJson', { x: nested(2400) });
      else for (let count = 0; count < 10; count++) await writeOdd(dice.pick(fields), dice.pick(ODD));
      await backend.control.write({ from: ben, to: weekend, text });
      honest.push(text);
    }
    await expect.poll(() => textsAt(desktop.page)).toEqual(expect.arrayContaining(honest));

    const { desktop: another } = await startSignedIn({ backend });
    const { phoneButton } = await open(another, weekend);
    await expect
      .poll(async () => {
        // In one step: the button goes when more has come than the column shows.
        await phoneButton.evaluateAll(([button]: HTMLElement[]) => button?.click());
        return textsAt(another.page);
      })
      .toEqual(expect.arrayContaining(honest));
    expect(await another.pageErrors()).toEqual([]);
  },
);

test('a member who was removed is heard no more, neither here nor on a desktop that fetches the history later', async () => {
  const { backend, desktop } = shared;
  const { control } = backend;
  const stranger = await Stranger.signIn(backend);
  const [{ userId }] = await control.desktops();
  const write = async (msg: string) => {
    for (const to of [ana, userId]) await stranger.sendEnciphered(recordOf(stranger.author, weekend, { msg }), {}, to);
  };
  await write('As a member');
  const path = `/v2/group/remove-group-member/${weekend}`;
  await control.request({ person: dov, method: 'POST', path, body: { members: [dov] } });
  await expect
    .poll(() => textsAt(desktop.page))
    .toEqual(expect.arrayContaining(['As a member', expect.stringMatching(/Dov.* left/)]));
  await write('Too late');
  await control.write({ from: ben, to: weekend, text: 'Since then' });
  await expect.poll(() => textsAt(desktop.page)).toContain('Since then');

  const { desktop: another } = await startSignedIn({ backend });
  const { phoneButton } = await open(another, weekend);
  await phoneButton.click();
  await expect.poll(() => textsAt(another.page)).toEqual(expect.arrayContaining(['As a member', 'Since then']));
  for (const { page } of [desktop, another]) expect(await textsAt(page)).not.toContain('Too late');
});

test('hundreds of forged messages on a slow server hold up nobody, whoever they name', async () => {
  const { backend, desktop } = shared;
  const { control } = backend;
  const stranger = await Stranger.signIn(backend);
  const texts = () => textsAt(desktop.page);
  const inNobodysName = () => recordOf(authorOf(ben, randomUUID()), design, { msg: 'Forged' });
  const unreadable = () => ({ ...recordOf(authorOf(ben), ana, { msg: 'MwoA' }), cipherType: 1, sessionId: 1 });
  const fromMadeUpPeople = () => recordOf(authorOf(dov, randomUUID()), ana, { msg: 'Forged' });
  const cases: [string, () => object, (text: string) => Promise<unknown>][] = [
    [
      'Ben writes into the group that they name, which has just been renamed',
      inNobodysName,
      async (text) => {
        const group = { method: 'PUT', path: `/v2/group/${design}`, body: { group_name: 'Drawings' } };
        await control.request({ person: ana, ...group });
        return control.write({ from: ben, to: design, text });
      },
    ],
    ['Ben writes, in whose name none can be read', unreadable, (text) => control.write({ from: ben, to: ana, text })],
    [
      'Ben writes on a desktop that nobody here has heard of',
      fromMadeUpPeople,
      async (text) => {
        await control.switch('peer-device', 'second', { match: ben });
        return control.write({ from: ben, to: ana, on: 'desktop', text });
      },
    ],
  ];
  let lookUps = 0;
  desktop.page.on('request', (request) => (lookUps += Number(request.url().includes('/v2/user/'))));
  await control.switch('delay', 1000, { match: '/v2/user/' });
  for (const [text, forge, write] of cases) {
    await Promise.all(Array.from({ length: 200 }, () => stranger.publish('inbox', forge())));
    const before = lookUps;
    await write(text);
    await expect.poll(texts).toContain(text);
    expect(lookUps - before, text).toBeLessThan(50);
  }
  await control.reset('delay');
  expect(await texts()).not.toContain('Forged');
});

/** For any field of a record. */
// prettier-ignore
const ODD: unknown[] = [
  nested(2400), { x: nested(2400) }, JSON.stringify({ x: nested(2400) }), nested(30),
  'x'.repeat(50_000), Array(5000).fill('x'), { ...Array(5000).fill('x') },
  null, '', 0, -1, 1e308, true, [], {}, [null], { toString: 1 }, '\u202e\ud800', '../..', '__proto__', '{"x":1}',
];

function nested(levels: number): unknown {
  let value: unknown = 'x';
  while (levels-- > 0) value = [value];
  return value;
}

/** One bit for each pixel, all alike. */
function blankPng(side: number): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    check.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, check]);
  };
  const header = Buffer.alloc(13);
  header.writeUInt32BE(side, 0);
  header.writeUInt32BE(side, 4);
  header[8] = 1;
  const pixels = deflateSync(Buffer.alloc(side * (1 + Math.ceil(side / 8))));
  const signature = Buffer.from('89504e470d0a1a0a', 'hex');
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))]);
}
