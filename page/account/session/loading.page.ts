import { ChangeDetectionStrategy, Component } from '@angular/core';

/** Stands in for every other screen while something that cannot be shown is under way, such as a logout. */
@Component({
  selector: 'app-loading',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-page' },
  template: '<div class="vm-spin" role="progressbar" aria-label="Loading"></div>',
  styles: `
    :host {
      display: grid;
      place-items: center;
    }
    .vm-spin {
      width: 48px;
      height: 48px;
      border-width: 4px;
      color: var(--vm-accent-text);
    }
  `,
})
export class LoadingPage {}
