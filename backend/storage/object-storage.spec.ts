/*
 * Checks the storage from outside, through a running back end, a registered desktop and plain
 * fetches to the addresses it is given. The first test follows one attachment through signing,
 * injected faults, expiry and a new address. The second follows an avatar from its upload to the
 * event and the profile that name it.
 */
import type { RestUser } from '@core/records';
import { seeded } from '../seed/ids';
import { eventually, startTestBackend, TestDesktop } from '../testing/test-desktop';

type Place = Record<'url' | 'readUrl' | 'filePath', string>;

const WISH = { file_id: 'a.bin', file_type: 'upload', target_id: seeded.ben, target_type: 'user' };
const put = (url: string) => fetch(url, { method: 'PUT', body: 'content' });
const statusOf = async (answer: Promise<Response>) => (await answer).status;

describe('the storage', () => {
  it('serves a file only at its signed address, until that expires, and then at a new one', async () => {
    // 600 seconds, so that the clock's step of 601 seconds below lands just past the end.
    const backend = await startTestBackend({ addressLife: 600 });
    const desktop = await TestDesktop.register(backend);
    const { url, readUrl, filePath } = (await desktop.call<Place>('POST', '/helpers/file-upload-url/public', WISH)).body;
    // The method is part of the signature, so neither address serves for the other's purpose.
    expect([await statusOf(put(readUrl)), await statusOf(put(url)), await statusOf(fetch(url))]).toEqual([403, 200, 403]);
    // The 9 in front would move the expiry far ahead, but the signature covers the old number.
    expect(await statusOf(fetch(readUrl.replace('expires=', 'expires=9')))).toBe(403);

    await backend.control.switch('file', 'forbidden-once');
    const refusal = await fetch(readUrl);
    expect([refusal.status, refusal.headers.get('access-control-allow-origin')]).toEqual([403, '*']);
    // The fault flips the lowest bit of the first byte: c is 0x63 and becomes 0x62, b. The second
    // read shows that the stored file stayed whole.
    await backend.control.switch('file', 'changed-byte', { times: 1 });
    expect([await (await fetch(readUrl)).text(), await (await fetch(readUrl)).text()]).toEqual(['bontent', 'content']);

    // Only `Date` is faked; timers have to run on for the requests.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 601_000 });
    onTestFinished(() => void vi.useRealTimers());
    expect(await statusOf(fetch(readUrl))).toBe(403);
    const regenerate = (filename: string) =>
      desktop.call<Place>('POST', '/helpers/regenerate-file-readonly-url/any', { filename });
    expect(await (await fetch((await regenerate(filePath)).body.url)).text()).toBe('content');
    expect((await regenerate('../state.jsonl')).status).toBe(400);
  });

  it('makes an uploaded avatar the photo, and says so', async () => {
    const desktop = await TestDesktop.signIn(await startTestBackend());
    expect((await desktop.call('GET', `/group/${seeded.allHands}/avatar/presigned-upload?file_id=1.jpeg`)).status).toBe(403);
    await put((await desktop.call<Place>('GET', '/user/avatar/presigned-upload?file_id=1.jpeg')).body.url);
    await eventually(() => expect(desktop.events).toMatchObject([{ type: 'user_update', data: { user_id: seeded.ana } }]));
    expect(await (await fetch((await desktop.get<RestUser>(`/v2/user/${seeded.ana}`)).photo!)).text()).toBe('content');
  });
});
