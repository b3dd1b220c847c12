import { TestBed } from '@angular/core/testing';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { type DownloadRequest, MediaType, refusalText, type ShellMessages } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { DbOperationService } from '@db/db-operation.service';
import { provideTestDatabase } from '@db/testing/test-database';
import { Toasts } from '@ui/overlays';
import { fileMessage, type StorageAnswer, TestStorage } from '../testing/test-storage';
import { FileDownloadService } from './file-download.service';

const message = fileMessage();
const downloadId = message.messageId;

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function setUp({ isInShell = true, answers = [] as StorageAnswer[] } = {}) {
  const listeners = new Map<string, (reply: null, data: unknown) => void>();
  const [send, alert, presentToast] = [vi.fn(), vi.fn(), vi.fn()];
  TestBed.configureTestingModule({
    providers: [
      provideTestDatabase(),
      new TestStorage(answers).provider,
      { provide: ShellBridge, useValue: { isInShell, bridge: { send, on: listeners.set.bind(listeners) } } },
      { provide: AccountDialogs, useValue: { alert } },
      { provide: Toasts, useValue: { presentToast } },
    ],
  });
  const downloads = TestBed.inject(FileDownloadService);
  const requests = () => send.mock.calls.filter(([channel]) => channel === 'download').map(([, data]) => data as DownloadRequest);
  return {
    downloads,
    send,
    alert,
    presentToast,
    requests,
    tell: <Channel extends keyof ShellMessages>(channel: Channel, data: ShellMessages[Channel]) =>
      listeners.get(channel)!(null, data),
    shellWasAsked: (times: number) => expect.poll(requests).toHaveLength(times),
    statuses: () => downloads.downloadList().map(({ status }) => status),
    storedStatuses: async () =>
      (await TestBed.inject(DbOperationService).downloadTable.getAllDownloads()).map(({ status }) => status),
  };
}

test('an address is renewed only once, and the failed attempt can be repeated', async () => {
  const { downloads, tell, shellWasAsked, requests, statuses, presentToast } = setUp();
  downloads.downloadFileToDirectory(message);
  expect(downloads.downloadFileToDirectory(message)).toBeNull();
  for (const times of [1, 2]) {
    await shellWasAsked(times);
    tell('download-aborted', { downloadId, clear: false, error: refusalText(403) });
  }
  expect(presentToast).toHaveBeenCalledExactlyOnceWith('Failed to download file plan.pdf', 2000);

  downloads.retryDownload(downloadId);
  await shellWasAsked(3);
  expect(requests().map(({ url }) => new URL(url).pathname)).toEqual(['/content', '/new-content', '/content']);
  expect(statuses()).toEqual(['pending', 'canceled']);
});

test('removing a row stops its own download only, and the row does not come back', async () => {
  const { downloads, tell, shellWasAsked, send, statuses, storedStatuses } = setUp();
  downloads.downloadFileToDirectory(message);
  downloads.abortDownload(downloadId);
  downloads.downloadFileToDirectory(message);
  await shellWasAsked(1);
  tell('download-progress', { downloadId, progress: { loaded: 116, total: 116 } });
  const [running, canceled] = downloads.downloadList();
  expect(running).toMatchObject({ status: 'progress', completionPercentage: '100.0' });
  expect(await storedStatuses()).toEqual(['canceled']);

  downloads.deleteDownloadFromDb(canceled);
  expect(send).toHaveBeenCalledOnce();
  downloads.deleteDownloadFromDb(running);
  expect(send).toHaveBeenLastCalledWith('download-abort', { properties: { downloadId, clear: true } });
  tell('download-aborted', { downloadId, clear: true });
  expect([statuses(), await storedStatuses()]).toEqual([[], []]);
});

test('the shell is never sent to an address without a key', async () => {
  const { downloads, requests, statuses, alert } = setUp();
  downloads.downloadFileToDirectory({ ...message, attachmentKey: '' });
  await expect.poll(() => alert).toHaveBeenCalled();
  expect([statuses(), requests()]).toEqual([['download-failed'], []]);
});

test('a file that an edit has replaced is neither opened nor saved in place of the new one', async () => {
  const { downloads, tell, shellWasAsked, requests } = setUp();
  downloads.downloadFileToDirectory(message);
  await shellWasAsked(1);
  tell('download complete', { downloadId, uri: '/Downloads/plan.pdf', srcPreview: false });
  const { messageTable, mediaTable } = TestBed.inject(DbOperationService);
  await mediaTable.save(message, new Blob(['former']), MediaType.content);
  const edited = await messageTable.save({ ...message, contentUrls: ['https://storage.example/other'] });

  expect([downloads.getDownloadState(edited), await downloads.openDownloadedFile(edited)]).toEqual([null, false]);
  downloads.downloadFileToDirectory(edited);
  await shellWasAsked(2);
  expect(requests()[1].url).toBe('https://storage.example/other');
});

test.each<[StorageAnswer, string]>([
  [403, 'complete'],
  [500, 'download-failed'],
  ['changed-byte', 'decryption-failed'],
])('in a browser the answer %s ends as %s', async (answer, status) => {
  const { downloads, statuses, storedStatuses, alert } = setUp({ isInShell: false, answers: [answer] });
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:file');
  const save = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockReturnValue();
  downloads.downloadFileToDirectory(message);

  await expect.poll(statuses).toEqual([status]);
  const counts = [save.mock.calls.length, (await storedStatuses()).length, alert.mock.calls.length];
  expect(counts).toEqual(status === 'complete' ? [1, 1, 0] : [0, 0, 1]);
});
