import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  untracked,
  viewChild,
} from '@angular/core';
import { UserState } from '@core/state/user-state';
import {
  copyOutline,
  exitOutline,
  infiniteOutline,
  lockClosedOutline,
  personAddOutline,
  searchOutline,
  trashOutline,
} from 'ionicons/icons';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { UserService } from '@account/directory/user.service';
import type { Conversation } from '@core/conversations/conversation';
import { environment } from '@core/environment';
import { MessageText } from '@core/messages/message-text';
import { canManageGroup, GROUP_TEXT_LIMITS, GroupCategory } from '@core/records';
import { Avatar } from '@ui/avatar';
import { EditableText } from '@ui/editable-text/editable-text';
import { isInTextEntry } from '@ui/keyboard';
import { FocusOnShow } from '@ui/focus-on-show';
import { Icon } from '@ui/icon';
import { Tooltip } from '@ui/tooltip';
import { GroupRequests } from '../group-requests';
import { GroupMembers } from '../members/group-members';
import { MemberMenu } from '../members/member-menu';
import { People } from '../people/people';
import { PeopleList } from '../people/people-list';
import { GroupPhotos } from '../photo/group-photos';
import type { CroppedImage } from '../photo/image-cropper-modal.component';
import { PhotoChooser } from '../photo/photo-chooser';
import { ParticipantPicker } from '../picker/participant-picker';
import { TeamChip } from '../team-chip';
import { GroupDescription } from './group-description';
import { GroupSettings, type GroupText } from './group-settings';
import { GroupSwitches } from './group-switches';

const KIND_NOTES: Partial<Record<GroupCategory, string>> = {
  [GroupCategory.large]: 'Freedom to chat with unlimited participants',
  [GroupCategory.small]: 'Chat with limited participants using end-to-end encryption',
};

/** All about a group, and for its owner and admins the means to change it. Whoever has left sees photo and name only. */
@Component({
  selector: 'group-info',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    Avatar,
    EditableText,
    GroupDescription,
    GroupSwitches,
    Icon,
    MessageText,
    PeopleList,
    PhotoChooser,
    TeamChip,
    Tooltip,
  ],
  providers: [MemberMenu],
  hostDirectives: [FocusOnShow],
  host: { tabindex: '-1', '(keydown.arrowdown)': 'enterMembers($event)' },
  templateUrl: './group-info.component.html',
  styleUrls: ['./info.css', './group-info.component.css'],
})
export class GroupInfoComponent {
  readonly threadInfo = input.required<Conversation>();
  readonly deleteGroupChat = output();

  protected readonly groupMembers = inject(GroupMembers);
  protected readonly memberMenu = inject(MemberMenu);
  protected readonly picker = inject(ParticipantPicker);
  private readonly people = inject(People);
  private readonly photos = inject(GroupPhotos);
  protected readonly settings = inject(GroupSettings);
  private readonly dialogs = inject(AccountDialogs);
  private readonly requests = inject(GroupRequests);
  private readonly userService = inject(UserService);
  private readonly users = inject(UserState);
  private readonly memberList = viewChild<PeopleList>('memberList');
  private readonly addButton = viewChild<ElementRef<HTMLElement>>('addButton');

  protected readonly icons = {
    copyOutline,
    exitOutline,
    infiniteOutline,
    lockClosedOutline,
    personAddOutline,
    searchOutline,
    trashOutline,
  };
  protected readonly limits = GROUP_TEXT_LIMITS;

  protected readonly currentUserInGroup = computed(() => !this.threadInfo().hasLeftGroup);
  protected readonly currentUserAdminOrOwner = computed(
    () => this.currentUserInGroup() && canManageGroup(this.threadInfo(), this.users.getCurrentUserLinkId()),
  );
  protected readonly members = computed(() => [{ people: this.people.membersOf(this.threadInfo()) }]);
  protected readonly bannedMembers = computed(() => [{ people: this.people.bannedFrom(this.threadInfo()) }]);
  protected readonly isUnlimited = computed(() => this.threadInfo().groupCategory === GroupCategory.large);
  protected readonly kindNote = computed(() => KIND_NOTES[this.threadInfo().groupCategory ?? GroupCategory.voip]);
  protected readonly inviteLink = computed(
    () => this.threadInfo().shareUrl && environment.appBaseUrl + this.threadInfo().shareUrl,
  );

  /** The photo just cropped, until the group has a newer one. */
  protected readonly selectedImage = linkedSignal<string | undefined, CroppedImage | undefined>({
    source: computed(() => this.threadInfo().avatar),
    computation: () => undefined,
  });

  protected readonly acceptsName = (name: string): boolean => {
    if (!name) this.requests.tell('Please provide group name');
    return !!name;
  };

  constructor() {
    inject(DestroyRef).onDestroy(() => this.picker.closeFor(this.threadInfo()));

    // Only members are fetched with their group, and a ban on somebody unknown could not be lifted.
    const banned = computed(() => (this.currentUserAdminOrOwner() ? this.threadInfo().banned : undefined));
    effect(() => {
      for (const linkId of banned() ?? []) untracked(() => void this.userService.getUserDetails(linkId));
    });
  }

  protected handleCroppedImage(crop: CroppedImage | undefined): void {
    this.selectedImage.set(crop);
    if (crop) void this.photos.handleGroupImageUpload(this.threadInfo().id, crop);
  }

  /** A text that is refused comes back into its field. */
  protected async save(name: GroupText, text: string, field: EditableText): Promise<void> {
    if (!(await this.settings.changeText(this.threadInfo(), name, text))) field.giveBack(text);
  }

  protected async offerToSave(name: GroupText, text: string): Promise<void> {
    const group = this.threadInfo();
    if (await this.dialogs.offerToSave(name.replace('_', ' '))) await this.settings.changeText(group, name, text);
  }

  protected async onCopyClick(link: string): Promise<void> {
    const copying = navigator.clipboard.writeText(link).then(() => ({ success: true }));
    await this.requests.attempt(copying, 'Could not copy the link', 'Link copied to clipboard');
  }

  protected async openAddParticipantsModal(): Promise<void> {
    const group = this.threadInfo();
    const people = await this.picker.pickNewMembers(group);
    const linkIds = people?.map(({ linkId }) => linkId);
    if (linkIds) await this.groupMembers.addAndReport(group, linkIds);
  }

  protected focusAddButton(): void {
    this.addButton()?.nativeElement.focus();
  }

  /** ArrowDown leads to "Add Participants", and from there into the list. */
  protected enterMembers(event: Event): void {
    if (event.defaultPrevented || isInTextEntry(event)) return;
    event.preventDefault();
    const addButton = this.addButton()?.nativeElement;
    if (addButton && event.target !== addButton) addButton.focus();
    else this.memberList()?.focus();
  }
}
