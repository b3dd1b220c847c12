/*
 * Lists people in a dialog and, depending on the mode, either closes with those picked or opens
 * the options of the person pressed. The people come from a function that is read inside a
 * computed, so the list changes while the dialog is open. They pass through a map by link id,
 * which leaves one entry per person, and then through the search text into a single section. The
 * selection looks people up among all those offered, not just those the search has left in view.
 * The dialog also dismisses itself, without data, when the group is no longer the user's to look
 * at.
 */
import { ChangeDetectionStrategy, Component, computed, effect, inject, input, type OnInit, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { UserState } from '@core/state/user-state';
import { found } from '@core/utils/search-text';
import { closeOutline, peopleOutline, videocamOutline } from 'ionicons/icons';
import type { Conversation } from '@core/conversations/conversation';
import { canManageGroup, type User } from '@core/records';
import { Icon } from '@ui/icon';
import { IconButton } from '@ui/icon-button';
import { OverlayHandle } from '@ui/overlays';
import { SearchField } from '@ui/search-field';
import { MemberMenu } from '../members/member-menu';
import { CheckMark } from '../people/check-mark';
import { PeopleDialog } from '../people/people-dialog';
import { PeopleList, type PersonPress } from '../people/people-list';
import { PeopleSelection } from '../people/people-selection';
import { SelectedPeople } from '../people/selected-people';

/** The first three close with the people picked; in the others a row opens that person's options. */
export type ParticipantListMode = 'call' | 'several' | 'one' | 'members' | 'banned';

/** A searchable list of people. `ParticipantPicker` opens it. */
@Component({
  selector: 'participant-list-modal',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [CheckMark, Icon, PeopleList, SearchField, SelectedPeople, IconButton],
  providers: [MemberMenu],
  templateUrl: './participant-list-modal.component.html',
  styles: `
    .above-list {
      padding-inline: var(--vm-4);
    }
    .select-all {
      display: flex;
      align-items: center;
      gap: var(--vm-4);
      height: 24px;
      margin-inline-start: auto;
      border-radius: var(--vm-r-sm);
      font: var(--vm-type-caption);
      color: var(--vm-text-2);
    }
  `,
})
export class ParticipantListModalComponent extends PeopleDialog implements OnInit {
  readonly mode = input.required<ParticipantListMode>();
  /** Read as a signal, so that the list follows its source. In the order in which they are shown. */
  readonly members = input.required<() => readonly User[]>();
  readonly threadInfo = input<Conversation | null>();
  readonly selectedMembers = input([], { transform: (people: readonly User[] | undefined) => people ?? [] });

  protected readonly overlay = inject<OverlayHandle<readonly User[]>>(OverlayHandle);
  private readonly memberMenu = inject(MemberMenu);
  private readonly users = inject(UserState);

  protected readonly icons = { closeOutline, peopleOutline, videocamOutline };
  /**
   * In these modes a press ticks a person and the dialog stays open; in the other three a press
   * acts at once.
   */
  protected readonly canTick = computed(() => this.mode() === 'call' || this.mode() === 'several');

  /**
   * With several to pick, nothing is hidden, so oneself is offered; in every other mode the user's
   * own link id is filtered out. Keying by link id merges the accounts of one person: if al and
   * al-desktop both have the link id al, one entry remains, in the place of the first and with the
   * record of the last. The record held in the user state is preferred to the one passed in.
   */
  protected readonly offered = computed(() => {
    const hiddenLinkId = this.mode() === 'several' ? undefined : this.users.getCurrentUserLinkId();
    const people = this.members()().filter(({ linkId }) => linkId !== hiddenLinkId);
    return new Map(people.map((person) => [person.linkId, this.users.getUserFromState(person.id) ?? person]));
  });
  protected readonly sections = computed(() => [
    { people: found([...this.offered().values()], this.searchText().trim(), ({ fullName }) => [fullName]) },
  ]);

  /**
   * Turns a ticked link id back into a person. The second lookup serves people who were selected
   * beforehand but are not among those offered; an id found in neither place gives undefined.
   */
  protected readonly selection = new PeopleSelection(
    ({ linkId }) => this.offered().get(linkId) ?? this.selectedMembers().find((person) => person.linkId === linkId),
  );
  /**
   * Compares against everybody offered, whatever the search shows. With nobody offered it is true,
   * as `every` is for an empty list.
   */
  protected readonly isAllParticipantsChecked = computed(() =>
    [...this.offered().keys()].every((linkId) => this.selection.linkIds().has(linkId)),
  );

  constructor() {
    super();
    // `takeUntilDestroyed` without an argument needs an injection context, which is why the
    // subscription is made in the constructor.
    this.memberMenu.leavingForChat$.pipe(takeUntilDestroyed()).subscribe(() => void this.overlay.dismiss());
    // Runs again when the group or the mode changes, so it covers a group left before opening as
    // well as one left later. The dismissal is untracked, so that signals read while closing don't
    // become dependencies of this effect.
    effect(() => {
      const group = this.threadInfo();
      const isBarred = this.mode() === 'banned' && !canManageGroup(group, this.users.getCurrentUserLinkId());
      if (group?.hasLeftGroup || isBarred) untracked(() => void this.overlay.dismiss());
    });
  }

  /**
   * Required inputs can't be read in the constructor, so the first ticks are set here. This
   * happens once: a later change of the input doesn't overwrite what the user has ticked.
   */
  ngOnInit(): void {
    this.selection.set(this.selectedMembers());
  }

  /**
   * A single pick is still answered as a list of one, because the handle's data is a list in every
   * mode. The member and ban lists need a group for their options; without one a press does
   * nothing.
   */
  protected onParticipantClick(press: PersonPress): void {
    const group = this.threadInfo();
    if (this.canTick()) this.selection.toggle(press.person);
    else if (this.mode() === 'one') void this.overlay.dismiss([press.person]);
    else if (group) void this.memberMenu.onParticipantClick(group, press, this.mode() === 'banned');
  }

  /**
   * Sets the selection anew instead of adding to it: everybody offered, including those the search
   * hides, or nobody if all were ticked already.
   */
  protected onAllParticipantClick(): void {
    this.selection.set(this.isAllParticipantsChecked() ? [] : [...this.offered().values()]);
  }
}
