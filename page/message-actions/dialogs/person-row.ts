import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { User } from '@core/records';
import { UserState } from '@core/state/user-state';
import { Avatar } from '@ui/avatar';

/** A person in a dialog's list. Its content stands at the end of the row. */
@Component({
  selector: 'app-person-row',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar],
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--vm-5);
      height: 48px;
      padding: 0 var(--vm-4);
      content-visibility: auto;
    }
    .name {
      margin-inline-end: auto;
    }
  `,
  template: `
    <app-avatar size="md" [name]="user().fullName" [picture]="user().photo" />
    <span class="name vm-cut" dir="auto">{{ name() }}</span>
    <ng-content />
  `,
})
export class PersonRow {
  readonly user = input.required<User>();

  private readonly users = inject(UserState);
  protected readonly name = computed(() => (this.users.isCurrentUser(this.user().id) ? 'You' : this.user().fullName));
}
