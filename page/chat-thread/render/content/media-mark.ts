import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import type { RelayJson } from '@core/records';
import { Icon } from '@ui/icon';
import { Name } from '@ui/name';
import { warning } from 'ionicons/icons';
import { MediaHydration } from '../media-hydration';

/** Stands for a file that is not here: it turns while the file is fetched, and warns when that has failed. */
@Component({
  selector: 'app-media-mark',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, Name],
  styles: `
    :host,
    button {
      display: grid;
      place-items: center;
      width: 38px;
      height: 38px;
      border-radius: 50%;
    }
    button {
      color: var(--vm-on-ink);
      background: var(--vm-danger-fill);
    }
    app-icon {
      margin-top: -2px;
    }
    /* Most files come from the media store, too soon for a spinner to be worth seeing. */
    .vm-spin {
      color: var(--soft);
      transition: opacity var(--vm-base) 200ms;
      @starting-style {
        opacity: 0;
      }
    }
  `,
  template: `
    @if (hydration.hasFailed(message())) {
      <button type="button" appName="Could not load. Try again" (click)="retry($event)">
        <app-icon [icon]="warning" />
      </button>
    } @else {
      <span class="vm-spin" role="progressbar" aria-label="Loading"></span>
    }
  `,
})
export class MediaMark {
  readonly message = input.required<RelayJson>();

  protected readonly hydration = inject(MediaHydration);
  protected readonly warning = warning;

  protected retry(event: Event): void {
    event.stopPropagation();
    void this.hydration.retryMedia(this.message());
  }
}
