import { inject, Injectable } from '@angular/core';
import { ClosingWork } from '@core/state/closing-work';
import { UserState } from '@core/state/user-state';
import { getParticipantsChunksList } from '@core/utils/lists';
import { firstValueFrom } from 'rxjs';
import { AccountDialogs } from '@account/dialogs/account-dialogs.service';
import { AlertType } from '@account/dialogs/alert-type';
import { ChatService } from '@account/directory/chat.service';
import { GroupService } from '@account/directory/group.service';
import type { Conversation } from '@core/conversations/conversation';
import { canLeaveGroup, type PendingMembers, PendingTaskQuery } from '@core/records';
import { PendingTasks } from '@relay/connection/pending-tasks';
import { ConversationService } from '@relay/conversations/conversation.service';
import { Toasts } from '@ui/overlays';
import { GroupRequests } from '../group-requests';

const ADDING = 'Adding participants.';
export const ADDING_FAILURE = 'Could not add member to the group!';

/** Changes who is in a group, and as what. Who is in it counts from the back end's answer on, all else when the group's event says so. */
@Injectable({ providedIn: 'root' })
export class GroupMembers {
  private readonly chatService = inject(ChatService);
  private readonly groupService = inject(GroupService);
  private readonly pendingTasks = inject(PendingTasks);
  private readonly conversationService = inject(ConversationService);
  private readonly closingWork = inject(ClosingWork);
  private readonly dialogs = inject(AccountDialogs);
  private readonly requests = inject(GroupRequests);
  private readonly toasts = inject(Toasts);
  private readonly users = inject(UserState);

  constructor() {
    void this.takeUp();
  }

  /** The order is stored until it has been answered, so that the end of the program only puts it off to the next start. */
  async addAndReport({ id: groupId, memberVersion }: Conversation, memberIds: readonly string[]): Promise<void> {
    const query = PendingTaskQuery.newMembers;
    const id = `${groupId}_${crypto.randomUUID()}_${query}`;
    const order: PendingMembers = { id, query, groupId, memberIds, memberVersion: memberVersion || 1 };
    await this.closingWork.hold(this.pendingTasks.save([order]));
    await this.carryOut(order, memberIds);
  }

  /** What an earlier run has left. Who has come since needs no adding, and who has gone since was taken out by somebody. */
  private async takeUp(): Promise<void> {
    for (const order of await this.pendingTasks.takeLeftOvers(PendingTaskQuery.newMembers)) {
      const moves = this.requests.untilAnswered(() => this.groupService.getMovedSince(order.groupId, order.memberVersion));
      void this.requests.attempt(moves, ADDING_FAILURE).then((moved) => {
        const isMeant = (linkId: string) => moved && !moved.includes(linkId);
        return this.carryOut(order, order.memberIds.filter(isMeant));
      });
    }
  }

  private async carryOut(order: PendingMembers, linkIds: readonly string[]): Promise<void> {
    this.requests.tell(ADDING);
    const added = await this.add(order.groupId, linkIds);
    this.toasts.dismiss(ADDING);
    if (added > 0) this.requests.tell(`${participants(added)} added!`);
    this.reportNotAdded(linkIds.length - added);
    // What is written from now on no longer waits for the order.
    void this.conversationService.renewMembers(order.groupId);
    await this.pendingTasks.finish([order]);
  }

  /** A few at a time, going on after a refusal. Answers how many came in. */
  private async add(groupId: string, linkIds: readonly string[]): Promise<number> {
    let count = 0;
    for (const members of getParticipantsChunksList(linkIds)) {
      const request = this.chatService.addGroupMemberV2({ members }, groupId);
      count += (await this.requests.attempt(request, ADDING_FAILURE))?.added?.length ?? 0;
    }
    return count;
  }

  reportNotAdded(count: number): void {
    if (count > 0) this.requests.tell(`${participants(count)} could not be added!`);
  }

  async remove({ id }: Conversation, linkId: string): Promise<void> {
    if (!(await this.confirm('Are you sure you want to remove this participant?', true))) return;
    const request = this.chatService.removeGroupMemberV2({ members: [linkId] }, id);
    await this.requests.attempt(
      request,
      'Removing the member from the group failed',
      'Member successfully removed from the group',
    );
    void this.conversationService.renewMembers(id);
  }

  async ban({ id }: Conversation, linkId: string): Promise<void> {
    if (!(await this.confirm('Are you sure you want to ban this participant?', true))) return;
    const request = firstValueFrom(this.chatService.banUsersFromGroup([linkId], id));
    await this.requests.attempt(request, 'banning the member from the group failed', 'Member successfully banned from the group');
    void this.conversationService.renewMembers(id);
  }

  async unban({ id }: Conversation, linkId: string): Promise<void> {
    if (!(await this.confirm('Are you sure you want to unban this participant?'))) return;
    const request = firstValueFrom(this.chatService.unbanUsersFromGroup([linkId], id));
    await this.requests.attempt(request, 'unbanning the user from the group failed', 'User successfully unbanned from the group');
  }

  async changeRole({ id }: Conversation, linkId: string, role: 'member' | 'admin' | 'owner'): Promise<void> {
    if (!(await this.confirm(`Are you sure you want to assign ${role} to this participant?`))) return;
    const request = this.chatService.changeGroupMemberRoleV2(id, role, linkId);
    await this.requests.attempt(request, 'Role update failed', 'Role updated successfully');
  }

  async takeLeaveFromThisGroup(group: Conversation): Promise<void> {
    const ownLinkId = this.users.getCurrentUserLinkId();
    if (!canLeaveGroup(group, ownLinkId)) return this.dialogs.alert(AlertType.ownerCantTakeLeave);
    if (!(await this.confirm('Are you sure you want to leave this group? ', true))) return;
    const request = this.chatService.removeGroupMemberV2({ members: [ownLinkId] }, group.id);
    await this.requests.attempt(request, 'Leaving from the group failed!');
  }

  private confirm(question: string, isDestructive = false): Promise<boolean> {
    return this.dialogs.confirm(question, { id: 'logout-confirmation', isDestructive });
  }
}

function participants(count: number): string {
  return count === 1 ? '1 Participant' : `${count} Participants`;
}
