import { HttpClient, HttpErrorResponse, HttpEventType } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { type AttachmentSecret, encryptAttachment } from '@core/files/attachment-cipher';
import type { RelayJson } from '@core/records';
import {
  firstValueFrom,
  fromEvent,
  lastValueFrom,
  NEVER,
  type Observable,
  startWith,
  switchMap,
  takeUntil,
  takeWhile,
  tap,
  timeout,
  TimeoutError,
} from 'rxjs';

/** A place in the storage for one file. */
export interface UploadAddress {
  signUrl: string;
  readUrl: string;
  fileId: string;
}

export type FileType = 'photo' | 'video' | 'upload';
export type OnProgress = (wholePercent: number) => void;
export type UploadTarget = Pick<RelayJson, 'conversationRefId' | 'groupId'>;

const ANSWER_TIME_MS = 10_000;
/** A line can die without a word. On one that lives, some more bytes have left by then, or the storage has answered. */
const LONGEST_STANDSTILL_MS = 60_000;
/** A company's proxy may take a file whole and pass it on later, hardly slower than this. Only then does the storage answer. */
const SLOWEST_PROXY_BYTES_PER_MS = 50;
/** So much of the way has a large file gone once it is encrypted. */
const ENCRYPTION_PERCENTAGE = 10;

/** Gets places in the storage and puts files there, encrypted. Every failure rejects, and so does an abort. */
@Injectable({ providedIn: 'root' })
export class UploadAddresses {
  private readonly http = inject(HttpClient);

  async getUploadUrls(fileName: string, fileType: FileType, target: UploadTarget): Promise<UploadAddress> {
    const { url, readUrl, filePath } = await this.ask('file-upload-url/public', requestFor(fileName, fileType, target));
    return checked({ signUrl: url, readUrl, fileId: filePath });
  }

  async getWebLinkThumbUploadUrls(fileName: string, target: UploadTarget): Promise<UploadAddress> {
    const id = encodeURIComponent(target.conversationRefId);
    const { url: signUrl, filePath } = await this.ask(`file-signed-url/${id}`, requestFor(fileName, 'photo', target));
    const { url: readUrl, fileId = filePath } = await this.ask(`file-readonly-url/${id}`, { filePath });
    return checked({ signUrl, readUrl, fileId });
  }

  async upload(
    { signUrl }: UploadAddress,
    file: Blob | ArrayBuffer,
    secret: AttachmentSecret,
    signal: AbortSignal,
    onProgress?: OnProgress,
  ): Promise<void> {
    let percentage = 0;
    const body = await encryptAttachment(file, secret, signal, (share) => {
      const reached = Math.floor(ENCRYPTION_PERCENTAGE * share);
      if (reached > percentage) onProgress?.((percentage = reached));
    });
    const toGo = 100 - percentage;
    const request = this.http.put(signUrl, body, { observe: 'events', responseType: 'text', reportProgress: true }).pipe(
      tap((event) => {
        if (event.type === HttpEventType.UploadProgress) onProgress?.(percentage + Math.round((toGo * event.loaded) / body.size));
      }),
      switchMap((event) => {
        const hasLeft = event.type === HttpEventType.UploadProgress && event.loaded === body.size;
        const passingOnMs = hasLeft ? body.size / SLOWEST_PROXY_BYTES_PER_MS : 0;
        return NEVER.pipe(startWith(event), timeout(LONGEST_STANDSTILL_MS + passingOnMs));
      }),
      takeWhile(({ type }) => type !== HttpEventType.Response, true),
    );
    await untilAborted(request, signal);
  }

  private async ask(path: string, body: object): Promise<Record<string, string | undefined>> {
    const request = this.http.post<Record<string, string> | null>(`${environment.handlerApiBaseUrl}/helpers/${path}`, body);
    const answer = await firstValueFrom(request.pipe(timeout(ANSWER_TIME_MS)));
    if (!answer || answer['error']) throw new Error('The back end refused the upload');
    return answer;
  }
}

/** Nobody answered, be it for want of a connection or because the server is away. */
export function isUnanswered(error: unknown): boolean {
  return error instanceof TimeoutError || (error instanceof HttpErrorResponse && error.status === 0);
}

function requestFor(fileName: string, fileType: FileType, { conversationRefId, groupId }: UploadTarget): object {
  return {
    file_id: fileName,
    file_type: groupId && fileType === 'upload' ? 'photo' : fileType,
    target_id: conversationRefId,
    target_type: groupId ? 'group' : 'user',
  };
}

function checked({ signUrl, readUrl, fileId }: Partial<UploadAddress>): UploadAddress {
  if (!signUrl || !readUrl || !fileId) throw new Error('The back end gave no address for the upload');
  return { signUrl, readUrl, fileId };
}

async function untilAborted(request: Observable<unknown>, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted();
  await lastValueFrom(request.pipe(takeUntil(fromEvent(signal, 'abort'))));
  signal.throwIfAborted();
}
