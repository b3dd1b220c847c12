import { inject, Injectable } from '@angular/core';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { constructConversationPayload } from '@core/conversations/conversation-records';
import { LoggerService } from '@core/logging/logger.service';
import { getUserInformationFromUserObject, GroupCategory } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { getParticipantsChunksList } from '@core/utils/lists';
import { DbOperationService } from '@db/db-operation.service';
import { ConnectionState } from '@relay/connection/connection-state';
import { ConversationRows } from '@relay/conversation-rows';
import type { GroupMemberDirectory } from '@relay/directory';
import { unlessItIsGone } from '@relay/encryption/look-ups';
import { insist, RetryLine } from '@relay/retry';
import type { Subscription } from 'rxjs';
import { GroupService } from './group.service';
import { UserService } from './user.service';

const MAX_CHUNK_LIMIT = 20;

/**
 * Sees to it, in the background, that every group has its current members and every member's registration a record.
 * A pass ends when the computer goes offline, and starts over when it is back, until one has reached its end.
 */
@Injectable({ providedIn: 'root' })
export class GroupMemberSyncService implements GroupMemberDirectory {
  private readonly dataShare = inject(DataShareService);
  private readonly connections = inject(ConnectionState);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly db = inject(DbOperationService);
  private readonly conversationRows = inject(ConversationRows);
  private readonly groupService = inject(GroupService);
  private readonly userService = inject(UserService);
  private readonly logger = inject(LoggerService);

  private isUserFetchingFromDbCompleted = false;
  private isSyncingCompleted = false;
  private stopSyncing = false;
  /** The pass under way. One that finds another here, or none, was stopped. */
  private currentPass?: symbol;
  private connectionWatch?: Subscription;
  private readonly line = new RetryLine();

  init(): void {
    this.connectionWatch?.unsubscribe();
    this.connectionWatch = this.connections.connectionStatus.subscribe((isOnline) => {
      this.stopSyncing = !isOnline;
      if (!isOnline) this.currentPass = undefined;
      else if (!this.isSyncingCompleted) this.startSync();
    });
  }

  /** Puts the stored users into memory, save those of whom it holds something fresher. */
  async fetchUsersFromDb(): Promise<void> {
    for (const row of await this.db.userTable.getAllUsers()) {
      if (!row.id || this.users.getUserFromState(row.id)?.device_id) continue;
      this.users.setOrUpdateUserInState(row.id, getUserInformationFromUserObject(row), false);
    }
    this.isUserFetchingFromDbCompleted = true;
    this.startSync();
  }

  /** Starts a pass, unless one is under way or groups and stored users are not loaded yet. */
  startSync(): void {
    if (this.currentPass || !this.conversations.isGroupFetchingCompleted() || !this.isUserFetchingFromDbCompleted) return;
    this.logger.log('GroupMemberSyncService: startSync() started');
    void this.sync();
  }

  async fetchGroupMembersDetails(members: string[], groupId: string, category: GroupCategory | undefined): Promise<void> {
    const ownId = this.users.getCurrentUserId();
    const missing = () => members.filter((id) => id !== ownId && !this.users.hasInUserState(id));
    if (missing().length === 0) return;
    await this.insist(groupId, async () => {
      try {
        // Messages to a large group are not encrypted for each device, so its members' one-time keys are spared.
        await this.fetchUsers(missing(), category !== GroupCategory.large);
      } finally {
        const group = this.conversations.getConversationById(groupId);
        if (group) this.announce(group);
      }
    });
  }

  destroy(): void {
    this.connectionWatch?.unsubscribe();
    this.stopSyncing = true;
    this.currentPass = undefined;
    this.isSyncingCompleted = this.isUserFetchingFromDbCompleted = false;
  }

  private async sync(): Promise<void> {
    const pass = (this.currentPass = Symbol('pass'));
    for (const group of this.conversations.list.filter(({ type, hasLeftGroup }) => type === 'group' && !hasLeftGroup)) {
      await this.insist(group.id, () => this.syncGroup(group));
      if (this.currentPass !== pass) return;
    }
    this.currentPass = undefined;
    this.isSyncingCompleted = !this.stopSyncing;
  }

  private async syncGroup(group: Conversation): Promise<void> {
    const { members } = group;
    const answer = await this.groupService.fetchMembers(group.id).catch(unlessItIsGone);
    if (!this.conversations.isExistById(group.id)) return;
    // What an event has changed meanwhile is newer.
    if (answer && group.members === members && answer.memberVersion !== group.memberVersion) {
      this.announce(group.initOrUpdate({ id: group.id, ...answer }));
      await this.conversationRows.save(group);
    }
    await this.fetchGroupMembersDetails(group.members, group.id, group.groupCategory);
  }

  /** Asks for each, until nobody answers any more, and rejects when one has to be asked for again. */
  private async fetchUsers(ids: string[], sharePreKey: boolean): Promise<void> {
    const failures: unknown[] = [];
    for (const chunk of getParticipantsChunksList(ids, MAX_CHUNK_LIMIT)) {
      if (this.stopSyncing) break;
      const look = (id: string) => this.userService.fetchUser(id, sharePreKey).catch(unlessItIsGone);
      const before = failures.length;
      await Promise.all(chunk.map((id) => look(id).catch((error: unknown) => failures.push(error))));
      if (failures.length === before + chunk.length) break;
    }
    if (failures.length > 0) throw failures[0];
  }

  private insist(groupId: string, request: () => Promise<void>): Promise<void> {
    const onFailure = (error: unknown) => this.logger.warn('GroupMemberSyncService: no answer yet', groupId, error);
    return insist(request, onFailure, this.line);
  }

  private announce(group: Conversation): void {
    this.dataShare.groupDetailsPayload$.next(constructConversationPayload(group.mapToDbInterface()));
  }
}
