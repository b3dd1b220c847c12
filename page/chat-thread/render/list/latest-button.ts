import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import { Icon } from '@ui/icon';
import { arrowDownOutline, arrowUpOutline } from 'ionicons/icons';

/** Leads to the unread or the newest messages. */
@Component({
  selector: 'app-latest-button',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon],
  host: { class: 'scroll-to-bottom-button' },
  template: `
    <button type="button" class="latest-messages-button" (click)="pressed.emit()">
      <app-icon class="vm-icon--sm" [icon]="arrows[direction()]" />
      <span [class.latest-messages-button__label--badge]="count() > 0">{{ label() }}</span>
    </button>
  `,
})
export class LatestButton {
  /** Unread messages. */
  readonly count = input.required<number>();
  readonly direction = input.required<'up' | 'down'>();
  readonly pressed = output();

  protected readonly arrows = { up: arrowUpOutline, down: arrowDownOutline };
  protected readonly label = computed(() => {
    const count = this.count();
    if (count === 0) return 'Latest messages';
    return count === 1 ? '1 New message' : `${count > 9 ? '9+' : count} New messages`;
  });
}
