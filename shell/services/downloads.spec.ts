/*
 * Runs Downloads against real HTTP servers on this computer and a real temporary folder, and
 * judges it by two things: the messages it sends and the files it leaves. `setUp` builds both
 * around a request listener, so a test describes mainly how its server behaves. A download is
 * known by its id, and while it runs its data lies in a `.part` file. The tests cover names,
 * decryption, failures, aborts and the clean-up at the next start.
 */
import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import type { DownloadRequest } from '@core/records';
import { encryptedAttachment, serve, temporaryFolder } from '../testing/fixtures';
import { Downloads } from './downloads';

// Keeps the real functions but makes them replaceable, so that a test can let a single call fail.
vi.mock('node:fs', { spy: true });

const content = randomBytes(200_000);
const { body, ...keys } = encryptedAttachment(content);
/**
 * Spread after the keys in `save`, so it replaces theirs and the body is saved as it comes.
 */
const PLAIN = { attachmentKey: '' };
/**
 * Nothing is expected to listen on this port. `setUp` lists the address beside the server's own,
 * so that the failure is a refused connection and not a refused address.
 */
const DEAD_HOST = 'http://127.0.0.1:1';

async function setUp(listener: RequestListener, longestSilenceMs?: number) {
  // The note has a folder to itself, or `files` would list it among the downloads.
  const [folder, note] = [temporaryFolder(), join(temporaryFolder(), 'unfinished.json')];
  const url = await serve(listener);
  const send = vi.fn<(channel: string, data: unknown) => void>();
  // A second instance on the same folder and note stands for the next start of the program.
  const start = () =>
    new Downloads(
      () => folder,
      () => note,
      [url, DEAD_HOST],
      send,
      longestSilenceMs,
    );
  const downloads = start();
  const save = (filename: string, changes: Partial<DownloadRequest> = {}, downloadId = 'm1') =>
    downloads.start({ url, ...keys, properties: { filename, downloadId, srcPreview: false }, ...changes });
  // Progress is left out, since the number of its reports depends on how the body is cut up on its
  // way.
  const outcomes = () => send.mock.calls.filter(([channel]) => channel !== 'download-progress');
  return { folder, start, downloads, save, send, outcomes, files: () => fs.readdirSync(folder).sort() };
}

const answering =
  (bytes: Buffer): RequestListener =>
  (_, response) =>
    response.end(bytes);
/**
 * Announces the whole length, sends 1000 bytes and cuts the connection once they are written, so
 * the client can tell that the rest is missing.
 */
const breakingOff: RequestListener = (_, response) => {
  response.setHeader('content-length', body.length).write(body.subarray(0, 1000), () => response.destroy());
};

describe('Downloads', () => {
  it('lets no address of a sender reach a private server, by its number, its name or a redirect', async () => {
    const reached = vi.fn(answering(body));
    const router = await serve(reached);
    const { save, outcomes, files } = await setUp((_, response) => response.writeHead(302, { location: router }).end());
    // The empty change keeps the listed server's address, which then redirects to the one that is
    // not listed.
    for (const changes of [{ url: router }, { url: router.replace('127.0.0.1', 'localhost') }, {}]) await save('a', changes);

    expect(outcomes().map(([channel]) => channel)).toEqual(Array(3).fill('download-aborted'));
    expect([reached.mock.calls, files()]).toEqual([[], []]);
  });

  // Server and client move in step: a byte leaves only after the one before it was reported. A
  // report left out would stall the test.
  it.each([0, 1, 15, 40])('decrypts %i bytes that arrive one by one, and reports each', async (length) => {
    const { body, ...keys } = encryptedAttachment(content.subarray(0, length));
    let sendNext = () => {};
    const { folder, save, send, outcomes } = await setUp((_, response) => {
      let sent = 0;
      response.setHeader('content-length', body.length);
      // The arguments are evaluated from left to right, so with `sent` at 0 this writes
      // `subarray(0, 1)` and leaves 1 behind.
      sendNext = () => void (sent < body.length ? response.write(body.subarray(sent, ++sent)) : response.end());
      sendNext();
    });
    send.mockImplementation((channel) => channel === 'download-progress' && sendNext());
    await save('a.bin', keys);

    const uri = join(folder, 'a.bin');
    expect(outcomes()).toEqual([['download complete', { uri, downloadId: 'm1', srcPreview: false }]]);
    expect(fs.readFileSync(uri)).toEqual(content.subarray(0, length));
    // One report for each byte of the body, and the final message. That makes the last but one the
    // report with `loaded` equal to `total`.
    expect(send).toHaveBeenCalledTimes(body.length + 1);
    expect(send.mock.calls.at(-2)?.[1]).toEqual({ downloadId: 'm1', progress: { loaded: body.length, total: body.length } });
  });

  // The expected names are in sorted order, where a space comes before a dot. In the last row a
  // character takes three bytes: 83 of them and `.pdf` make 253, while 84 would make 256 and pass
  // the usual limit of 255. With ` (1)` added, 82 give 254.
  it.each([
    ['report.pdf', ['report (1).pdf', 'report (2).pdf', 'report.pdf']],
    ['README', ['README', 'README (1)', 'README (2)']],
    ['archive.tar.gz', ['archive.tar (1).gz', 'archive.tar (2).gz', 'archive.tar.gz']],
    ['.profile', ['.profile', '.profile (1)', '.profile (2)']],
    ['../..\\up.txt', ['up (1).txt', 'up (2).txt', 'up.txt']],
    ['..', ['download', 'download (1)', 'download (2)']],
    [`${'写'.repeat(90)}.pdf`, [`${'写'.repeat(82)} (1).pdf`, `${'写'.repeat(82)} (2).pdf`, `${'写'.repeat(83)}.pdf`]],
  ])('gives three downloads of "%s" started together a file each', async (name, expected) => {
    const { folder, save, files } = await setUp(answering(body));
    // All three start before any is awaited, so a name must count as taken while its file is still
    // unfinished.
    await Promise.all(['m1', 'm2', 'm3'].map((id) => save(name, {}, id)));
    expect(files()).toEqual(expected);
    for (const file of expected) expect(fs.readFileSync(join(folder, file)).equals(content)).toBe(true);
  });

  it('saves a data address or a redirected one as it is when there is no key', async () => {
    const { folder, save, send } = await setUp((request, response) =>
      request.url === '/' ? response.writeHead(302, { location: '/moved' }).end() : response.end('fetched'),
    );
    await save('a.txt', { ...PLAIN, url: `data:text/plain;base64,${btoa('held')}` });
    await save('b.txt', PLAIN);
    expect(['a.txt', 'b.txt'].map((name) => fs.readFileSync(join(folder, name), 'utf8'))).toEqual(['held', 'fetched']);
    // Progress is not filtered out here: neither download may report any.
    expect(send.mock.calls.map(([channel]) => channel)).toEqual(['download complete', 'download complete']);
  });

  // The changed byte is flipped in a copy, because `with` leaves `body` as it was for the other
  // tests.
  it.each<[string, RequestListener, Partial<DownloadRequest>, RegExp]>([
    ['a wrong key', answering(body), { attachmentKey: randomBytes(32).toString('base64') }, /authenticate/],
    ['a key too short', answering(body), { attachmentKey: 'c2hvcnQ=' }, /key length/],
    ['a changed byte', answering(Buffer.from(body.with(7, body[7] ^ 1))), {}, /authenticate/],
    ['a body shorter than its tag', answering(body.subarray(0, 12)), {}, /too short/],
    ['an expired address', (_, response) => response.writeHead(403).end(), {}, /403/],
    ['a lost connection', breakingOff, {}, /aborted/],
    ['a lost connection on the plain path', breakingOff, PLAIN, /aborted/],
    ['a dead host', answering(body), { url: DEAD_HOST }, /ECONNREFUSED/],
    ['an address on the disk', answering(body), { ...PLAIN, url: 'file:///etc/hostname' }, /Only http/],
  ])('answers with an error and leaves no file after %s', async (_, listener, changes, error) => {
    const { save, outcomes, files } = await setUp(listener);
    await save('a.bin', changes);
    expect(outcomes()).toEqual([
      ['download-aborted', { downloadId: 'm1', clear: false, error: expect.stringMatching(error) as string }],
    ]);
    expect(files()).toEqual([]);
  });

  it.each<[string, RequestListener]>([
    ['before the answer', () => undefined],
    ['in the middle', (_, response) => response.write(body.subarray(0, 1000))],
  ])('gives up a line that has died %s', async (_, listener) => {
    // The second argument allows 50 ms of silence, so the test need not wait for the default.
    const { save, outcomes, files } = await setUp(listener, 50);
    await save('a.bin');
    expect(outcomes()).toMatchObject([['download-aborted', { clear: false }]]);
    expect(files()).toEqual([]);
  });

  it('answers with an error and leaves no file when the disk is full', async () => {
    const { save, outcomes, files } = await setUp(answering(body));
    // Creates the file at its real path, so there is something to clean up, but hands out a
    // descriptor of `/dev/full`, on which every write fails for lack of space. The inner
    // `openSync` is the real one, as the replacement serves one call.
    vi.mocked(fs.openSync).mockImplementationOnce((path) => {
      fs.writeFileSync(path, '');
      return fs.openSync('/dev/full', 'w');
    });
    await save('a.bin');
    expect(outcomes()).toMatchObject([['download-aborted', { error: expect.stringContaining('no space left') as string }]]);
    expect(files()).toEqual([]);
  });

  it('answers with an error and leaves no file when its unfinished one was removed', async () => {
    const { folder, save, outcomes, files } = await setUp((_, response) => {
      // Without `force` this throws when the path is missing, so the unfinished file must exist
      // before the request arrives.
      fs.rmSync(join(folder, 'a.bin.part'));
      response.end(body);
    });
    await save('a.bin');
    expect(outcomes()).toMatchObject([['download-aborted', { error: expect.stringContaining('ENOENT') as string }]]);
    expect(files()).toEqual([]);
  });

  it('gives a file its name when it is whole, stops at an abort, and can start again at once', async () => {
    let requests = 0;
    const { downloads, save, send, outcomes, files } = await setUp((_, response) =>
      ++requests === 1 ? response.write(body.subarray(0, 1000)) : response.end(body),
    );
    const first = save('a.bin');
    // The first report shows that data has arrived; the server then falls silent and the download
    // hangs until the abort.
    await expect.poll(() => send).toHaveBeenCalled();
    expect(files()).toEqual(['a.bin.part']);
    downloads.abortDownload('m1', true);
    // Checked without waiting: the abort itself must have removed the file when it returns.
    expect(files()).toEqual([]);
    // The second download takes the same id and name before the first has settled, so the end of
    // the first must not touch it. The abort after that comes too late and sends nothing.
    await Promise.all([first, save('a.bin')]);
    downloads.abortDownload('m1', true);

    expect(outcomes().map(([channel]) => channel)).toEqual(['download-aborted', 'download complete']);
    expect(outcomes()[0][1]).toEqual({ downloadId: 'm1', clear: true });
    expect(files()).toEqual(['a.bin']);
  });

  it('leaves nothing half written when the program ends', async () => {
    // The whole body is sent but the answer never ended, so both downloads are still open when
    // they are cancelled.
    const { downloads, save, outcomes, files } = await setUp((_, response) => response.write(body));
    const running = [save('a.bin'), save('b.bin', PLAIN, 'm2')];
    downloads.cancelAll();
    await Promise.all(running);
    // A cancelled download without a key is answered on another channel, with its bare id.
    expect(outcomes()).toEqual([
      ['download-aborted', { downloadId: 'm1', clear: false }],
      ['download not saved', 'm2'],
    ]);
    expect(files()).toEqual([]);
  });

  it('removes at the next start what a crash has cut off, and nothing else', async () => {
    const { folder, start, save, files } = await setUp((_, response) => response.write(body));
    // There is no note yet at the first start, and that must not throw.
    start().removeLeftovers();
    // Takes the name first, so the download has to use `a.bin (1).part`, and the clean-up must
    // leave this one alone.
    fs.writeFileSync(join(folder, 'a.bin.part'), 'of another program');
    void save('a.bin');
    void save('b.bin', {}, 'm2');
    await expect.poll(files).toEqual(['a.bin (1).part', 'a.bin.part', 'b.bin.part']);
    // The first removal fails. The clean-up must still go on to `b.bin.part`.
    vi.mocked(fs.rmSync).mockImplementationOnce(() => {
      throw new Error('held by another program');
    });
    start().removeLeftovers();
    expect(files()).toEqual(['a.bin (1).part', 'a.bin.part']);
    // The file that could not be removed is not tried again at a later start, since by then the
    // name may belong to somebody else.
    fs.writeFileSync(join(folder, 'a.bin (1).part'), 'of another program');
    start().removeLeftovers();
    expect(files()).toEqual(['a.bin (1).part', 'a.bin.part']);
  });
});
