import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { FocusOnShow } from '@ui/focus-on-show';
import { IconButton } from '@ui/icon-button';
import { arrowBackOutline } from 'ionicons/icons';

/** The sheet of a page that lies over the conversation list: title, back button, and the keyboard while it is open. */
@Component({
  selector: 'app-side-page',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnShow, IconButton],
  host: {
    class: 'vm-panel vm-panel--solid',
    role: 'region',
    tabindex: '-1',
    '[attr.aria-label]': 'heading()',
    '(keydown)': 'holdKey($event)',
  },
  template: `
    <header class="vm-dialog__head">
      <button appFocusOnShow appIconButton="Back" [icon]="backIcon" (click)="back.emit()"></button>
      <h2 class="vm-dialog__title">{{ heading() }}</h2>
    </header>
    <div class="vm-panel__body vm-scroll"><ng-content /></div>
  `,
  styles: `
    :host {
      height: 100%;
    }
    header {
      min-height: var(--chat-column-header-height);
      padding: 0 var(--vm-5);
    }
  `,
})
export class SidePageComponent {
  readonly heading = input.required<string>();
  readonly back = output();
  protected readonly backIcon = arrowBackOutline;

  /** Arrows and Enter must not work the list that lies hidden beneath. */
  protected holdKey(event: KeyboardEvent): void {
    if (event.ctrlKey || event.metaKey) return;
    event.stopPropagation();
    if (event.key === 'Escape' && !event.defaultPrevented) this.back.emit();
  }
}
