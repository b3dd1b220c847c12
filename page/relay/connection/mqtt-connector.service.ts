import { DestroyRef, inject, Injectable, InjectionToken } from '@angular/core';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import {
  type AnyTopicSuffix,
  generateGroupTopicList,
  generateTeamTopicList,
  GroupCategory,
  isJson,
  type MarkAsUnreadPayload,
  parseMqttTopic,
  type PresencePayload,
  QueryType,
  RelayMessageType,
  type RelayPayload,
  tryParse,
} from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { UserState } from '@core/state/user-state';
import { getMobileAppVersion } from '@core/device/stored-keys';
import { Observable, Subject } from 'rxjs';
import { RelayCredentials } from '../directory';
import { InboxJournal } from '../encryption/inbox-journal';
import { BrokerConnection, type BrokerConnectionSettings, type MqttConnect } from './broker-connection';
import { ConnectionState } from './connection-state';
import { Holders } from './holders';

export interface MqttPayloadEvent {
  readonly topic: string;
  /** A JSON object; nothing else has been checked. */
  readonly payload: unknown;
}

/** What the phone is asked or told; the connector adds who sends it. */
export interface UpstreamMessage extends RelayPayload {
  queryType: QueryType;
  messageId: string;
  /** Worth nothing later. Anything else waits at the relay while the phone is away. */
  isLive?: boolean;
}

export const MQTT_CLIENT = new InjectionToken<() => Promise<MqttConnect>>('MQTT_CLIENT', {
  factory: () => async () => (await import('mqtt')).default.connect,
});

const KEEP_ALIVE_SECONDS = 30;
const CONNECT_TIMEOUT_MS = 10_000;

/**
 * The two connections to the relay. What arrives on the persistent one is written to the `InboxJournal` and confirmed only
 * then; what arrives on the live one is worth nothing later and goes straight to `mqttPayload$`.
 */
@Injectable({ providedIn: 'root' })
export class MqttConnectorService {
  private readonly dataShareService = inject(DataShareService);
  private readonly connections = inject(ConnectionState);
  private readonly users = inject(UserState);
  private readonly conversations = inject(ConversationListModel);
  private readonly credentials = inject(RelayCredentials);
  private readonly journal = inject(InboxJournal);
  private readonly loadClient = inject(MQTT_CLIENT);
  private readonly logger = inject(LoggerService);

  /** The payloads of the live connection. Those that come while nobody listens wait for the next listener. */
  readonly mqttPayload$ = new Observable<MqttPayloadEvent>((listener) => {
    const subscription = this.livePayloads$.subscribe(listener);
    for (const event of this.heldPayloads.splice(0)) listener.next(event);
    return subscription;
  });
  /** Own messages that count as sent already. An edit or deletion takes its id out, to be confirmed anew. */
  readonly messageStatusAlreadyUpdated = new Set<string>();

  private readonly livePayloads$ = new Subject<MqttPayloadEvent>();
  private readonly heldPayloads: MqttPayloadEvent[] = [];
  private readonly liveTopicHolders = new Holders();
  private persistent?: BrokerConnection;
  private live?: BrokerConnection;
  private lastReportedStatus?: boolean;
  /** The newest of each kind, until the topic of the answers is subscribed: a quick phone would answer into the void. */
  private earlyQueries?: Map<QueryType, RelayPayload>;

  constructor() {
    this.dataShareService.signedOut$.subscribe(() => this.messageStatusAlreadyUpdated.clear());
    inject(DestroyRef).onDestroy(() => this.destroy());
  }

  /** Whether the persistent connection stands, as far as anybody knows. */
  get isConnected(): boolean {
    return !!this.lastReportedStatus;
  }

  /** Opens both connections and keeps them open until `destroy`. */
  init(): void {
    this.destroy();
    const own = (suffix: AnyTopicSuffix) => parseMqttTopic(suffix, this.users.getCurrentUserId());
    this.persistent = this.open(this.credentials.getMqttPersistentClient(), environment.mqtt.clean, {
      qos: 1,
      receive: (topic, text) => this.journal.append(topic, text),
      onStatus: (isConnected) => this.reportStatus(isConnected),
      onBacklog: (handedOver) => this.journal.backlog$.next(handedOver),
    });
    this.live = this.open(this.credentials.getMqttNonPersistentClient(), true, {
      qos: 0,
      receive: (topic, text) => this.passOnLivePayload(topic, text),
    });
    const { persistent } = this;
    this.earlyQueries = new Map();
    void persistent
      .subscribe([this.accountTopic('relay/downstream'), own('events'), own('inbox'), own('read'), own('delivered')])
      .then(() => persistent === this.persistent && this.sendEarlyQueries());
    void this.live.subscribe([this.accountTopic('relay/live_downstream'), own('status'), own('call_events'), own('typing')]);
    void this.live.subscribe(this.liveTopicHolders.names());
  }

  destroy(): void {
    this.persistent?.close();
    this.live?.close();
    this.persistent = this.live = this.lastReportedStatus = this.earlyQueries = undefined;
    this.heldPayloads.length = 0;
  }

  /** A dead line is noticed within seconds, and replaced. Answers whether the relay can be reached. */
  async checkLines(): Promise<boolean> {
    const checks = [this.persistent, this.live].map((line) => line?.check());
    return !!(await checks[0]);
  }

  /** Resolves with true once the relay has confirmed it, also after a lost connection; with false when given up or withdrawn. */
  publishToPersistentClient(topic: string, payload: object, withdrawn?: AbortSignal): Promise<boolean> {
    return this.persistent?.publish(topic, JSON.stringify(payload), withdrawn) ?? Promise.resolve(false);
  }

  /** Is lost while the relay cannot be reached. */
  publishToNonPersistentClient(topic: string, payload: object): void {
    void this.live?.publish(topic, JSON.stringify(payload));
  }

  /** To the phone. */
  publishToRelayUpstream({ isLive, ...content }: UpstreamMessage): void {
    const payload: RelayPayload = { ...content, ...this.sender() };
    const { messageType, queryType } = content;
    if (!isLive) void this.publishToPersistentClient(this.accountTopic('relay/upstream'), payload);
    else if (this.earlyQueries && messageType === RelayMessageType.query) this.earlyQueries.set(queryType, payload);
    else this.publishToNonPersistentClient(this.liveUpstreamTopic(), payload);
  }

  /**
   * To the phone and the account's other desktops, which refuse a payload that names no version of the phone. Resolves with true once
   * the relay has confirmed both.
   */
  async publishUnreadMark(mark: MarkAsUnreadPayload): Promise<boolean> {
    const { messageId, conversationId: conversationRefId } = mark;
    const messageType = RelayMessageType.markAsUnread;
    const payload: RelayPayload = { messageType, queryType: QueryType.empty, messageId, ...this.sender(), payloads: mark };
    const mobileAppVersion = getMobileAppVersion() ?? undefined;
    const confirmations = await Promise.all([
      this.publishToPersistentClient(this.accountTopic('relay/downstream'), { ...payload, mobileAppVersion }),
      this.publishToPersistentClient(this.accountTopic('relay/upstream'), { ...payload, receivers: [], conversationRefId }),
    ]);
    return confirmations.every(Boolean);
  }

  liveUpstreamTopic(): string {
    return this.accountTopic('relay/live_upstream');
  }

  publishActiveStatus(): void {
    const fromUser = this.users.getCurrentUserId();
    const presence: PresencePayload = { fromUser, status: { lastSeen: Date.now() } };
    this.publishToNonPersistentClient(parseMqttTopic('status', fromUser), presence);
  }

  /** The outcome for a list of groups or of teams is announced once the relay has answered. */
  subscribeToPersistentClient(topics: readonly string[], isGroupList = false, isTeamList = false): void {
    void (this.persistent?.subscribe(topics) ?? Promise.resolve(false)).then((isSubscribed) => {
      if (isGroupList) this.dataShareService.groupTopicSubscriptionObserver$.next(isSubscribed);
      if (isTeamList) this.dataShareService.teamTopicSubscriptionObserver$.next(isSubscribed);
    });
  }

  unsubscribeFromPersistentClientTopic(topics: readonly string[]): void {
    this.persistent?.unsubscribe(topics);
  }

  /** A group that is not known yet gets all topics, so that nothing is missed; call again once it is known. */
  subscribeGroupTopicsOnAddedToGroup(groupId: string): void {
    const group = this.conversations.getConversationById(groupId);
    const { topicList, unsubscribeTopicList } = generateGroupTopicList([group?.groupCategory ? group : withAllTopics(groupId)]);
    this.subscribeToPersistentClient(topicList);
    this.unsubscribeFromPersistentClientTopic(unsubscribeTopicList);
  }

  unSubscribeGroupTopicsOnGroupLeave(groupId: string): void {
    this.unsubscribeFromPersistentClientTopic(generateGroupTopicList([withAllTopics(groupId)]).topicList);
  }

  subscribeTeamTopicsOnAddedToTeam(teamId: string): void {
    this.subscribeToPersistentClient(generateTeamTopicList([{ id: teamId }]).topicList);
  }

  /** The topic stays until its last holder, such as a column, has let go of it. */
  subscribeToGroupTypingTopic(groupId: string, holder: object): void {
    this.hold([parseMqttTopic('typing', groupId)], holder);
  }

  unSubscribeToGroupTypingTopic(groupId: string, holder: object): void {
    this.release([parseMqttTopic('typing', groupId)], holder);
  }

  /** The presence of the person's devices. Listen first: the relay answers with the last one it has. Ask again for new devices. */
  subscribeToOneToOneUserThreadTopics(linkId: string, holder: object): void {
    this.hold(this.presenceTopics(linkId), holder);
  }

  unSubscribeToOneToOneUserThreadTopics(linkId: string, holder: object): void {
    this.release(this.presenceTopics(linkId), holder);
  }

  private open(
    clientId: string | null,
    clean: boolean,
    settings: Pick<BrokerConnectionSettings, 'qos' | 'receive' | 'onStatus' | 'onBacklog'>,
  ): BrokerConnection {
    const { protocol, host, port, path } = environment.mqtt;
    return new BrokerConnection({
      ...settings,
      loadClient: this.loadClient,
      options: {
        protocol,
        host,
        port,
        path,
        clean,
        clientId: clientId ?? undefined,
        username: this.credentials.getMqttUserName() ?? undefined,
        password: this.credentials.getMqttPassword() ?? undefined,
        keepalive: KEEP_ALIVE_SECONDS,
        connectTimeout: CONNECT_TIMEOUT_MS,
        // The client's other timer is a worker made from a blob, which the content policy refuses.
        timerVariant: 'native',
      },
      onHeard: () => (this.connections.relayHeardAt = Date.now()),
      onRefused: (isLasting) => this.connections.relayRefusal$.next(isLasting),
      onError: (error) => this.logger.warn(`MqttConnectorService: ${clean ? 'live' : 'persistent'} connection`, String(error)),
    });
  }

  private sendEarlyQueries(): void {
    this.earlyQueries?.forEach((query) => this.publishToNonPersistentClient(this.liveUpstreamTopic(), query));
    this.earlyQueries = undefined;
  }

  private reportStatus(isConnected: boolean): void {
    if (isConnected === this.lastReportedStatus) return;
    this.lastReportedStatus = isConnected;
    this.logger.info(`MqttConnectorService: ${isConnected ? 'connected' : 'not connected'}`);
    this.connections.mqttConnectionStatus$.next(isConnected);
  }

  private passOnLivePayload(topic: string, text: string): void {
    const payload = tryParse(text).value;
    if (!isJson(payload)) return;
    if (this.livePayloads$.observed) this.livePayloads$.next({ topic, payload });
    else this.heldPayloads.push({ topic, payload });
  }

  private hold(topics: string[], holder: object): void {
    for (const topic of topics) this.liveTopicHolders.add(topic, holder);
    void this.live?.subscribe(topics);
  }

  private release(topics: string[], holder: object): void {
    const unheld = topics.filter((topic) => this.liveTopicHolders.release(topic, holder));
    this.live?.unsubscribe(unheld);
  }

  private presenceTopics(linkId: string): string[] {
    const userIds = new Set([linkId, ...this.users.getLinkedUserIds(linkId)]);
    userIds.delete(this.users.getCurrentUserId());
    return [...userIds].map((userId) => parseMqttTopic('status', userId));
  }

  private accountTopic(suffix: AnyTopicSuffix): string {
    return parseMqttTopic(suffix, this.users.getCurrentUserLinkId());
  }

  private sender(): Pick<RelayPayload, 'senderId' | 'linkId'> {
    return { senderId: this.users.getCurrentUserId(), linkId: this.users.getCurrentUserLinkId() };
  }
}

function withAllTopics(id: string) {
  return { id, groupCategory: GroupCategory.large, ackEnabled: true };
}
