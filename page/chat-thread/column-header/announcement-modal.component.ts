import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { MessageText } from '@core/messages/message-text';
import { Icon } from '@ui/icon';
import { OverlayHandle } from '@ui/overlays';
import { closeOutline } from 'ionicons/icons';

/** The whole of an announcement. */
@Component({
  selector: 'app-announcement-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, MessageText],
  host: { class: 'vm-dialog' },
  template: `
    <header class="vm-dialog__head">
      <span class="vm-dialog__title">Announcement</span>
      <button type="button" class="vm-icon-button" aria-label="Close" (click)="handle.dismiss()">
        <app-icon [icon]="closeIcon" />
      </button>
    </header>
    <div class="vm-dialog__body vm-scroll"><app-message-text [text]="text()" /></div>
  `,
  styles:
    '.vm-dialog__body { overflow-wrap: anywhere; --inset: var(--vm-surface-2); --soft: var(--vm-text-3); --link: var(--vm-accent-text); }',
})
export class AnnouncementModalComponent {
  readonly text = input.required<string>();

  protected readonly handle = inject(OverlayHandle);
  protected readonly closeIcon = closeOutline;
}
