import { DOCUMENT, inject, Injectable } from '@angular/core';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { AlertType } from '@account/dialogs/alert-type';
import type { AttachmentSecret } from '@core/files/attachment-cipher';
import { AttachmentTransfer, fileKeyOf } from '@core/files/attachment-transfer';
import { readFileAsync } from '@core/files/data-url';
import { appendThumbPrefix } from '@core/files/media-rules';
import { DownloadError } from '@core/files/work/download';
import { LoggerService } from '@core/logging/logger.service';
import { extensionOf } from '@core/messages/file-icons';
import { addressOf, type DownloadState, MediaType, refusalText, type RelayJson, type ShellMessages } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { makeFilenameCompatible } from '@core/utils/text-patterns';
import { DbOperationService } from '@db/db-operation.service';
import { KeyboardOwner } from '@ui/keyboard';
import { Toasts } from '@ui/overlays';
import { Subject } from 'rxjs';
import { DownloadList } from './download-list';
import { completed, isUnderWay, newDownloadState, progressed, sized } from './download-state';

/** A stored copy reaches the shell as one text. Beyond this size it is better streamed from the storage again. */
const MAX_HANDED_OVER_BYTES = 64 * 1024 * 1024;
const FAILURE_TOAST_MS = 2000;
/** The browser reads the bytes some time after the click. */
const BROWSER_SAVE_MS = 60_000;

/** What is known of an attempt while it is under way. */
interface Run {
  readonly stop: AbortController;
  isWithShell: boolean;
  isRenewed: boolean;
}

/**
 * Saves the files of messages to the disk: the media store's copy when there is one, else streamed and decrypted by the
 * shell, else, in a plain browser, by the page. A message has at most one attempt under way.
 */
@Injectable({ providedIn: 'root' })
export class FileDownloadService {
  private readonly list = inject(DownloadList);
  private readonly db = inject(DbOperationService);
  private readonly transfer = inject(AttachmentTransfer);
  private readonly shellBridge = inject(ShellBridge);
  private readonly dialogs = inject(AccountDialogs);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly toasts = inject(Toasts);
  private readonly document = inject(DOCUMENT);
  private readonly loggerService = inject(LoggerService);

  private readonly runs = new Map<string, Run>();

  readonly saved$ = new Subject<DownloadState>();

  constructor() {
    const { bridge } = this.shellBridge;
    bridge.on('download-progress', (_reply, { downloadId, progress }) => this.onProgress(downloadId, progress));
    bridge.on('download complete', (_reply, { downloadId, uri }) => this.onComplete(downloadId, uri));
    bridge.on('download-aborted', (_reply, notice) => this.onCancelDownloadFromShell(notice));
    bridge.on('download not saved', (_reply, downloadId) => this.end(downloadId, { status: 'canceled' }));
  }

  /** Newest first. Tracked, like the two questions below. */
  downloadList(): DownloadState[] {
    return this.list.listed();
  }

  getDownloadState(message: RelayJson): DownloadState | null {
    return this.list.attemptsFor(message).at(0) ?? null;
  }

  /** Where the message's file was saved last. Null in a browser, which doesn't tell. */
  getDownloadedLocation(message: RelayJson): string | null {
    if (!this.shellBridge.isInShell) return null;
    return this.list.attemptsFor(message).find(({ downloadedToPc }) => downloadedToPc)?.downloadedLocation ?? null;
  }

  populateDowloadsListFromDB(): Promise<void> {
    return this.list.load();
  }

  /** Answers the new attempt; null while an earlier one is under way. */
  downloadFileToDirectory(message: RelayJson): DownloadState | null {
    if (isUnderWay(this.list.newestOf(message.messageId))) return null;
    const state = newDownloadState(message);
    const run = { stop: new AbortController(), isWithShell: false, isRenewed: false };
    this.list.add(state);
    this.runs.set(state.downloadId, run);
    this.save(state, run).catch((error) => this.fail(state, run, error));
    return state;
  }

  retryDownload(messageId: string): void {
    const state = this.list.newestOf(messageId);
    if (state) this.downloadFileToDirectory(state.payload);
  }

  /** What was saved so far is lost. */
  abortDownload(downloadId: string, clear = false): void {
    if (this.runs.get(downloadId)?.isWithShell)
      this.shellBridge.bridge.send('download-abort', { properties: { downloadId, clear } });
    else this.end(downloadId, { status: 'canceled' });
  }

  /** Takes the attempt off the list, and stops it when it is under way. A saved file stays. */
  deleteDownloadFromDb(state: DownloadState): void {
    this.list.change(state, { notVisibleInList: true });
    if (isUnderWay(state)) this.abortDownload(state.downloadId, true);
  }

  showInFolder(location: string | null): void {
    if (location) this.shellBridge.bridge.send('showItemInFolder', location);
  }

  /** Opens the message's saved file, or its folder if it might be a program. False when there is none. */
  async openDownloadedFile(message: RelayJson): Promise<boolean> {
    const location = this.getDownloadedLocation(message);
    if (!location) return false;
    const failure = await this.shellBridge.bridge.shell?.openPath(location).catch(String);
    if (failure) this.loggerService.warn('ChatThread: failed to open attachment in default app', message.messageId);
    return !failure;
  }

  private async save(state: DownloadState, run: Run): Promise<void> {
    const copy = await this.storedCopyOf(state);
    run.stop.signal.throwIfAborted();
    if (copy) {
      this.list.change(state, sized(copy.size));
      if (this.shellBridge.isInShell) this.askShell(state, run, await readFileAsync(copy));
      else this.saveInBrowser(state, copy);
    } else if (this.shellBridge.isInShell) {
      this.streamThroughShell(state, run, addressOf(state.payload, MediaType.content));
    } else {
      await this.transferInPage(state, run);
    }
  }

  /** Of a HEIC picture the store holds a JPEG, and around an edit another version's file: neither is the one asked for. */
  private async storedCopyOf({ downloadId, fileName, payload }: DownloadState): Promise<Blob | undefined> {
    if (['heic', 'heif'].includes(extensionOf(fileName))) return undefined;
    const stored = await this.db.messageTable.getById(downloadId);
    if (!stored?.isContentExists || fileKeyOf(stored) !== fileKeyOf(payload)) return undefined;
    const copy = await this.db.mediaTable.getAttachmentAsBlob(appendThumbPrefix(downloadId, MediaType.content));
    return copy && this.shellBridge.isInShell && copy.size > MAX_HANDED_OVER_BYTES ? undefined : copy;
  }

  private streamThroughShell(state: DownloadState, run: Run, address: string): void {
    // Without a key the shell would save whatever lies at the address, unchecked.
    if (!address || !state.payload.attachmentKey) throw new Error('The message names no encrypted file');
    this.askShell(state, run, address, state.payload);
  }

  private askShell({ downloadId, fileName }: DownloadState, run: Run, url: string, secret: AttachmentSecret = {}): void {
    run.stop.signal.throwIfAborted();
    run.isWithShell = true;
    const { attachmentKey = '', attachmentIV = '' } = secret;
    const properties = { filename: makeFilenameCompatible(fileName), downloadId, srcPreview: false };
    this.shellBridge.bridge.send('download', { url, attachmentKey, attachmentIV, properties });
  }

  private async transferInPage(state: DownloadState, { stop: { signal } }: Run): Promise<void> {
    const file = await this.transfer.download(state.payload, MediaType.content, {
      signal,
      onProgress: (progress) => signal.aborted || this.onProgress(state.downloadId, progress),
    });
    if (!signal.aborted) this.saveInBrowser(state, file);
  }

  private saveInBrowser({ downloadId, fileName }: DownloadState, file: Blob): void {
    const link = this.document.createElement('a');
    link.href = URL.createObjectURL(new Blob([file], { type: 'application/octet-stream' }));
    link.download = makeFilenameCompatible(fileName);
    link.click();
    setTimeout(() => URL.revokeObjectURL(link.href), BROWSER_SAVE_MS);
    this.onComplete(downloadId, link.download);
  }

  private onProgress(downloadId: string, { loaded, total }: { loaded: number; total?: number }): void {
    const state = this.running(downloadId);
    const step = state && progressed(state, loaded, total);
    if (step) this.list.change(state, step);
  }

  private onComplete(downloadId: string, location: string): void {
    const state = this.end(downloadId, completed(location));
    if (state) this.saved$.next(state);
  }

  private onCancelDownloadFromShell({ downloadId, error }: ShellMessages['download-aborted']): void {
    const [state, run] = [this.running(downloadId), this.runs.get(downloadId)];
    if (!state || !run) return;
    if (error === refusalText(403) && !run.isRenewed) {
      Object.assign(run, { isRenewed: true, isWithShell: false });
      this.transfer
        .renewAddress(state.payload, MediaType.content)
        .then((address) => this.streamThroughShell(state, run, address))
        .catch((failure) => this.fail(state, run, failure));
      return;
    }
    this.end(downloadId, { status: 'canceled' });
    if (error) this.toasts.presentToast(`Failed to download file ${state.fileName}`, FAILURE_TOAST_MS);
  }

  private fail(state: DownloadState, run: Run, error: unknown): void {
    if (run.stop.signal.aborted) return;
    this.loggerService.error('FileDownloadService: error during file download', state.downloadId, error);
    const isSpoiled = error instanceof DownloadError && error.reason === 'undecipherable';
    this.end(state.downloadId, { status: isSpoiled ? 'decryption-failed' : 'download-failed' });
    void this.keyboard.pause().then(() => this.dialogs.alert(AlertType.FileDownLoadError, { fileName: state.fileName }));
  }

  private end(downloadId: string, outcome: Partial<DownloadState>): DownloadState | null {
    const state = this.running(downloadId);
    this.runs.get(downloadId)?.stop.abort();
    this.runs.delete(downloadId);
    return state && this.list.change(state, outcome);
  }

  private running(downloadId: string): DownloadState | null {
    return this.runs.has(downloadId) ? this.list.newestOf(downloadId) : null;
  }
}
