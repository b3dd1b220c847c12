import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { constructConvoJsonFromApiCall, constructConvoJsonFromGroupDetail } from '@core/conversations/conversation-records';
import { LoggerService } from '@core/logging/logger.service';
import {
  type ConversationRecord,
  generateGroupTopicList,
  type GroupCategory,
  type GroupListPage,
  type GroupMembersPage,
  type RestGroup,
  type RestGroupInfo,
  type Success,
  type TopicLists,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { ConversationRows } from '@relay/conversation-rows';
import type { GroupDirectory } from '@relay/directory';
import type { Observable } from 'rxjs';
import { BackendApi, path, statusOf } from '../backend-api';
import { SyncProgress } from '../sync-progress';

/** What an invitation tells of its group. */
export interface GroupInfoSummary {
  id: string;
  name: string;
  /** Link id. */
  owner: string;
  photo: string;
  /** How many people. */
  member: number;
  category: GroupCategory;
  description: string;
  announcement: string;
}

export interface GroupMembers {
  /** User ids. */
  members: string[];
  memberVersion: number;
}

/** Reads groups from the back end. Changing them is `ChatService`'s. */
@Injectable({ providedIn: 'root' })
export class GroupService implements GroupDirectory {
  private readonly api = inject(BackendApi);
  private readonly dataShare = inject(DataShareService);
  private readonly progress = inject(SyncProgress);
  private readonly conversations = inject(ConversationListModel);
  private readonly users = inject(UserState);
  private readonly conversationRows = inject(ConversationRows);
  private readonly logger = inject(LoggerService);

  /** Pages count from 1. */
  async getGroupList(page: number, category?: GroupCategory) {
    const query = category ? path`category=${category}&page=${page}` : path`page=${page}`;
    const { success } = await this.api.get<Success<GroupListPage>>(`/v2/group/group-list?${query}`);
    const group_list = (success.group_list ?? []).filter(({ group_id }) => group_id).map(constructConvoJsonFromApiCall);
    return { success: { ...success, group_list } };
  }

  async getGroupById(groupId: string): Promise<Success<ConversationRecord>> {
    const { success } = await this.api.get<Success<RestGroup>>(path`/v2/group/${groupId}`);
    return { success: constructConvoJsonFromApiCall(success) };
  }

  async getConversationById(groupId: string): Promise<ConversationRecord> {
    return (await this.getGroupById(groupId)).success;
  }

  /** Null on any failure. */
  async getGroupInfoById(shareId: string): Promise<GroupInfoSummary | null> {
    try {
      const { success: info } = await this.api.get<Success<RestGroupInfo>>(path`/v2/group/group-info/${shareId}`);
      return {
        id: info.group_id,
        name: info.group_name,
        owner: info.group_owner,
        photo: info.group_photo,
        member: info.total_member,
        category: info.group_category,
        description: info.description,
        announcement: info.group_announcement,
      };
    } catch (error) {
      this.logger.error('GroupService: Error during fetching group-info', error);
      return null;
    }
  }

  /** Like `fetchMembers`, but null when a request fails. */
  async getGroupMembersByGroupId(groupId: string): Promise<GroupMembers | null> {
    try {
      return await this.fetchMembers(groupId);
    } catch (error) {
      this.logger.warn('GroupService: members not fetched', groupId, error);
      return null;
    }
  }

  /** All members, or the listed group's with every change since their version; it stores nothing. */
  async fetchMembers(groupId: string): Promise<GroupMembers> {
    const held = this.conversations.getConversationById(groupId);
    try {
      if (!held?.memberVersion) return await this.getAllMembers(groupId);
      let { memberVersion } = held;
      const members = new Set(held.members);
      for (;;) {
        const { success: page } = await this.api.get<Partial<Success<Partial<GroupMembersPage>>>>(
          path`/v2/group/group-members/${groupId}?version=${memberVersion}`,
        );
        memberVersion = page?.group_version ?? 0;
        page?.members?.forEach((id) => members.add(id));
        page?.removed_members?.forEach((id) => members.delete(id));
        if (!page?.members?.length) return { members: [...members], memberVersion };
      }
    } catch (error) {
      // One that was deleted counts as left: that may have come first, and then one keeps what was said there.
      if (statusOf(error) === 404) await this.confirmDeletion(groupId);
      else if (statusOf(error) !== 403) throw error;
      return { members: [], memberVersion: 0 };
    }
  }

  /** User ids of all who have come into the group since that version of its members, or have gone. */
  async getMovedSince(groupId: string, memberVersion: number): Promise<Success<string[]>> {
    const { success } = await this.api.get<Success<GroupMembersPage>>(
      path`/v2/group/group-members/${groupId}?version=${memberVersion}`,
    );
    return { success: [...success.members, ...success.removed_members] };
  }

  /** False also when the request fails. */
  async isAlreadyInGroup(groupId: string, userId: string): Promise<boolean> {
    try {
      return (await this.getAllMembers(groupId)).members.includes(userId);
    } catch {
      return false;
    }
  }

  joinGroup(shareId: string): Observable<unknown> {
    return this.api.request('POST', path`/v2/group/join-group/${shareId}`, { body: {} });
  }

  /** Lists and stores all of the account's groups, and gives their topics. Groups listed before a failure stay. */
  async loadGroupList(): Promise<TopicLists> {
    const [gone, changed] = [new Set<string>(), new Set<string>()];
    const news = this.conversations.discarded$.subscribe((id) => gone.add(id));
    news.add(this.dataShare.convoChange.subscribe((id) => changed.add(id)));
    return this.loadGroups(gone, changed).finally(() => news.unsubscribe());
  }

  /** Not those that are `gone` since they were asked for, and those that have `changed` as they are by now. */
  private async loadGroups(gone: ReadonlySet<string>, changed: ReadonlySet<string>): Promise<TopicLists> {
    const latest = (group: ConversationRecord) => (changed.has(group.id) ? this.getConversationById(group.id) : group);
    const groups: ConversationRecord[] = [];
    for (let page = 1, totalPages = 1; page <= totalPages; page++) {
      const { group_list, total_page, total_count } = (await this.getGroupList(page)).success;
      await Promise.all(group_list.map(async (group) => this.listGroup(await latest(group), gone)));
      groups.push(...group_list);
      totalPages = total_page;
      this.progress.currentOnGoingOperationMsg.set(`Fetching groups (${groups.length}/${total_count})`);
      this.progress.progressValue.set(total_count > 0 ? groups.length / total_count : 0);
    }
    this.dataShare.pendingTaskExecutionObserver.next();
    return generateGroupTopicList(groups.filter(({ id }) => !gone.has(id)));
  }

  /** Rejects unless the back end has no such group: one wrong 404 would close a group that lives until the next start. */
  private async confirmDeletion(groupId: string): Promise<void> {
    const status = await this.getGroupById(groupId).then(() => 200, statusOf);
    if (status !== 404) throw new Error(`The group's members are unknown, but the group gives ${status}`);
  }

  private async getAllMembers(groupId: string): Promise<GroupMembers> {
    const { success } = await this.api.get<Success<GroupMembersPage>>(path`/v2/group/group-members/${groupId}`);
    return { members: success.members, memberVersion: success.group_version };
  }

  /**
   * Members first: a group that is listed without them counts as one that the user has left. Those that the list or the last run
   * knows will do, since `GroupMemberSyncService` asks for the current ones of all groups that the user is in.
   */
  private async listGroup({ members, ...group }: ConversationRecord, gone: ReadonlySet<string>): Promise<void> {
    const listed = () => this.conversations.getConversationById(group.id);
    const known = listed()?.members ?? members;
    const isMember = known?.includes(this.users.getCurrentUserId());
    const record = { ...group, ...(isMember ? { members: known } : await this.getGroupMembersByGroupId(group.id)) };
    if (gone.has(group.id)) return;
    const conversation = this.conversations.addOrUpdate(listed() ? record : constructConvoJsonFromGroupDetail(record));
    await this.conversationRows.save(conversation);
  }
}
