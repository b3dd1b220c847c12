import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { DownloadState } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Overlays, Toasts } from '@ui/overlays';
import { openDownloadModal } from './downloads-modals.component';
import { FileDownloadService } from './file-download.service';

const SHOWN_MS = 10_000;

/** Reports every saved file, from the moment it is injected. */
@Injectable({ providedIn: 'root' })
export class ToastDisplayService {
  private readonly downloads = inject(FileDownloadService);
  private readonly shellBridge = inject(ShellBridge);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);

  constructor() {
    this.downloads.saved$.pipe(takeUntilDestroyed()).subscribe((state) => this.displayDownloadCompleteToast(state));
  }

  private displayDownloadCompleteToast({ fileName, downloadedLocation }: DownloadState): void {
    const folder = { label: 'Open containing folder', run: () => this.downloads.showInFolder(downloadedLocation) };
    const list = { label: 'Show list', run: () => openDownloadModal(this.overlays) };
    this.toasts.presentFileToast(fileName, SHOWN_MS, this.shellBridge.isInShell ? [folder, list] : [list]);
  }
}
