import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { contentOf, MessageContentType, type RelayJson } from '@core/records';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { arrowUpOutline, closeOutline } from 'ionicons/icons';
import { FileUploadService } from '../file-upload.service';
import { UploadQueue } from '../upload-queue';
import { WebLinkSender } from '../web-link-sender';

/** On a message whose upload is unfinished: the ring that fills and stops it, or the button that tries again. */
@Component({
  selector: 'app-upload-progress-status-ui',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Name],
  host: {
    '[class.on-picture]': 'isOnPicture()',
    '(click)': '$event.stopPropagation()',
    '(keydown.enter)': '$event.stopPropagation()',
  },
  styles: `
    :host {
      display: grid;
      place-items: center;
      color: var(--link, var(--vm-accent-text));
    }
    :host(.on-picture) {
      position: absolute;
      inset: 0;
      width: fit-content;
      height: fit-content;
      margin: auto;
      padding: var(--vm-2);
      border-radius: var(--vm-r-full);
      color: var(--vm-on-ink);
      background: var(--vm-picture-plate);
    }
    button {
      display: flex;
      align-items: center;
      border-radius: var(--vm-r-full);
      font: var(--vm-type-small);
      white-space: nowrap;
    }
    .retry {
      display: grid;
      place-items: center;
      width: 32px;
      height: 32px;
      border-radius: 50%;
      color: var(--vm-on-ink);
      background: var(--vm-danger-fill);
    }
    .size {
      padding-inline: var(--vm-4);
    }
  `,
  template: `
    @if (hasFailed()) {
      <button type="button" appName="Not sent. Try again" (click)="retryUpload()">
        <span class="retry"><app-icon class="vm-icon--sm" [icon]="icons.retry" /></span>
        @if (showsSize() && size()) {
          <span class="size">{{ size() }}</span>
        }
      </button>
    } @else if (!isLink()) {
      <button type="button" appName="Stop upload" (click)="queue.cancelUpload(message().messageId)">
        <span class="vm-ring" [class.vm-ring--spin]="!percentage()" [style.--value]="percentage()">
          <app-icon class="vm-icon--xs" [icon]="icons.stop" />
        </span>
      </button>
    }
  `,
})
export class UploadProgressStatusUiComponent {
  readonly message = input.required<RelayJson>();
  /** Puts it on a plate in the middle of its positioned parent. */
  readonly isOnPicture = input(false);
  /** Says how much there is to send again. */
  readonly showsSize = input(false);

  protected readonly queue = inject(UploadQueue);
  private readonly files = inject(FileUploadService);
  private readonly links = inject(WebLinkSender);

  protected readonly icons = { stop: closeOutline, retry: arrowUpOutline };
  protected readonly isLink = computed(() => this.message().contentType === MessageContentType.webLink);
  protected readonly hasFailed = computed(() => this.message().uploadStatus === 'failed');
  protected readonly percentage = computed(() => this.queue.percentageOf(this.message().messageId));
  protected readonly size = computed(() => sizeTextOf(contentOf(this.message()).size));

  protected retryUpload(): Promise<void> {
    return this.isLink() ? this.links.retryWeblinkUpload(this.message()) : this.files.retryUploadMedia(this.message());
  }
}

/** "1.54 MB", by thousands. Empty for what is no size. */
function sizeTextOf(bytes = NaN): string {
  if (!Number.isFinite(bytes)) return '';
  const [unit, name] = bytes >= 1e9 ? [1e9, 'GB'] : bytes >= 1e6 ? [1e6, 'MB'] : [1e3, 'KB'];
  return `${(bytes / unit).toFixed(2)} ${name}`;
}
