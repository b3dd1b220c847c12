/*
 * Puts a yes-or-no question with up to two checkboxes and closes its overlay with the answer. The
 * boxes write to two signals, which are read only when "Yes" is pressed; "No" passes no data at
 * all. The caller's inputs decide which boxes appear and whether the first can be ticked.
 */
import { ChangeDetectionStrategy, Component, inject, input, linkedSignal, signal } from '@angular/core';
import { Question } from '@account/dialogs/question';
import { OverlayHandle } from '@ui/overlays';

export interface ChatDeleteChoice {
  deleteForOther: boolean;
  includeAttachments: boolean;
}

/** Asks before a message or a whole chat is deleted. Only the role "Yes" means yes; it comes with a `ChatDeleteChoice`. */
@Component({
  selector: 'app-chat-delete-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Question],
  host: { class: 'vm-dialog vm-dialog--ask' },
  template: `
    <app-question
      [heading]="title()"
      [left]="{ label: 'No', id: 'logout-no' }"
      [right]="{ label: 'Yes', id: 'logout-yes', isDestructive: true }"
      (leftPressed)="handle.dismiss(undefined, 'No')"
      (rightPressed)="handle.dismiss({ deleteForOther: deleteForOther(), includeAttachments: includeAttachments() }, 'Yes')"
    >
      @if (deleteForOtherMsg()) {
        <label class="vm-option">
          <input type="checkbox" [disabled]="!canDeleteForOther()" (change)="deleteForOther.set(!deleteForOther())" />
          {{ deleteForOtherMsg() }}?
        </label>
      }
      @if (showIncludeAttachmentsOption()) {
        <label class="vm-option">
          <input type="checkbox" [checked]="includeAttachments()" (change)="includeAttachments.set(!includeAttachments())" />
          Include attachments?
        </label>
      }
    </app-question>
  `,
})
export class ChatDeleteModalComponent {
  readonly title = input.required<string>();
  /** The option's text; without one there is no option. */
  readonly deleteForOtherMsg = input('');
  readonly canDeleteForOther = input(true);
  readonly showIncludeAttachmentsOption = input(false);

  protected readonly handle = inject<OverlayHandle<ChatDeleteChoice>>(OverlayHandle);
  /**
   * Starts unticked and stays false while its box is missing or disabled, so deleting for others
   * takes a deliberate tick.
   */
  protected readonly deleteForOther = signal(false);
  /**
   * Starts ticked when the option is offered and false when it is not, so a caller that never
   * offered it is not told to include attachments. A change of that input resets the choice.
   */
  protected readonly includeAttachments = linkedSignal(() => this.showIncludeAttachmentsOption());
}
