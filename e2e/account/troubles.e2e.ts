/** One session with every kind of message and many failures. The last test reads what all of it left in the logs. */
import { MessageContentType, type RelayJson } from '@core/records';
import { Column } from '../support/column';
import { editorOf, send, write } from '../support/composer';
import { fillDisk } from '../support/database';
import { seeded, shareSignedIn } from '../support/signed-in';
import { logOut, row, secretsOf, welcomeShown } from './screens';

const { ana, ben, cleo, weekend, allHands } = seeded;
/** Stands in every text and title of this session. */
const MARK = 'Quillwort';
/**
 * The tests build on each other: they add to one session and one log, and the last one logs out.
 */
const shared = shareSignedIn({ backend: { manner: 'receives' } });
/**
 * A set that grows from test to test, because tokens may be replaced on the way and an old one
 * must not be in the logs either.
 */
const secrets = new Set<string>();

afterEach(async () => {
  for (const secret of await secretsOf(shared.desktop)) secrets.add(secret);
});

test('a full disk is told of, nothing shows as stored that is not, and nothing is lost once there is room', async () => {
  const { page, backend } = shared;
  const column = await Column.open(page, ben);
  await send(column.root, `${MARK} before`);
  // Ensures that this message has been dealt with before the disk fills up, so that it can serve
  // below as the last one stored.
  await expect.poll(() => column.statusOf(`${MARK} before`)).not.toBe('pending');

  const freeSpace = await fillDisk(page, 'messages');
  await backend.control.write({ from: ben, to: ana, text: `${MARK} coming` });
  await page.getByText('Your disk is full.').waitFor();
  // The wait begins along with the sending, as the message might otherwise have come and gone.
  await Promise.all([page.getByText('Could not send the message').waitFor(), send(column.root, `${MARK} going`)]);
  await expect.poll(() => editorOf(column.root).innerText()).toBe(`${MARK} going`);
  // Neither the incoming text nor the one that failed may show, in the column or in the list, as
  // neither could be stored.
  expect((await column.texts()).at(-1)).toBe(`${MARK} before`);
  expect(await row(page, 'Ben Ode').innerText()).toContain(`${MARK} before`);

  await freeSpace();
  await column.row(`${MARK} coming`).waitFor();
  // Added to the text that was put back into the editor, so "going" is sent as "going now".
  await send(column.root, ' now');
  const textsAtBen = async () => (await backend.control.received({ person: ben })).map(({ msg }) => msg);
  // The exact list shows that the failed attempt did not reach Ben and that nothing was sent
  // twice.
  await expect.poll(textsAtBen).toEqual([`${MARK} before`, `${MARK} going now`]);
});

test('records that are malformed or made to blow up leave list and column working', async () => {
  const { page, backend, desktop } = shared;
  const column = await Column.open(page, cleo);
  // Each breaks another step. A toString that is no function throws when the duration is turned
  // into text, and the note's JSON has no closing brace. The thousand mentions, filled in with a
  // name of 600,000 characters, would make 600 million, more than the about 537 million V8 allows
  // in a string. The long text has 80,000 lines, and the picture's address carries the mark.
  const hostile: Partial<RelayJson>[] = [
    { contentType: MessageContentType.voice, msg: '', contentJson: `{"name":"${MARK}","duration":{"toString":0}}` },
    { contentType: MessageContentType.note, contentJson: `{"title":"${MARK}"` },
    { msg: '@[a] '.repeat(1000), mentionUsers: { a: { name: `${MARK} `.repeat(60_000) } } },
    { msg: `${MARK}\n`.repeat(80_000) },
    { contentType: MessageContentType.image, contentUrls: [`${backend.webUrl}/nothing?signature=${MARK}`] },
  ];
  for (const fields of hostile) await backend.control.write({ from: cleo, to: ana, text: MARK, fields });
  // Comes last, so it shows up just if the records before it stopped neither the list nor the
  // column.
  await backend.control.write({ from: cleo, to: ana, text: `${MARK} harmless` });

  await page.locator(`[id="convo_${cleo}"]`).first().getByText(`${MARK} harmless`).waitFor();
  await column.row(`${MARK} harmless`).waitFor();
  // Other errors are let through, such as that of a picture that cannot be loaded; these two kinds
  // would mean that a record got the better of the code.
  expect((await desktop.pageErrors()).filter((error) => /TypeError|RangeError/.test(error))).toEqual([]);
});

test('the logs hold no text, title, name, token, password or key', async () => {
  const { page, backend, desktop } = shared;
  const { control } = backend;
  // Keeps the records as they were sent, for their file keys and signed addresses are looked for
  // in the logs at the end.
  const sent: RelayJson[] = [];
  await control.switch('file', 'forbidden-once');
  for (const attach of ['picture', 'voice', 'file', 'contact'] as const) {
    sent.push(...(await control.write({ from: ben, to: ana, text: `${MARK} caption`, attach })));
  }
  const contentJson = JSON.stringify({
    title: `${MARK} task`,
    details: MARK,
    noteType: 'Task',
    labels: [MARK],
    followers: [ana],
  });
  await control.write({ from: ben, to: ana, text: '', fields: { contentType: MessageContentType.note, contentJson } });
  for (const act of ['markup', 'edit', 'foreign-sender'] as const) sent.push(...(await control.hostile({ act })));

  await desktop.blur();
  for (const to of [weekend, allHands]) {
    // The first of the two is answered, reacted to and edited, and the second is deleted, so each
    // kind of change goes through the logging code.
    const [{ messageId }, second] = await control.write({ from: ben, to, text: `${MARK} root`, count: 2 });
    await control.write({ from: ben, to, text: `${MARK} reply`, threadId: messageId });
    await control.react({ person: ben, messageId, emoji: '🦆' });
    await control.edit({ person: ben, messageId, text: `${MARK} edited` });
    await control.delete({ person: ben, messageId: second.messageId });
  }
  await desktop.focus();

  const column = await Column.open(page, weekend);
  await column.row(`${MARK} edited`).waitFor();
  await column.fetchFromPhone();
  // The message has to wait for the connection and goes out after the reset, which takes it
  // through the path for unsent messages. Its link holds the mark too.
  await control.switch('offline', 'broker');
  await send(column.root, `${MARK} https://example.com/${MARK}`);
  await control.reset();
  await expect.poll(async () => (await control.received({ person: ben })).at(-1)?.msg).toContain('example.com');
  await write(column.root, `${MARK} draft`);

  // One refusal makes the program renew its token during the reload, so that old and new tokens
  // have both been in use.
  await control.switch('status', 401, { match: '/user/linked', times: 1 });
  await page.reload();
  await row(page, 'Ben Ode').waitFor();
  await expect.poll(async () => (await control.requests('/user/linked')).at(-1)?.status).toBe(200);
  // Read here because the logout below removes them, and the afterEach would come too late.
  for (const secret of await secretsOf(desktop)) secrets.add(secret);
  // The server refuses, yet the welcome screen has to come. The failure also leaves a line in the
  // log that is looked for below.
  await control.switch('status', 500, { match: '/auth/logout' });
  await logOut(page, 'This Device');
  await welcomeShown(page);

  const logs = desktop.logs() + desktop.output;
  // Of an address just the part after "?" counts, so "a/b?sig=1" gives "sig=1". Records without a
  // file give undefined, which the last filter drops.
  const ofFiles = sent.flatMap(({ attachmentKey, contentUrls }) => [attachmentKey, contentUrls?.[0]?.split('?')[1]]);
  const history = (await control.history({ person: ana, conversation: weekend })).map(({ msg }) => msg);
  const names = ['Ben Ode', 'Ana Ruiz', 'Weekend', 'All hands', 'Harbour Boat Hire', 'launch-plan', '2025550', '🦆'];
  // Short texts of the history are left out, as a word or two could stand in a log by chance.
  const traces = [MARK, ...names, ...secrets, ...ofFiles, ...history.filter((text) => text.length > 20)];
  // Proves that the logs were really captured. In an empty text no trace would be found either.
  expect(logs).toContain('LogoutService: Error during calling logout');
  expect(traces.filter((trace) => trace && logs.includes(trace))).toEqual([]);
});
