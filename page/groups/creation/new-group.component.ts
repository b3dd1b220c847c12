import {
  afterNextRender,
  ApplicationRef,
  ChangeDetectionStrategy,
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { arrowBackOutline } from 'ionicons/icons';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { AlertType, GROUP_CAPACITY_TEXT } from '@account/dialogs/alert-type';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import { GROUP_TEXT_LIMITS, GroupCategory, SMALL_GROUP_CAPACITY } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { Drafts, type MessageDraft } from '@db/drafts';
import { OutgoingMessages } from '@relay/outgoing/outgoing-messages';
import { FocusOnShow } from '@ui/focus-on-show';
import { KeyboardOwner } from '@ui/keyboard';
import { OverlayHandle } from '@ui/overlays';
import { IconButton } from '@ui/icon-button';
import { PeopleList } from '../people/people-list';
import { PhotoChooser } from '../photo/photo-chooser';
import { TeamChip } from '../team-chip';
import type { GroupDraft } from './group-draft';

/** The last step of making a group. */
@Component({
  selector: 'new-group',
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FocusOnShow, PeopleList, PhotoChooser, TeamChip, IconButton],
  host: { class: 'vm-dialog', '(keydown.enter)': 'onKeydownEnter($event)' },
  templateUrl: './new-group.component.html',
  styleUrl: './new-group.component.css',
})
export class NewGroupComponent {
  readonly draft = input.required<GroupDraft>();
  readonly teamId = input<string>();
  /** Gives the id of the group once it is open, none if it could not be made. */
  readonly create = input.required<() => Promise<string | undefined>>();

  private readonly overlay = inject(OverlayHandle);
  private readonly application = inject(ApplicationRef);
  private readonly dialogs = inject(AccountDialogs);
  private readonly dataShareService = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly outgoing = inject(OutgoingMessages);
  private readonly loggerService = inject(LoggerService);
  private readonly drafts = inject(Drafts);
  private readonly keyboard = inject(KeyboardOwner);
  private readonly nameField = viewChild.required<ElementRef<HTMLElement>>('name');

  protected readonly backIcon = arrowBackOutline;
  protected readonly groupNameMaxLength = GROUP_TEXT_LIMITS.group_name;
  protected readonly capacityText = GROUP_CAPACITY_TEXT;

  protected readonly unlimitedParticipants = computed(() => this.draft().groupCategory() === GroupCategory.large);
  protected readonly isNameTouched = signal(false);
  protected readonly isSent = signal(false);
  /** Written to the group's people before it stands: its draft from the first letter on, which also outlasts the program. */
  protected readonly firstWords = computed(() => this.drafts.getMsgDraftFromMap(this.draft().groupId));

  protected readonly sections = computed(() => [{ people: this.draft().members() }]);
  protected readonly lacksName = computed(() => !this.draft().groupName().trim());
  /** The owner takes one of the places. */
  protected readonly isOverCapacity = computed(
    () => !this.unlimitedParticipants() && this.draft().members().length >= SMALL_GROUP_CAPACITY,
  );
  protected readonly showCreateBtn = computed(() => !this.lacksName() && !this.isOverCapacity());

  protected onUnlimitedToggleChange(): void {
    this.draft().groupCategory.set(this.unlimitedParticipants() ? GroupCategory.small : GroupCategory.large);
    if (this.isOverCapacity()) void this.dialogs.alert(AlertType.groupCapacity);
  }

  /** On a button, Enter presses that button, and in an input method it ends the word. */
  protected onKeydownEnter(event: Event): void {
    const { target, repeat, isComposing } = event as KeyboardEvent;
    if (target instanceof HTMLButtonElement || repeat || isComposing) return;
    event.preventDefault();
    void this.createGroupEmit();
  }

  /** What is typed until the group opens is meant for its people, and waits in a field of its own. */
  protected async createGroupEmit(): Promise<void> {
    this.isNameTouched.set(true);
    if (this.isSent() || !this.showCreateBtn()) return;
    this.isSent.set(true);
    this.keyboard.bringUpDraft();
    const stillWaits = this.keyboard.claim();
    const conversationId = await this.create()();
    if (conversationId)
      return void afterNextRender(() => void this.goOnIn(conversationId, stillWaits), { injector: this.application.injector });
    // Whoever is writing to the group would go on in its name.
    await this.keyboard.pause();
    this.isSent.set(false);
    this.nameField().nativeElement.focus();
  }

  /** The group's composer may be there already. */
  protected keepFirstWords(changes: Partial<MessageDraft>): void {
    const { groupId } = this.draft();
    this.drafts.setDraft(groupId, changes);
    this.drafts.replaced$.next(groupId);
  }

  /** Enter does what it does in a chat. Whoever holds it has ordered the group with it. */
  protected endMessage(event: Event, field: HTMLTextAreaElement): void {
    const { repeat, isComposing } = event as KeyboardEvent;
    if (isComposing) return;
    event.preventDefault();
    if (repeat || !field.value.trim()) return;
    // At once, since the next word may be composed without a key.
    field.value = '';
    const { ended, msg } = this.firstWords();
    this.keepFirstWords({ ended: [...ended, msg], msg: '' });
  }

  /** Whoever has closed the form may be writing in the group already: that text stays, and the ended messages leave beside it. */
  private async goOnIn(conversationId: string, stillWaits: () => boolean): Promise<void> {
    await this.sendEnded(conversationId).catch((error) =>
      this.loggerService.error('NewGroup: the first words were not sent', conversationId, error),
    );
    if (stillWaits()) this.keyboard.claim();
    const isWaitedFor = await this.overlay.dismiss();
    // The draft lacks what is being written in the group right now.
    if (!isWaitedFor) await this.keyboard.pause();
    const { ended, msg } = this.firstWords();
    // What can't be sent goes back into the text.
    if (ended.length > 0) this.keepFirstWords({ ended: [], msg: [...ended, msg].join('\n') });
    // A team's group may have been given another id.
    this.drafts.move(this.draft().groupId, conversationId);
    if (isWaitedFor) this.dataShareService.chatThreadComposerFocusRequest$.next({ conversationId, reason: 'group-created' });
  }

  /** Each leaves the stored draft in the step that stores it as sent, or the end of the program could bring it back. */
  private async sendEnded(conversationId: string): Promise<void> {
    const [group, { groupId }] = [this.conversations.getConversationById(conversationId), this.draft()];
    while (group && this.firstWords().ended.length > 0) {
      const [text, ...ended] = this.firstWords().ended;
      const sending = this.outgoing.sendText(group, text.trim(), { draftId: groupId });
      this.drafts.setDraft(groupId, { ended }, sending);
      await sending.catch((error: unknown) => {
        this.drafts.setDraft(groupId, { ended: [text, ...this.firstWords().ended] });
        throw error;
      });
    }
  }

  protected goBack(): void {
    void this.overlay.dismiss(undefined, 'back');
  }
}
