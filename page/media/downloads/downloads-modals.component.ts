import { ScrollingModule } from '@angular/cdk/scrolling';
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import type { DownloadState } from '@core/records';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { OverlayHandle, type Overlays } from '@ui/overlays';
import { closeOutline, downloadOutline } from 'ionicons/icons';
import { DownloadRow } from './download-row';
import { FileDownloadService } from './file-download.service';

const ID = 'downloads-modal';

export function openDownloadModal(overlays: Overlays): void {
  if (!overlays.isModalOpen(ID)) overlays.open(DownloadsModalsComponent, { id: ID, ariaLabel: 'Downloads' });
}

/** Every attempt to save a file, the newest first. */
@Component({
  selector: 'app-downloads-modals',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DownloadRow, Icon, ScrollingModule, IconButton],
  host: { class: 'vm-dialog' },
  styles: `
    :host {
      height: 464px;
    }
    .vm-empty,
    cdk-virtual-scroll-viewport {
      flex: 1;
    }
    cdk-virtual-scroll-viewport {
      margin: 0 var(--vm-4) var(--vm-4);
    }
  `,
  template: `
    <header class="vm-dialog__head">
      <button appIconButton="Close" [icon]="icons.close" (click)="handle.dismiss()"></button>
      <h2 class="vm-dialog__title">Downloads</h2>
      @if (rows().length > 0) {
        <button type="button" class="vm-button vm-button--text" (click)="deleteAll()">Clear all</button>
      }
    </header>
    @if (rows().length > 0) {
      <cdk-virtual-scroll-viewport role="list" itemSize="66" minBufferPx="600" maxBufferPx="800">
        <app-download-row *cdkVirtualFor="let row of rows(); trackBy: idOf" [state]="row" />
      </cdk-virtual-scroll-viewport>
    } @else {
      <div class="vm-empty"><app-icon [icon]="icons.empty" /><strong>No downloads</strong>Files that you save appear here.</div>
    }
  `,
})
export class DownloadsModalsComponent {
  protected readonly handle = inject(OverlayHandle);
  private readonly downloads = inject(FileDownloadService);

  protected readonly icons = { close: closeOutline, empty: downloadOutline };
  protected readonly rows = computed(() => this.downloads.downloadList());
  protected readonly idOf = (_index: number, row: DownloadState) => row.id;

  protected deleteAll(): void {
    for (const row of this.rows()) this.downloads.deleteDownloadFromDb(row);
  }
}
