import { TestBed } from '@angular/core/testing';
import { AttachmentTransfer, type TransferOptions } from '@core/files/attachment-transfer';
import { contentOf, type MediaType, MessageContentType, type RelayJson } from '@core/records';
import { provideTestDatabase } from '@db/testing/test-database';
import { testMessage } from '@db/testing/rows';
import { ContentPrefetch } from './content-prefetch';

const MB = 1024 * 1024;

function setUp(download: (size: number, options: Required<TransferOptions>) => Promise<Blob>) {
  const transfer: Pick<AttachmentTransfer, 'download'> = {
    download: (message: RelayJson, _: MediaType, options) =>
      download(contentOf(message).size!, options as Required<TransferOptions>),
  };
  TestBed.configureTestingModule({ providers: [provideTestDatabase(), { provide: AttachmentTransfer, useValue: transfer }] });
  const prefetch = TestBed.inject(ContentPrefetch);
  let count = 0;
  return (size: number, isAskedFor?: boolean, fromLinkId = `somebody new ${++count}`) => {
    const message = testMessage(++count, { contentType: MessageContentType.audio, contentJson: { size }, fromLinkId });
    return prefetch.storeContentInMediaDb(message, isAskedFor);
  };
}

afterEach(() => vi.useRealTimers());

async function download(size: number, { isTooLarge }: Required<TransferOptions>): Promise<Blob> {
  await Promise.resolve();
  if (isTooLarge(size)) throw new Error('too large');
  return Object.defineProperty(new Blob(['a sound']), 'size', { value: size });
}

it('a day brings half a gigabyte at most that nobody asked for, and keeps away neither small files nor those asked for', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const fetch = setUp(download);
  let stored = 0;
  for (let sent = 0; sent < 100; sent++) if (await fetch(30 * MB)) stored += 30;
  expect(stored).toBe(300);
  expect(await Promise.all([fetch(MB), fetch(900 * MB, true), fetch(30 * MB)])).toEqual([true, true, false]);
  vi.setSystemTime(Date.now() + 24 * 60 * 60_000);
  expect(await fetch(30 * MB)).toBe(true);
});

it('one person takes no more than half of what the others leave of it', async () => {
  const fetch = setUp(download);
  const stored: Record<string, number> = { dov: 0, ben: 0, cleo: 0 };
  for (const person of Object.keys(stored))
    for (let sent = 0; sent < 300; sent++) if (await fetch(2 * MB, false, person)) stored[person] += 2;
  expect(stored).toEqual({ dov: 250, ben: 124, cleo: 62 });
});

it('a download ends when nothing more comes, and not because it takes long', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let line!: Required<TransferOptions>;
  const fetch = setUp((_, options) => {
    line = options;
    return new Promise((__, reject) => options.signal.addEventListener('abort', () => reject(new Error('given up'))));
  });
  const stored = fetch(900 * MB, true);
  for (let minute = 1; minute <= 30; minute++) {
    vi.advanceTimersByTime(60_000);
    line.onProgress({ loaded: minute * MB });
  }
  expect(line.signal.aborted).toBe(false);
  vi.advanceTimersByTime(120_000);
  expect(await stored).toBe(false);
});
