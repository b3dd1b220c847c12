import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { Icon } from '@ui/icon';
import { closeOutline } from 'ionicons/icons';

/** The line above the editor that says what is being written, and ends it. */
@Component({
  selector: 'app-composer-banner',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'vm-composer__banner' },
  template: `
    <app-icon class="vm-icon--sm" [icon]="icon()" />
    <span class="vm-spacer vm-cut" role="status">{{ text() }}</span>
    <button type="button" class="vm-button vm-button--small vm-button--text" (click)="cancelled.emit()">
      <app-icon class="vm-icon--sm" [icon]="closeIcon" />Cancel
    </button>
  `,
})
export class ComposerBanner {
  readonly icon = input.required<string>();
  readonly text = input.required<string>();
  readonly cancelled = output();

  protected readonly closeIcon = closeOutline;
}
