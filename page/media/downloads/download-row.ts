/*
 * Shows one download attempt with its file name, a line about its status and up to two buttons.
 * Everything on show is computed from the state passed in, while stopping, retrying, removing and
 * opening the folder are handed to the download service. The row holds no state of its own, so a
 * press shows its effect once a new state arrives.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { DownloadState, DownloadStatus } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { Tooltip } from '@ui/tooltip';
import { IconButton } from '@ui/icon-button';
import { closeOutline, folderOpenOutline, pauseOutline, refreshOutline } from 'ionicons/icons';
import { FileKind } from '../views/file-kind';
import { FileDownloadService } from './file-download.service';

/**
 * Counts the characters before the last dot; the extension is not included.
 */
const MAX_STEM_LENGTH = 30;
/**
 * The statuses that offer "Try again".
 */
const RETRIED: DownloadStatus[] = ['canceled', 'download-failed', 'decryption-failed'];

/** One attempt in the list of downloads: its file, how it stands, and what can be done about it. */
@Component({
  selector: 'app-download-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FileKind, Tooltip, IconButton],
  host: { role: 'listitem', '[class.opens]': 'isInFolder()', '(click)': 'isInFolder() && showInFolder()' },
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--vm-2);
      height: 66px;
      padding: 0 var(--vm-4);
      border-radius: var(--vm-r-md);
      contain: inline-size;
    }
    :host(:hover) {
      background: var(--vm-hover);
    }
    :host(.opens) {
      cursor: pointer;
    }
    .about {
      flex: 1;
      min-width: 0;
      margin-inline: var(--vm-4);
    }
    small {
      display: block;
      font: var(--vm-type-small);
      color: var(--vm-text-2);
    }
    small.has-failed {
      color: var(--vm-danger);
    }
    small.invitation {
      display: none;
      color: var(--vm-accent-text);
    }
    :host(.opens:hover:not(:has(.remove:hover))) small {
      display: none;
      &.invitation {
        display: block;
      }
    }
    .vm-progress {
      margin-top: var(--vm-2);
    }
  `,
  template: `
    <app-file-kind [fileName]="state().fileName" />
    <div class="about">
      <div class="vm-row__name vm-cut" dir="auto" [appTooltip]="state().fileName">{{ name() }}</div>
      <small [class.has-failed]="state().status.endsWith('failed')">{{ line() }}</small>
      <small class="invitation">Open containing folder</small>
      @if (state().status === 'progress') {
        <div class="vm-progress"><i [style.width.%]="state().completionPercentage"></i></div>
      }
    </div>
    @if (action(); as action) {
      <button [appIconButton]="action.label" [icon]="action.icon" (click)="$event.stopPropagation(); action.run()"></button>
    }
    <button
      appIconButton="Remove from list"
      [icon]="removeIcon"
      class="remove"
      (click)="$event.stopPropagation(); downloads.deleteDownloadFromDb(state())"
    ></button>
  `,
})
export class DownloadRow {
  readonly state = input.required<DownloadState>();

  protected readonly downloads = inject(FileDownloadService);
  private readonly shellBridge = inject(ShellBridge);

  protected readonly removeIcon = closeOutline;
  protected readonly name = computed(() => getFileNameAndExtension(this.state().fileName));
  protected readonly line = computed(() => stateLineOf(this.state()));
  /**
   * Decides three things together: whether the row looks clickable, whether a click on it opens
   * the folder, and which action its button has. It needs the shell, so in a plain browser a
   * finished download is not clickable.
   */
  protected readonly isInFolder = computed(() => this.state().status === 'complete' && this.shellBridge.isInShell);

  /**
   * The first match wins. A finished file in the shell opens its folder, one in progress can be
   * stopped, and a cancelled or failed one can be tried again. For the rest, such as 'pending' or
   * a file finished outside the shell, null leaves the button out. The template stops the button's
   * click from bubbling, or the row would open the folder a second time.
   */
  protected readonly action = computed(() => {
    const { status, downloadId } = this.state();
    if (this.isInFolder()) return { label: 'Open containing folder', icon: folderOpenOutline, run: () => this.showInFolder() };
    if (status === 'progress') return { label: 'Stop', icon: pauseOutline, run: () => this.downloads.abortDownload(downloadId) };
    if (!RETRIED.includes(status)) return null;
    return { label: 'Try again', icon: refreshOutline, run: () => this.downloads.retryDownload(downloadId) };
  });

  protected showInFolder(): void {
    this.downloads.showInFolder(this.state().downloadedLocation);
  }
}

/**
 * Every status has its own entry, and 'canAlreadyBeDownloaded' reads the same as 'pending'. The
 * sizes arrive already formatted: '2 MB' and '10 MB' in progress give "Downloading - 2 MB of 10
 * MB".
 */
function stateLineOf({ status, downloadedFormatted, total }: DownloadState): string {
  return {
    pending: 'Pending',
    canAlreadyBeDownloaded: 'Pending',
    progress: `Downloading - ${downloadedFormatted} of ${total}`,
    processing: 'Processing',
    complete: `Download completed - ${total}`,
    canceled: 'Canceled',
    'download-failed': 'Download Failed',
    'decryption-failed': 'Decryption Failed',
  }[status];
}

/** A long name is cut before its extension, which tells what the file is. */
function getFileNameAndExtension(name: string): string {
  // The last dot counts, so 'archive.tar.gz' has a stem of 11 characters, 'archive.tar'. Without a
  // dot the whole name is the stem.
  const stemLength = name.includes('.') ? name.lastIndexOf('.') : name.length;
  // A stem of 40 characters with '.pdf' becomes its first 30, then '..' and '.pdf', 36 in all; a
  // stem of exactly 30 stays whole. For a long name without a dot the second slice is empty, so it
  // ends in '..'.
  return stemLength > MAX_STEM_LENGTH ? `${name.slice(0, MAX_STEM_LENGTH)}..${name.slice(stemLength)}` : name;
}
