import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { Subject } from 'rxjs';
import { LoggerService } from '@core/logging/logger.service';
import { ConversationRows } from '@relay/conversation-rows';
import { ConversationService } from '@relay/conversations/conversation.service';
import { KeyboardOwner } from '@ui/keyboard';
import { Overlays, Toasts } from '@ui/overlays';
import { GroupRequests } from '../group-requests';
import { ParticipantPicker } from '../picker/participant-picker';
import { GroupDraft } from './group-draft';
import { CREATION_FAILURE, GroupOrders } from './group-orders';
import { NewGroupComponent } from './new-group.component';

const CREATING = 'Creating group.';

/** Makes a group: asks for its people and its name, creates it, and opens it. */
@Injectable({ providedIn: 'root' })
export class GroupCreation {
  private readonly keyboard = inject(KeyboardOwner);
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly picker = inject(ParticipantPicker);
  private readonly requests = inject(GroupRequests);
  private readonly orders = inject(GroupOrders);
  private readonly conversationService = inject(ConversationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly conversations = inject(ConversationListModel);
  private readonly loggerService = inject(LoggerService);

  /** Of groups that were begun and not ordered yet, or refused. The last one comes up next. */
  private readonly drafts = new Set<GroupDraft>();

  /** A group that this desktop has made, to be opened once it is listed. */
  readonly newCreatedGroupId$ = new Subject<string>();

  /** The picker, then the form, and back again as often as the person likes. "Cancel" throws away what was entered, Escape keeps it. */
  async newGroupHandler(teamId?: string): Promise<void> {
    const draft = [...this.drafts].at(-1) ?? new GroupDraft();
    this.drafts.add(draft);
    let role: string | undefined;
    do {
      const { data: members, role: end } = await this.picker.pickFirstMembers(draft.members);
      if (end === 'cancel') this.drafts.delete(draft);
      if (!members) return;
      role = await this.openNewGroupModal(draft, teamId);
    } while (role === 'back');
  }

  private async openNewGroupModal(draft: GroupDraft, teamId?: string): Promise<string | undefined> {
    draft.groupName.update((name) => name.trim());
    const inputs = { draft, teamId, create: () => this.createGroup(draft, teamId) };
    return (await this.overlays.open(NewGroupComponent, { ariaLabel: 'New group', isForm: true, inputs }).didDismiss).role;
  }

  /** Gives the group's id once it is listed. It opens, unless the person has gone on elsewhere. None if it failed, which is said. */
  private async createGroup(draft: GroupDraft, teamId?: string): Promise<string | undefined> {
    const mayOpen = this.keyboard.claim();
    this.drafts.delete(draft);
    this.requests.tell(CREATING);
    const creation = this.orders.place(draft.entered(), teamId).finally(() => this.toasts.dismiss(CREATING));
    const groupId = await this.requests.attempt(creation, CREATION_FAILURE, 'Group created.');
    if (!groupId) {
      this.drafts.add(draft);
      return undefined;
    }
    if (mayOpen()) this.newCreatedGroupId$.next(groupId);
    await this.list(groupId);
    return groupId;
  }

  /** The group's own event lists it too; whichever comes first. */
  private async list(groupId: string): Promise<void> {
    try {
      const record = await this.conversationService.fetchGroup(groupId);
      const group = this.conversations.getConversationById(groupId) ?? this.conversationService.listGroup(record);
      // The phone has nothing older to give.
      await this.conversationRows.save(group.initOrUpdate({ id: groupId, oldestMsgSyncCompleted: true }));
    } catch (error) {
      this.loggerService.error('GroupCreation: the new group was not fetched', groupId, error);
    }
  }
}
