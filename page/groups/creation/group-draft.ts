import { signal } from '@angular/core';
import { GroupCategory, type User } from '@core/records';

export type EnteredGroup = ReturnType<GroupDraft['entered']>;

/** What the person has entered for a group that is yet to be made. Picker and form write here, so it outlasts both. */
export class GroupDraft {
  /** The group's, however often its creation is tried. */
  readonly groupId: string = crypto.randomUUID();
  readonly members = signal<readonly User[]>([]);
  readonly groupName = signal('');
  readonly groupCategory = signal(GroupCategory.small);
  readonly photo = signal<{ picture: Blob; format: 'jpeg' } | undefined>(undefined);

  entered() {
    return {
      groupId: this.groupId,
      /** Link ids, without the own. */
      memberIds: this.members().map(({ linkId }) => linkId),
      groupName: this.groupName().trim(),
      groupCategory: this.groupCategory(),
      photo: this.photo(),
    };
  }
}
