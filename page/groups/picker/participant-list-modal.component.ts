import { ChangeDetectionStrategy, Component, computed, effect, inject, input, signal, untracked, viewChild } from '@angular/core';
import { checkmarkOutline, closeOutline, peopleOutline, videocamOutline } from 'ionicons/icons';
import type { Conversation } from '@core/conversations/conversation';
import type { User } from '@core/records';
import { Icon } from '@ui/icon';
import { OverlayHandle } from '@ui/overlays';
import { SearchField } from '@ui/search-field';
import { DirectoryEntries } from '../contacts/directory-entries';
import { DirectoryRow } from '../contacts/directory-row';
import { GrowingList } from './growing-list';
import { PickerKeys } from './picker-keys';

/** Asks whom of a group to call. It closes with those people, or with none for a meeting that is open to the whole group. */
@Component({
  selector: 'participant-list-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DirectoryRow, GrowingList, Icon, SearchField],
  hostDirectives: [PickerKeys],
  host: { class: 'vm-dialog vm-dialog--picker' },
  templateUrl: './participant-list-modal.component.html',
  styles: `
    #selected-participants {
      display: flex;
      flex: none;
      align-items: center;
      gap: var(--vm-2);
      height: 40px;
      padding-inline: var(--vm-4);
    }
    .above-list {
      padding-inline: var(--vm-4);
    }
    .select-all,
    .vm-row__side {
      display: flex;
      align-items: center;
      gap: var(--vm-4);
      font: var(--vm-type-caption);
      color: var(--vm-text-2);
    }
    .select-all {
      height: 24px;
      margin-inline-start: auto;
      border-radius: var(--vm-r-sm);
    }
  `,
})
export class ParticipantListModalComponent {
  /** In the order in which they are shown. */
  readonly members = input.required<readonly User[]>();
  readonly threadInfo = input.required<Conversation>();

  protected readonly overlay = inject<OverlayHandle<User[]>>(OverlayHandle);
  protected readonly entries = inject(DirectoryEntries);
  private readonly searchField = viewChild.required(SearchField);
  private readonly selectedIds = signal<readonly string[]>([]);

  protected readonly icons = { checkmarkOutline, closeOutline, peopleOutline, videocamOutline };
  protected readonly searchText = signal('');

  protected readonly filteredMembers = computed(() => {
    const text = this.searchText().trim().toLowerCase();
    return this.members().filter(({ fullName }) => fullName?.toLowerCase().includes(text));
  });

  /** In the order of their choosing; whoever leaves the group drops out. */
  protected readonly selectedParticipantsList = computed(() => {
    const members = new Map(this.members().map((member) => [member.id, member]));
    return this.selectedIds().flatMap((id) => members.get(id) ?? []);
  });
  protected readonly areAllSelected = computed(() => this.selectedParticipantsList().length === this.members().length);

  constructor() {
    effect(() => {
      if (this.threadInfo().hasLeftGroup) untracked(() => void this.overlay.dismiss());
    });
  }

  protected isSelected({ id }: User): boolean {
    return this.selectedIds().includes(id);
  }

  protected roleOf({ linkId }: User): string {
    const { groupOwner, groupAdmins } = this.threadInfo();
    if (groupOwner === linkId) return 'Owner';
    return groupAdmins?.includes(linkId) ? 'Admin' : '';
  }

  protected toggle({ id }: User): void {
    this.selectedIds.update((ids) => (ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]));
  }

  protected toggleAll(): void {
    this.selectedIds.set(this.areAllSelected() ? [] : this.members().map(({ id }) => id));
  }

  protected removeChip(member: User): void {
    this.toggle(member);
    this.searchField().focus();
  }
}
