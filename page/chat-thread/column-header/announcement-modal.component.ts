import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { Icon } from '@ui/icon';
import { OverlayHandle } from '@ui/overlays';
import { closeOutline } from 'ionicons/icons';

/** The whole of an announcement. */
@Component({
  selector: 'app-announcement-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-dialog' },
  template: `
    <header class="vm-dialog__head">
      <span class="vm-dialog__title">Announcement</span>
      <button type="button" class="vm-icon-button" aria-label="Close" (click)="handle.dismiss()">
        <app-icon [icon]="closeIcon" />
      </button>
    </header>
    <div class="vm-dialog__body vm-scroll" dir="auto">{{ text() }}</div>
  `,
  styles: '.vm-dialog__body { white-space: pre-line; overflow-wrap: anywhere; }',
})
export class AnnouncementModalComponent {
  readonly text = input.required<string>();

  protected readonly handle = inject(OverlayHandle);
  protected readonly closeIcon = closeOutline;
}
