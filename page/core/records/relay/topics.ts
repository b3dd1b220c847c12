import { type ConversationRecord, GroupCategory } from '../directory/conversation';

/** Topics whose publications wait at the broker while a device is away. */
export enum PersistentTopic {
  upstream = 'relay/upstream',
  downstream = 'relay/downstream',
  inbox = 'inbox',
  read = 'read',
  delivered = 'delivered',
  events = 'events',
}

/** The persistent topics of a group. */
export enum TopicSuffix {
  ginbox = 'ginbox',
  read = 'read',
  delivered = 'delivered',
  events = 'events',
}

export enum NonPersistentTopic {
  liveUpstream = 'relay/live_upstream',
  liveDownstream = 'relay/live_downstream',
  status = 'status',
  typing = 'typing',
  callEvents = 'call_events',
}

export type AnyTopicSuffix = `${PersistentTopic | TopicSuffix | NonPersistentTopic}`;

export interface TopicLists {
  topicList: string[];
  unsubscribeTopicList: string[];
}

/** The topic of that kind for a user, link, group or team id. */
export function parseMqttTopic(suffix: AnyTopicSuffix, id: string): string {
  return `${id}/${suffix}`;
}

/** The reverse of `parseMqttTopic`. */
export function splitMqttTopic(topic: string): { id: string; suffix: AnyTopicSuffix } {
  const slash = topic.indexOf('/');
  return { id: topic.slice(0, slash), suffix: topic.slice(slash + 1) as AnyTopicSuffix };
}

/** Whether the topic belongs to the connection that keeps nothing while the device is away. */
export function isLiveTopic(topic: string): boolean {
  return Object.values<string>(NonPersistentTopic).includes(splitMqttTopic(topic).suffix);
}

/** Which of its topics each group needs, and which it does not. */
export function generateGroupTopicList(groups: Pick<ConversationRecord, 'id' | 'groupCategory' | 'ackEnabled'>[]): TopicLists {
  const lists: TopicLists = { topicList: [], unsubscribeTopicList: [] };
  for (const { id, groupCategory, ackEnabled } of groups) {
    const needs: [TopicSuffix, boolean][] = [
      [TopicSuffix.events, true],
      [TopicSuffix.ginbox, groupCategory === GroupCategory.large],
      [TopicSuffix.read, ackEnabled !== false],
      [TopicSuffix.delivered, ackEnabled !== false],
    ];
    for (const [suffix, isNeeded] of needs)
      lists[isNeeded ? 'topicList' : 'unsubscribeTopicList'].push(parseMqttTopic(suffix, id));
  }
  return lists;
}

export function generateTeamTopicList(teams: { id: string }[]): TopicLists {
  return { topicList: teams.map(({ id }) => parseMqttTopic(TopicSuffix.events, id)), unsubscribeTopicList: [] };
}

/** The channel on which the back end counts a group's receipts. */
export function ackChannelName(groupId: string): string {
  return `velm-ack_${groupId}`;
}
