import { ChangeDetectionStrategy, Component, inject, input, linkedSignal, signal } from '@angular/core';
import { MatCheckbox } from '@angular/material/checkbox';
import { TwoButtonsComponent } from '@account/dialogs/two-buttons.component';
import { OverlayHandle } from '@ui/overlays';

export interface ChatDeleteChoice {
  deleteForOther: boolean;
  includeAttachments: boolean;
}

/** Asks before a message or a whole chat is deleted. Only the role "Yes" means yes; it comes with a `ChatDeleteChoice`. */
@Component({
  selector: 'app-chat-delete-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [MatCheckbox, TwoButtonsComponent],
  host: { class: 'vm-dialog vm-dialog--ask' },
  styles: 'mat-checkbox { margin: 0 var(--vm-6) 0 11px; overflow-wrap: anywhere; }',
  template: `
    <header class="vm-dialog__head">
      <h2 class="vm-dialog__title">{{ title() }}</h2>
    </header>
    @if (deleteForOtherMsg()) {
      <mat-checkbox [disabled]="!canDeleteForOther()" (change)="deleteForOther.set($event.checked)">
        {{ deleteForOtherMsg() }}?
      </mat-checkbox>
    }
    @if (showIncludeAttachmentsOption()) {
      <mat-checkbox [checked]="includeAttachments()" (change)="includeAttachments.set($event.checked)">
        Include attachments?
      </mat-checkbox>
    }
    <app-two-buttons
      [left]="{ label: 'No', id: 'logout-no' }"
      [right]="{ label: 'Yes', id: 'logout-yes', isDestructive: true }"
      (leftPressed)="handle.dismiss(undefined, 'No')"
      (rightPressed)="handle.dismiss({ deleteForOther: deleteForOther(), includeAttachments: includeAttachments() }, 'Yes')"
    />
  `,
})
export class ChatDeleteModalComponent {
  readonly title = input.required<string>();
  /** The option's text; without one there is no option. */
  readonly deleteForOtherMsg = input('');
  readonly canDeleteForOther = input(true);
  readonly showIncludeAttachmentsOption = input(false);

  protected readonly handle = inject<OverlayHandle<ChatDeleteChoice>>(OverlayHandle);
  protected readonly deleteForOther = signal(false);
  protected readonly includeAttachments = linkedSignal(() => this.showIncludeAttachmentsOption());
}
