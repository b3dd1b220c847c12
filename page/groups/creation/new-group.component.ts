import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal, type OnDestroy, signal } from '@angular/core';
import { arrowBackOutline } from 'ionicons/icons';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { AlertType, GROUP_CAPACITY_TEXT } from '@account/dialogs/alert-type';
import { GROUP_TEXT_LIMITS, GroupCategory, SMALL_GROUP_CAPACITY, type User } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { OverlayHandle } from '@ui/overlays';
import { IconButton } from '@ui/icon-button';
import { PeopleList } from '../people/people-list';
import { PhotoChooser } from '../photo/photo-chooser';
import { TeamChip } from '../team-chip';
import { type GroupCreateRequest, GroupCreation } from './group-creation';

export type GroupDraft = Pick<GroupCreateRequest, 'groupName' | 'photo' | 'groupCategory'>;

/** The last step of making a group; `GroupCreation` then makes it, or keeps what was entered. */
@Component({
  selector: 'new-group',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [PeopleList, PhotoChooser, TeamChip, IconButton],
  host: { class: 'vm-dialog', '(keydown.enter)': 'onKeydownEnter($event)' },
  templateUrl: './new-group.component.html',
  styleUrl: './new-group.component.css',
})
export class NewGroupComponent implements OnDestroy {
  readonly members = input.required<readonly User[]>();
  readonly teamId = input<string>();
  readonly draft = input<GroupDraft>();

  private readonly overlay = inject(OverlayHandle);
  private readonly groupCreation = inject(GroupCreation);
  private readonly dialogs = inject(AccountDialogs);
  private readonly dataShareService = inject(DataShareService);
  private isSent = false;

  protected readonly backIcon = arrowBackOutline;
  protected readonly groupNameMaxLength = GROUP_TEXT_LIMITS.group_name;
  protected readonly capacityText = GROUP_CAPACITY_TEXT;

  protected readonly groupName = linkedSignal(() => this.draft()?.groupName ?? '');
  protected readonly photo = linkedSignal(() => this.draft()?.photo);
  protected readonly unlimitedParticipants = linkedSignal(() => this.draft()?.groupCategory === GroupCategory.large);
  protected readonly isNameTouched = signal(false);

  protected readonly sections = computed(() => [{ people: this.members() }]);
  protected readonly lacksName = computed(() => !this.groupName().trim());
  /** The owner takes one of the places. */
  protected readonly isOverCapacity = computed(
    () => !this.unlimitedParticipants() && this.members().length >= SMALL_GROUP_CAPACITY,
  );
  protected readonly showCreateBtn = computed(() => !this.lacksName() && !this.isOverCapacity());

  ngOnDestroy(): void {
    this.groupCreation.keepDraft(this.entered());
  }

  protected onUnlimitedToggleChange(): void {
    this.unlimitedParticipants.update((isOn) => !isOn);
    if (this.isOverCapacity()) void this.dialogs.alert(AlertType.groupCapacity);
  }

  /** On a button, Enter presses that button. */
  protected onKeydownEnter(event: Event): void {
    const { target, repeat, isComposing } = event as KeyboardEvent;
    if (target instanceof HTMLButtonElement || repeat || isComposing) return;
    event.preventDefault();
    void this.createGroupEmit();
  }

  /** The form keeps the keyboard until the group opens: a second Enter would press whatever the keyboard returned to. */
  protected async createGroupEmit(): Promise<void> {
    this.isNameTouched.set(true);
    if (this.isSent || !this.showCreateBtn()) return;
    this.isSent = true;
    const memberIds = this.members().map(({ linkId }) => linkId);
    const conversationId = await this.groupCreation.createGroup({ ...this.entered(), memberIds, teamId: this.teamId() });
    this.isSent = !!conversationId;
    if (conversationId && (await this.overlay.dismiss()))
      this.dataShareService.chatThreadComposerFocusRequest$.next({ conversationId, reason: 'group-created' });
  }

  protected goBack(): void {
    void this.overlay.dismiss(undefined, 'back');
  }

  private entered(): GroupDraft {
    const groupCategory = this.unlimitedParticipants() ? GroupCategory.large : GroupCategory.small;
    return { groupName: this.groupName().trim(), photo: this.photo(), groupCategory };
  }
}
