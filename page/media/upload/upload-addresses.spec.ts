import { HttpEventType, provideHttpClient } from '@angular/common/http';
import { HttpTestingController, provideHttpClientTesting, type TestRequest } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { createAttachmentSecret } from '@core/files/attachment-cipher';
import { isUnanswered, UploadAddresses } from './upload-addresses';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it.each([
  ['of which nothing leaves any more', 4, 60_000],
  ['that has left whole, and that a proxy has had the time to pass on', 6_000_000, 180_000],
])('gives up an upload %s, and none that is merely slow', async (_, last, patience) => {
  TestBed.configureTestingModule({ providers: [provideHttpClient(), provideHttpClientTesting()] });
  const storage = TestBed.inject(HttpTestingController);
  vi.spyOn(crypto.subtle, 'encrypt').mockResolvedValue(new ArrayBuffer(6_000_000));
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });

  const address = { signUrl: 'https://storage.example/file', readUrl: '', fileId: '' };
  const failure = TestBed.inject(UploadAddresses)
    .upload(address, new ArrayBuffer(100), createAttachmentSecret(), new AbortController().signal)
    .catch((error: unknown) => error);
  let request!: TestRequest;
  await vi.waitFor(() => (request = storage.expectOne(address.signUrl)), 45_000);
  for (const loaded of [1, 2, 3, last]) {
    vi.advanceTimersByTime(40_000);
    request.event({ type: HttpEventType.UploadProgress, loaded });
  }
  vi.advanceTimersByTime(patience - 10_000);
  expect(request.cancelled).toBe(false);
  vi.advanceTimersByTime(20_000);
  expect(request.cancelled).toBe(true);
  expect(isUnanswered(await failure)).toBe(true);
});
