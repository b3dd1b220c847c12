import { inject, Injectable } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import type { TopicLists } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { TeamState } from '@core/state/team-state';
import { DbOperationService } from '@db/db-operation.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { retry } from '@relay/retry';
import { GroupMemberSyncService } from './group-member-sync.service';
import { GroupService } from './group.service';
import { TeamService } from './team.service';

/** Loads the lists of groups and teams once in a run, however many tries it takes, and has the relay bring what happens in them. */
@Injectable({ providedIn: 'root' })
export class DirectoryLists {
  private readonly db = inject(DbOperationService);
  private readonly dataShare = inject(DataShareService);
  private readonly conversations = inject(ConversationListModel);
  private readonly teams = inject(TeamState);
  private readonly groupService = inject(GroupService);
  private readonly teamService = inject(TeamService);
  private readonly memberSync = inject(GroupMemberSyncService);
  private readonly mqttConnector = inject(MqttConnectorService);
  private readonly logger = inject(LoggerService);

  async fetchGroupList(): Promise<void> {
    if (this.conversations.isGroupFetchingCompleted()) return;
    this.followGroups(await this.insistOn('group', () => this.loadGroups()));
  }

  async fetchTeamList(): Promise<void> {
    if (this.teams.isTeamFetchingCompleted()) return;
    const { topicList } = await this.insistOn('team', () => this.teamService.loadTeamList());
    this.teams.isTeamFetchingCompleted.set(true);
    if (topicList.length > 0) this.mqttConnector.subscribeToPersistentClient(topicList, false, true);
    else this.dataShare.teamTopicSubscriptionObserver$.next(true);
  }

  /** The first half of `fetchGroupList`, for a caller that shows failures and has yet to connect to the relay. */
  async loadGroups(): Promise<TopicLists> {
    const start = performance.now();
    const topics = await this.groupService.loadGroupList();
    this.logger.performance('DirectoryLists: group list fetched in ms', Math.round(performance.now() - start));
    this.conversations.isGroupFetchingCompleted.set(true);
    await this.db.versionTable.noteHoldings({ hasGroups: true });
    return topics;
  }

  /** The second half: the groups' topics, and their members' records. */
  followGroups({ topicList, unsubscribeTopicList }: TopicLists): void {
    if (unsubscribeTopicList.length > 0) this.mqttConnector.unsubscribeFromPersistentClientTopic(unsubscribeTopicList);
    if (topicList.length > 0) this.mqttConnector.subscribeToPersistentClient(topicList, true);
    else this.dataShare.groupTopicSubscriptionObserver$.next(true);
    this.memberSync.startSync();
  }

  private insistOn<List>(kind: 'group' | 'team', load: () => Promise<List>): Promise<List> {
    return retry(load, (error) => this.logger.error(`DirectoryLists: error occurred while getting the ${kind} list`, error));
  }
}
