import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  type OnDestroy,
  type OnInit,
  untracked,
  type WritableSignal,
} from '@angular/core';
import { isSmallGroup } from '@core/conversations/conversation-records';
import { UserState } from '@core/state/user-state';
import { sortedBy, sortedByName } from '@core/utils/lists';
import { found } from '@core/utils/search-text';
import { closeOutline, peopleOutline } from 'ionicons/icons';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { AlertType } from '@account/dialogs/alert-type';
import { UserService } from '@account/directory/user.service';
import type { Conversation } from '@core/conversations/conversation';
import { canManageGroup, SMALL_GROUP_CAPACITY, type User } from '@core/records';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { OverlayHandle } from '@ui/overlays';
import { SearchField } from '@ui/search-field';
import { PeopleDialog } from '../people/people-dialog';
import { PeopleList } from '../people/people-list';
import { PeopleSelection } from '../people/people-selection';
import { SelectedPeople } from '../people/selected-people';

/** Asks whom to put into a group, and closes with those people. */
@Component({
  selector: 'app-add-participants-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [Icon, PeopleList, SearchField, SelectedPeople, IconButton],
  templateUrl: './add-participants-modal.component.html',
})
export class AddParticipantsModalComponent extends PeopleDialog implements OnInit, OnDestroy {
  readonly heading = input.required<string>();
  /** None for a group that is yet to be made. */
  readonly threadInfo = input<Conversation>();
  /** Who is ticked at first, and in the end, however that comes. */
  readonly selectedMembers = input<WritableSignal<readonly User[]>>();

  protected readonly overlay = inject<OverlayHandle<readonly User[]>>(OverlayHandle);
  private readonly userService = inject(UserService);
  private readonly dialogs = inject(AccountDialogs);
  private readonly users = inject(UserState);

  protected readonly icons = { closeOutline, peopleOutline };

  private readonly candidates = computed(() => {
    const group = this.threadInfo();
    const unfit = new Set([...(group?.membersLinkIds ?? []), ...(group?.banned ?? [])]);
    const people = this.userService
      .getOnlyLinkedUsersInfoListFromUserState(false)
      .filter(({ linkId, hasInContact, isSignedUp }) => (hasInContact || isSignedUp) && !unfit.has(linkId));
    const knownFirst = sortedBy(sortedByName(people), ({ hasInContact }) => Number(!hasInContact));
    return new Map(knownFirst.map((person) => [person.linkId, person]));
  });

  protected readonly matches = computed(() =>
    found(
      [...this.candidates().values()],
      this.searchText().trim(),
      ({ fullName }) => [fullName],
      ({ hasInContact }) => !!hasInContact,
    ),
  );
  protected readonly sections = computed(() => {
    const heading = this.threadInfo() ? 'All Chats' : 'All Contacts';
    const known = { heading, people: this.matches().filter(({ hasInContact }) => hasInContact) };
    const others = { heading: 'Group Contacts', people: this.matches().filter(({ hasInContact }) => !hasInContact) };
    return this.matches().at(0)?.hasInContact ? [known, others] : [others, known];
  });
  protected readonly selection = new PeopleSelection(({ linkId }) => this.candidates().get(linkId));

  constructor() {
    super();
    effect(() => {
      const group = this.threadInfo();
      const mayAdd = !group || (!group.hasLeftGroup && canManageGroup(group, this.users.getCurrentUserLinkId()));
      if (!mayAdd) untracked(() => void this.overlay.dismiss());
    });
  }

  ngOnInit(): void {
    this.selection.set(this.selectedMembers()?.() ?? []);
  }

  ngOnDestroy(): void {
    this.selectedMembers()?.set(this.selection.people());
  }

  protected confirm(): void {
    const [group, people] = [this.threadInfo(), this.selection.people()];
    const size = people.length + (group?.memberCount ?? group?.membersLinkIds.length ?? 0);
    const isTooMany = group && isSmallGroup(group.groupCategory) && size > SMALL_GROUP_CAPACITY;
    void (isTooMany ? this.dialogs.alert(AlertType.groupCapacity) : this.overlay.dismiss(people));
  }
}
