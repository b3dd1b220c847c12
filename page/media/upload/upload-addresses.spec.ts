import { HttpEventType, provideHttpClient } from '@angular/common/http';
import { HttpTestingController, provideHttpClientTesting, type TestRequest } from '@angular/common/http/testing';
import { TestBed } from '@angular/core/testing';
import { createAttachmentSecret } from '@core/files/attachment-cipher';
import { isUnanswered, UploadAddresses } from './upload-addresses';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('gives up an upload of which nothing leaves any more, and none that is merely slow', async () => {
  TestBed.configureTestingModule({ providers: [provideHttpClient(), provideHttpClientTesting()] });
  const storage = TestBed.inject(HttpTestingController);
  vi.spyOn(crypto.subtle, 'encrypt').mockResolvedValue(new ArrayBuffer(100));
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });

  const address = { signUrl: 'https://storage.example/file', readUrl: '', fileId: '' };
  const failure = TestBed.inject(UploadAddresses)
    .upload(address, new ArrayBuffer(100), createAttachmentSecret(), new AbortController().signal)
    .catch((error: unknown) => error);
  let request!: TestRequest;
  await vi.waitFor(() => (request = storage.expectOne(address.signUrl)), 45_000);
  for (let loaded = 1; loaded < 5; loaded++) {
    vi.advanceTimersByTime(40_000);
    request.event({ type: HttpEventType.UploadProgress, loaded });
  }
  expect(request.cancelled).toBe(false);
  vi.advanceTimersByTime(70_000);
  expect(request.cancelled).toBe(true);
  expect(isUnanswered(await failure)).toBe(true);
});
