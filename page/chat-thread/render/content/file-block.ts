import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { formatBytes } from '@core/messages/content-json';
import { contentOf, isUploadUnfinished, type RelayJson } from '@core/records';
import {
  AttachmentThumbPipe,
  DownloadProgressStatusUiComponent,
  FileDownloadService,
  FileKind,
  hasThumbnail,
  sameFiles,
  UploadProgressStatusUiComponent,
} from '@media';
import { Tooltip } from '@ui/tooltip';
import { ColumnActions } from '../../core';
import { fittedSizeOf } from './content-layout';

const USUAL_PREVIEW_HEIGHT = 240;

/** A file: its first page when the sender made one, its name and size, and the control that saves it. */
@Component({
  selector: 'app-file-block',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    AsyncPipe,
    AttachmentThumbPipe,
    DownloadProgressStatusUiComponent,
    FileKind,
    Tooltip,
    UploadProgressStatusUiComponent,
  ],
  host: { class: 'vm-file' },
  styles: `
    :host {
      grid-template-columns: minmax(0, 1fr) auto;
    }
    /* A page shows its upper part, a slide or a drawing all of it. */
    .preview {
      display: grid;
      align-content: safe center;
      grid-column: 1 / -1;
      overflow: hidden;
      border-radius: var(--vm-r-sm);
      font: var(--vm-type-small);
      color: var(--soft);
      background: var(--vm-hover);
    }
    img {
      display: block;
      width: 100%;
    }
    .name {
      display: flex;
      align-items: center;
      gap: 10px;
      border-radius: var(--vm-r-sm);
      text-align: start;
    }
  `,
  template: `
    @if (previewHeight(); as height) {
      @let url = files() | attachmentThumb | async;
      <button type="button" class="preview" tabindex="-1" [style.height.px]="height" (click)="open($event)">
        @if (url === null) {
          Preview loading…
        } @else if (url && !thumbFailed()) {
          <img alt="Preview" draggable="false" [src]="url" (error)="thumbFailed.set(true)" />
        } @else {
          Preview unavailable
        }
      </button>
    }
    <button type="button" class="name" (click)="open($event)">
      <app-file-kind [fileName]="name()" />
      <span class="vm-cut">
        <b class="vm-cut" dir="auto" [appTooltip]="name()">{{ name() || 'File' }}</b>
        <small>{{ size() }}</small>
      </span>
    </button>
    @if (isUploading()) {
      <app-upload-progress-status-ui [message]="message()" />
    } @else {
      <app-download-progress-status-ui [message]="message()" />
    }
  `,
})
export class FileBlock {
  readonly message = input.required<RelayJson>();

  private readonly actions = inject(ColumnActions);
  private readonly downloads = inject(FileDownloadService);

  protected readonly files = sameFiles(this.message);
  protected readonly thumbFailed = linkedSignal({ source: this.files, computation: () => false });
  protected readonly name = computed(() => contentOf(this.message()).name ?? '');
  protected readonly isUploading = computed(() => isUploadUnfinished(this.message()));
  /** Zero without a preview. */
  protected readonly previewHeight = computed(() =>
    hasThumbnail(this.files()) ? (fittedSizeOf(this.files())?.height ?? USUAL_PREVIEW_HEIGHT) : 0,
  );
  protected readonly size = computed(() => {
    const download = this.downloads.getDownloadState(this.message());
    if (download?.status === 'progress') return `${download.downloadedFormatted} of ${download.total}`;
    return formatBytes(contentOf(this.message()).size);
  });

  protected open(event: MouseEvent): void {
    this.actions.handleMessagePrimaryAction(this.message(), event);
  }
}
