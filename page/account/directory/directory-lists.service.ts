import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import type { TopicLists } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { TeamState } from '@core/state/team-state';
import { setGroupFetchedFromServer, setTeamStoreCompleted } from '@core/device/stored-keys';
import { ConnectionState } from '@relay/connection/connection-state';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { filter, take } from 'rxjs';
import { GroupMemberSyncService } from './group-member-sync.service';
import { GroupService } from './group.service';
import { TeamService } from './team.service';

/** Loads the lists of groups and teams once in a run, and has the relay bring what happens in them. */
@Injectable({ providedIn: 'root' })
export class DirectoryLists {
  private readonly dataShare = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly teams = inject(TeamState);
  private readonly connections = inject(ConnectionState);
  private readonly groupService = inject(GroupService);
  private readonly teamService = inject(TeamService);
  private readonly memberSync = inject(GroupMemberSyncService);
  private readonly mqttConnector = inject(MqttConnectorService);
  private readonly logger = inject(LoggerService);

  /** After a failure it is tried again when the relay next connects. */
  async fetchGroupList(): Promise<void> {
    if (this.conversations.isGroupFetchingCompleted()) return;
    try {
      this.followGroups(await this.loadGroups());
    } catch (error) {
      this.logger.error('DirectoryLists: error occurred while getting the group list', error);
      this.onNextConnection(() => this.fetchGroupList());
    }
  }

  /** After a failure it is tried again when the relay next connects. */
  async fetchTeamList(): Promise<void> {
    if (this.teams.isTeamFetchingCompleted()) return;
    try {
      const { topicList } = await this.teamService.loadTeamList();
      this.teams.isTeamFetchingCompleted.set(true);
      setTeamStoreCompleted(true);
      if (topicList.length > 0) this.mqttConnector.subscribeToPersistentClient(topicList, false, true);
      else this.dataShare.teamTopicSubscriptionObserver$.next(true);
    } catch (error) {
      this.logger.error('DirectoryLists: error occurred while getting the team list', error);
      this.onNextConnection(() => this.fetchTeamList());
    }
  }

  /** The first half of `fetchGroupList`, for a caller that shows failures and has yet to connect to the relay. */
  async loadGroups(): Promise<TopicLists> {
    const start = performance.now();
    const topics = await this.groupService.loadGroupList();
    this.logger.performance('DirectoryLists: group list fetched in ms', Math.round(performance.now() - start));
    this.conversations.isGroupFetchingCompleted.set(true);
    setGroupFetchedFromServer();
    return topics;
  }

  /** The second half: the groups' topics, and their members' records. */
  followGroups({ topicList, unsubscribeTopicList }: TopicLists): void {
    if (unsubscribeTopicList.length > 0) this.mqttConnector.unsubscribeFromPersistentClientTopic(unsubscribeTopicList);
    if (topicList.length > 0) this.mqttConnector.subscribeToPersistentClient(topicList, true);
    else this.dataShare.groupTopicSubscriptionObserver$.next(true);
    this.memberSync.startSync();
  }

  private onNextConnection(fetchList: () => Promise<void>): void {
    this.connections.mqttConnectionStatus$.pipe(filter(Boolean), take(1)).subscribe(() => void fetchList());
  }
}
