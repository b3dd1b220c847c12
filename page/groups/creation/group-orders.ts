import { inject, Injectable } from '@angular/core';
import { ChatService, type NewGroup } from '@account/directory/chat.service';
import { GroupService } from '@account/directory/group.service';
import { pause } from '@account/pause';
import { GroupCategory, type PendingGroup, PendingTaskQuery, type Success } from '@core/records';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { getParticipantsChunksList } from '@core/utils/lists';
import { Drafts } from '@db/drafts';
import { PendingTasks } from '@relay/connection/pending-tasks';
import { ConversationService } from '@relay/conversations/conversation.service';
import { retry } from '@relay/retry';
import { KeyboardOwner } from '@ui/keyboard';
import { firstValueFrom } from 'rxjs';
import { GroupRequests } from '../group-requests';
import { ADDING_FAILURE, GroupMembers } from '../members/group-members';
import { GroupPhotos, PHOTO_FAILURE } from '../photo/group-photos';
import type { EnteredGroup } from './group-draft';

export const CREATION_FAILURE = 'Group creation failed.';

/** The people of a large group, the own phone included, listen to its topic once an event has told them of the group. */
const SUBSCRIBING_MS = 3000;

/**
 * What one press on "Create" orders: a group, its members and its photo. The order is stored before the back end is asked for any
 * of it, and after each step again without that, so that the end of the program only puts the rest off to the next start.
 */
@Injectable({ providedIn: 'root' })
export class GroupOrders {
  private readonly pendingTasks = inject(PendingTasks);
  private readonly closingWork = inject(ClosingWork);
  private readonly requests = inject(GroupRequests);
  private readonly members = inject(GroupMembers);
  private readonly photos = inject(GroupPhotos);
  private readonly chatService = inject(ChatService);
  private readonly groupService = inject(GroupService);
  private readonly conversationService = inject(ConversationService);
  private readonly users = inject(UserState);
  private readonly drafts = inject(Drafts);
  private readonly keyboard = inject(KeyboardOwner);

  constructor() {
    void this.takeUp();
  }

  /** Gives the new group's id; its members and photo follow. Rejects when there is none, and then nothing of it is left. */
  async place({ groupId, ...entered }: EnteredGroup, teamId?: string): Promise<Success<string>> {
    const id = `${groupId}_${PendingTaskQuery.newGroup}`;
    const order: PendingGroup = { id, query: PendingTaskQuery.newGroup, groupId, teamId, ...entered };
    await this.closingWork.hold(this.pendingTasks.save([order]));
    try {
      const made = await this.make(order);
      void this.complete(made);
      return { success: made.groupId };
    } catch (error) {
      await this.pendingTasks.finish([order]);
      throw error;
    }
  }

  /** What an earlier run has left. */
  private async takeUp(): Promise<void> {
    const orders = await this.pendingTasks.takeLeftOvers(PendingTaskQuery.newGroup);
    for (const order of orders) {
      const making = this.requests.untilAnswered(() => this.make(order)).then((made) => ({ success: made }));
      void this.requests.attempt(making, CREATION_FAILURE).then(async (made) => {
        if (!made) return this.pendingTasks.finish([order]);
        // The first words lie under the id that the form gave the group. Its draft lacks what is being written there right now.
        await this.keyboard.pause();
        this.drafts.move(order.id.split('_')[0], made.groupId);
        return this.complete(made);
      });
    }
  }

  /**
   * Gives what is left to be done. Where that could not be stored, the back end refuses to make the group again, and tells what it
   * has. Who has come since needs no adding, and who has gone since was taken out by somebody.
   */
  private async make(order: PendingGroup): Promise<PendingGroup> {
    try {
      return { ...order, groupId: await this.request(order) };
    } catch {
      const { avatar } = await this.conversationService.fetchGroup(order.groupId);
      const { success: moved } = await this.groupService.getMovedSince(order.groupId, 1);
      const memberIds = order.memberIds?.filter((linkId) => !moved.includes(linkId));
      return { ...order, memberIds, photo: avatar ? undefined : order.photo };
    }
  }

  /** A team's group may be given another id. */
  private async request({ groupId, groupName, groupCategory, teamId }: PendingGroup): Promise<string> {
    const body: NewGroup = {
      group_id: groupId,
      group_admin: this.users.getCurrentUserLinkId(),
      group_name: groupName,
      photo: '',
      group_category: groupCategory,
    };
    const answer = teamId
      ? (await firstValueFrom(this.chatService.createGroupForTeam({ groups: [{ ...body, group_type: 'private' }] }, teamId)))
          .success?.added_groups[0]
      : (await firstValueFrom(this.chatService.createGroupV2(body))).success && body;
    if (!answer) throw new Error('refused');
    return answer.group_id;
  }

  /** The back end passes over whoever is in the group already, so a step that can't be stored as done may be repeated. */
  private async complete(made: PendingGroup): Promise<void> {
    let order = made;
    const settle = (rest: Partial<PendingGroup>) =>
      this.pendingTasks.save([(order = { ...order, ...rest })]).catch(() => undefined);
    const addMembers = async () => {
      let missing = 0;
      for (const chunk of getParticipantsChunksList(made.memberIds ?? [])) {
        const request = () => this.chatService.addGroupMemberV2({ members: chunk }, made.groupId);
        const answer = await this.requests.attempt(this.requests.untilAnswered(request), ADDING_FAILURE);
        missing += chunk.length - (answer?.added?.length ?? 0);
        void this.conversationService.renewMembers(made.groupId);
        await settle({ memberIds: order.memberIds?.slice(chunk.length) });
      }
      this.members.reportNotAdded(missing);
      if (made.groupCategory === GroupCategory.large) await pause(SUBSCRIBING_MS);
      // What is written to the group waits for this, and for no photo.
      await settle({ memberIds: undefined });
    };
    await Promise.all([settle({}), addMembers(), this.setPhoto(made).then(() => settle({ photo: undefined }))]);
    // Until then, what is written to the group also waits if the store could not note that all are in.
    const finish = () => this.pendingTasks.save([order]).then(() => this.pendingTasks.finish([order]));
    await retry(finish, () => undefined);
  }

  private async setPhoto({ groupId, photo, memberIds, groupName }: PendingGroup): Promise<void> {
    if (!photo) return;
    const upload = this.requests.untilAnswered(() => this.photos.upload(groupId, photo));
    if (!(await this.requests.attempt(upload, PHOTO_FAILURE))) return;
    if (!memberIds?.length) {
      // With nobody being added, only a change makes the back end announce the group with its photo.
      const update = this.requests.untilAnswered(() =>
        firstValueFrom(this.chatService.updateGroup({ group_name: groupName }, groupId)),
      );
      if (!(await this.requests.attempt(update, PHOTO_FAILURE))) return;
    }
    this.requests.tell('Group photo set.');
  }
}
