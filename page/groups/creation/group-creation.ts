import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { UserState } from '@core/state/user-state';
import { firstValueFrom, Subject } from 'rxjs';
import { ChatService, type NewGroup } from '@account/directory/chat.service';
import { LoggerService } from '@core/logging/logger.service';
import { ConversationRows } from '@relay/conversation-rows';
import { ConversationService } from '@relay/conversations/conversation.service';
import { Overlays, Toasts } from '@ui/overlays';
import { GroupRequests } from '../group-requests';
import { GroupMembers } from '../members/group-members';
import { GroupPhotos, PHOTO_FAILURE } from '../photo/group-photos';
import { ParticipantPicker } from '../picker/participant-picker';
import { type EnteredGroup, GroupDraft } from './group-draft';
import { NewGroupComponent } from './new-group.component';

const CREATING = 'Creating group.';

/** Makes a group: asks for its people and its name, creates it, and opens it. */
@Injectable({ providedIn: 'root' })
export class GroupCreation {
  private readonly overlays = inject(Overlays);
  private readonly toasts = inject(Toasts);
  private readonly picker = inject(ParticipantPicker);
  private readonly requests = inject(GroupRequests);
  private readonly members = inject(GroupMembers);
  private readonly photos = inject(GroupPhotos);
  private readonly chatService = inject(ChatService);
  private readonly conversationService = inject(ConversationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly loggerService = inject(LoggerService);

  private draft = new GroupDraft();

  /** A group that this desktop has made, to be opened once it is listed. */
  readonly newCreatedGroupId$ = new Subject<string>();

  /** The picker, then the form, and back again as often as the person likes. "Cancel" throws away what was entered, Escape keeps it. */
  async newGroupHandler(teamId?: string): Promise<void> {
    let role: string | undefined;
    do {
      const { data: members, role: end } = await this.picker.pickFirstMembers(this.draft.members);
      if (end === 'cancel') this.draft = new GroupDraft();
      if (!members) return;
      role = await this.openNewGroupModal(teamId);
    } while (role === 'back');
  }

  private async openNewGroupModal(teamId?: string): Promise<string | undefined> {
    this.draft.groupName.update((name) => name.trim());
    const inputs = { draft: this.draft, teamId, create: () => this.createGroup(teamId) };
    return (await this.overlays.open(NewGroupComponent, { ariaLabel: 'New group', isForm: true, inputs }).didDismiss).role;
  }

  /** Gives the group's id once it is listed, and so opens; its members and photo follow. None if it failed, which is said. */
  private async createGroup(teamId?: string): Promise<string | undefined> {
    const request = { ...this.draft.entered(), teamId };
    this.requests.tell(CREATING);
    const creation = this.send(request).finally(() => this.toasts.dismiss(CREATING));
    const groupId = await this.requests.attempt(creation, 'Group creation failed.', 'Group created.');
    if (!groupId) return undefined;
    this.draft = new GroupDraft();
    this.newCreatedGroupId$.next(groupId);
    void this.addGroupMembers(groupId, request);
    void this.setPhoto(groupId, request);
    await this.list(groupId);
    return groupId;
  }

  /** The answer's `success` is the new group's id. */
  private async send({ groupName, groupCategory, teamId }: EnteredGroup & { teamId?: string }): Promise<{ success?: string }> {
    const body: NewGroup = {
      group_id: crypto.randomUUID(),
      group_admin: this.users.getCurrentUserLinkId(),
      group_name: groupName,
      photo: '',
      group_category: groupCategory,
    };
    if (!teamId) return { success: (await firstValueFrom(this.chatService.createGroupV2(body))).success && body.group_id };
    const answer = await firstValueFrom(
      this.chatService.createGroupForTeam({ groups: [{ ...body, group_type: 'private' }] }, teamId),
    );
    return { success: answer.success?.added_groups[0]?.group_id };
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

  private async addGroupMembers(groupId: string, { memberIds }: EnteredGroup): Promise<void> {
    this.members.reportNotAdded(memberIds.length - (await this.members.add(groupId, memberIds)));
  }

  private async setPhoto(groupId: string, { photo, memberIds, groupName }: EnteredGroup): Promise<void> {
    if (!photo || !(await this.photos.handleGroupImageUpload(groupId, photo))) return;
    if (memberIds.length === 0) {
      // With nobody being added, only a change makes the back end announce the group with its photo.
      const update = firstValueFrom(this.chatService.updateGroup({ group_name: groupName }, groupId));
      if (!(await this.requests.attempt(update, PHOTO_FAILURE))) return;
    }
    this.requests.tell('Group photo set.');
  }
}
