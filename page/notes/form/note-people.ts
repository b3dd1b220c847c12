import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import type { NoteContentJson } from '@core/records';
import { UserState } from '@core/state/user-state';
import { ParticipantPicker } from '@groups';
import { Avatar } from '@ui/avatar';
import { ChipPages } from './chip-pages';
import { NoteChip } from './note-chip';
import { NoteRow } from './note-row';

/** Whom a task is assigned to, and who follows a note. Somebody who is unknown here keeps their place until removed. */
@Component({
  selector: 'app-note-people',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Avatar, NoteChip, NoteRow],
  template: `
    @if (note().noteType === 'Task') {
      <app-note-row label="Assigned to">
        <app-note-chip
          placeholder="Add assignee"
          [value]="assignedToUser()?.name"
          [canChange]="true"
          (pressed)="addAssignee()"
          (removed)="changed.emit({ assignedTo: undefined })"
        >
          <app-avatar size="xs" [name]="assignedToUser()?.name" [picture]="assignedToUser()?.photo" />
        </app-note-chip>
      </app-note-row>
    }
    <app-note-row label="Followers">
      @for (follower of followers(); track follower.linkId) {
        <app-note-chip [value]="follower.name" [next]="add" (removed)="removeFollowerByLinkId(follower.linkId)">
          <app-avatar size="xs" [name]="follower.name" [picture]="follower.photo" />
        </app-note-chip>
      }
      @if (chips.hiddenCount(); as count) {
        <button type="button" class="vm-button vm-button--text vm-button--small" (click)="chips.showMore()">
          {{ count }} more
        </button>
      }
      <app-note-chip #add placeholder="Add people" (pressed)="addFollowers()" />
    </app-note-row>
  `,
})
export class NotePeople {
  readonly note = input.required<NoteContentJson>();
  readonly conversation = input.required<Conversation>();
  readonly changed = output<Partial<NoteContentJson>>();

  private readonly users = inject(UserState);
  private readonly picker = inject(ParticipantPicker);

  protected readonly chips = new ChipPages(() => this.note().followers);
  protected readonly followers = computed(() => this.chips.shown().map((linkId) => this.personOf(linkId)));
  protected readonly assignedToUser = computed(() => {
    const { assignedTo } = this.note();
    return assignedTo ? this.personOf(assignedTo) : undefined;
  });

  /** The assignee follows the task too. */
  protected async addAssignee(): Promise<void> {
    const person = await this.picker.pickPerson({ threadInfo: this.conversation() });
    if (person)
      this.changed.emit({ assignedTo: person.linkId, followers: [...new Set([...this.note().followers, person.linkId])] });
  }

  /** Only what was ticked or unticked changes: the list can't show everybody, and others may edit while it is open. */
  protected async addFollowers(): Promise<void> {
    const selectedMembers = this.note().followers.flatMap((linkId) => this.users.getUserFromState(linkId) ?? []);
    const picked = await this.picker.pickPeople({ threadInfo: this.conversation(), selectedMembers });
    if (!picked) return;
    const [before, after] = [selectedMembers, picked].map((people) => people.map(({ linkId }) => linkId));
    const added = after.filter((linkId) => !before.includes(linkId));
    const dropped = before.filter((linkId) => !after.includes(linkId));
    if (added.length === 0 && dropped.length === 0) return;
    const kept = this.note().followers.filter((linkId) => !dropped.includes(linkId));
    this.changed.emit({ followers: [...new Set([...kept, ...added])] });
  }

  protected removeFollowerByLinkId(linkId: string): void {
    this.changed.emit({ followers: this.note().followers.filter((follower) => follower !== linkId) });
  }

  private personOf(linkId: string) {
    const user = this.users.getUserFromState(linkId);
    return { linkId, name: user?.fullName || user?.serverName || 'Unknown Contact', photo: user?.photo };
  }
}
