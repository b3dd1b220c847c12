import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { MessageText } from '@core/messages/message-text';
import { DataShareService } from '@core/state/data-share.service';
import { Icon } from '@ui/icon';
import { OverlayHandle } from '@ui/overlays';
import { Tooltip } from '@ui/tooltip';
import { closeOutline } from 'ionicons/icons';
import { merge } from 'rxjs';

/** The whole of an announcement. */
@Component({
  selector: 'app-announcement-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, MessageText, Tooltip],
  host: { class: 'vm-dialog' },
  template: `
    <header class="vm-dialog__head">
      <span class="vm-dialog__title">Announcement</span>
      <button type="button" class="vm-icon-button" aria-label="Close" appTooltip="Close Modal" (click)="handle.dismiss()">
        <app-icon [icon]="closeIcon" />
      </button>
    </header>
    <div class="vm-dialog__body vm-scroll">
      <app-message-text [text]="text()" (click)="onClickAnnouncementMessage()($event)" />
    </div>
  `,
  styles:
    '.vm-dialog__body { overflow-wrap: anywhere; --inset: var(--vm-surface-2); --soft: var(--vm-text-3); --link: var(--vm-accent-text); }',
})
export class AnnouncementModalComponent {
  readonly text = input.required<string>();
  readonly onClickAnnouncementMessage = input.required<(event: MouseEvent) => void>();

  protected readonly handle = inject(OverlayHandle);
  protected readonly closeIcon = closeOutline;

  constructor() {
    const { userProfileRequested$, sendMessageRequested$ } = inject(DataShareService);
    // What a mention leads to would lie under the dialog.
    merge(userProfileRequested$, sendMessageRequested$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => void this.handle.dismiss());
  }
}
