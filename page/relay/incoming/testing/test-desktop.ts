import { HttpErrorResponse, provideHttpClient } from '@angular/common/http';
import { provideHttpClientTesting } from '@angular/common/http/testing';
import {
  createEnvironmentInjector,
  EnvironmentInjector,
  type EnvironmentProviders,
  type Provider,
  type ProviderToken,
  ɵINJECTOR_SCOPE as INJECTOR_SCOPE,
} from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { Conversation } from '@core/conversations/conversation';
import { ConversationListModel } from '@core/conversations/conversation-list.model';
import { LoggerService } from '@core/logging/logger.service';
import {
  type AckPayload,
  type ConversationRecord,
  type EventData,
  type EventType,
  getUserInformationFromUserObject,
  GroupCategory,
  MessageContentType,
  type MessageQuote,
  type Preferences,
  type RelayJson,
  type RelayPayload,
} from '@core/records';
import { UserState } from '@core/state/user-state';
import { DbOperationService } from '@db/db-operation.service';
import { provideTestDatabase } from '@db/testing/test-database';
import { IDBFactory } from 'fake-indexeddb';
import { BehaviorSubject, firstValueFrom, Subject, throwError } from 'rxjs';
import { expect, onTestFinished, vi } from 'vitest';
import { MqttConnectorService } from '../../connection/mqtt-connector.service';
import {
  ContactDirectory,
  Directory,
  GroupDirectory,
  GroupMemberDirectory,
  PreferenceDirectory,
  RelayCredentials,
  TeamDirectory,
} from '../../directory';
import { type IncomingPayload, InboxQueue, type PayloadHandler } from '../../encryption/inbox-queue';
import { type EncryptionJob, SequentialTaskService } from '../../publishing/sequential-task.service';
import { MessageInfoService } from '../../receipts/message-info.service';
import { MessageThreadService } from '../../threads/message-thread.service';
import { PayloadProcessorService } from '../../dispatch/payload-processor.service';
import { RecentDeletions } from '../recent-deletions';

/** A registration's person is its id up to the first "-". Ben owns the group, Dov is not in it, and Cleo has no keys. */
const REGISTRATIONS = ['ana', 'ana-desk', 'ana-laptop', 'ben', 'ben-desk', 'cleo', 'dov'];
const DESIGN: ConversationRecord = {
  id: 'design',
  name: 'Design',
  groupCategory: GroupCategory.small,
  groupOwner: 'ben',
  groupAdmins: [],
  members: REGISTRATIONS.filter((id) => id !== 'dov'),
};

/**
 * A desktop, Ana's unless told otherwise, from the inbox queue inwards, over a database in memory. The relay, the cipher and the
 * back end are played by the test: an envelope's `msg` is its plain text.
 */
export class TestDesktop {
  /** The back end. */
  readonly groups = new Map([[DESIGN.id, DESIGN]]);
  readonly preferences = new Map<string, Preferences>();
  isBackEndDown = false;

  /** Resolves when all that has come is taken in. */
  idle: () => Promise<void> = () => Promise.resolve();

  readonly published: { topic: string; payload: object }[] = [];
  readonly warnings: string[] = [];
  readonly connector = {
    isConnected: true,
    mqttPayload$: new Subject<{ topic: string; payload: unknown }>(),
    messageStatusAlreadyUpdated: new Set<string>(),
    publishToPersistentClient: ((topic, payload) =>
      Promise.resolve(this.published.push({ topic, payload }) > 0)) as MqttConnectorService['publishToPersistentClient'],
    publishToNonPersistentClient: vi.fn(),
    publishToRelayUpstream: vi.fn<MqttConnectorService['publishToRelayUpstream']>(),
    publishUnreadMark: vi.fn<MqttConnectorService['publishUnreadMark']>(),
    liveUpstreamTopic: () => 'ana/relay/live_upstream',
    subscribeToPersistentClient: vi.fn(),
    unsubscribeFromPersistentClientTopic: vi.fn(),
    subscribeGroupTopicsOnAddedToGroup: vi.fn(),
    unSubscribeGroupTopicsOnGroupLeave: vi.fn(),
    subscribeTeamTopicsOnAddedToTeam: vi.fn(),
  };

  private readonly indexedDB = new IDBFactory();
  private handler!: PayloadHandler;
  /** A root of its own, so that several desktops can run side by side. */
  private injector?: EnvironmentInjector;
  private sequenceId = 0;

  private constructor(readonly userId: string) {}

  static async start(userId = 'ana-desk'): Promise<TestDesktop> {
    onTestFinished(() => localStorage.clear());
    const desktop = new TestDesktop(userId);
    onTestFinished(() => desktop.injector?.destroy());
    await desktop.restart();
    await desktop.db.conversationTable.save(
      desktop
        .get(ConversationListModel)
        .addOrUpdate({ ...DESIGN, type: 'group' })
        .mapToDbInterface(),
    );
    return desktop;
  }

  get db(): DbOperationService {
    return this.get(DbOperationService);
  }

  get info(): MessageInfoService {
    return this.get(MessageInfoService);
  }

  get<Service>(token: ProviderToken<Service>): Service {
    return this.injector!.get(token);
  }

  conversation(id: string): Conversation | undefined {
    return this.get(ConversationListModel).getConversationById(id);
  }

  /** As after a kill: the database stays. Of local storage the last seconds are lost, which is all of a test. */
  async restart(): Promise<void> {
    this.injector?.destroy();
    localStorage.clear();
    localStorage.setItem('max_sequence_id', '1');
    const providers = [{ provide: INJECTOR_SCOPE, useValue: 'root' }, ...this.providers()];
    this.injector = createEnvironmentInjector(providers, TestBed.inject(EnvironmentInjector));
    const users = this.get(UserState);
    const conversations = this.get(ConversationListModel);
    users.setCurrentUserId(this.userId);
    for (const id of REGISTRATIONS) users.setOrUpdateUserInState(id, userOf(id));
    for (const row of await this.db.conversationTable.getAllConversation()) conversations.addOrUpdate(row);
    await this.get(RecentDeletions).load();
    this.info.subcriptions();
    this.get(MessageThreadService).init();
    this.get(PayloadProcessorService).init();
    await this.info.unreadMessageStatusListPromise;
  }

  /** A new text in wire form, from Ben's desktop unless the fields say otherwise. */
  message(fields: Partial<RelayJson> = {}): RelayJson {
    const sequenceId = ++this.sequenceId;
    const from = fields.from ?? 'ben-desk';
    const time = 1000 * sequenceId;
    return {
      messageId: `m${sequenceId}.`,
      conversationRefId: '',
      from,
      fromLinkId: personOf(from),
      receivers: ['ana'],
      sequenceId,
      createAt: time,
      modifyAt: time,
      contentType: MessageContentType.text,
      msg: `Text ${sequenceId}`,
      ...fields,
    };
  }

  /** The message once more, later, as an edit or a deletion. */
  change(message: RelayJson, quote: MessageQuote, fields: Partial<RelayJson> = {}): RelayJson {
    const fromLinkId = personOf(fields.from ?? message.from);
    return { ...message, fromLinkId, modifyAt: message.modifyAt + 1, quoteJson: JSON.stringify(quote), ...fields };
  }

  deliver(topic: string, payload: object, read?: Pick<IncomingPayload, 'plaintext' | 'decrypt'>): Promise<void> {
    return this.handler.handle({ topic, payload: JSON.parse(JSON.stringify(payload)), ...read }, () => undefined);
  }

  /** Each record in an envelope of its sender. */
  async receive(...records: RelayJson[]): Promise<void> {
    for (const record of records) await this.receiveFrom(record.from, record);
  }

  receiveFrom(from: string, record: RelayJson): Promise<void> {
    const plaintext = JSON.stringify(record);
    return this.deliver(`${this.userId}/inbox`, { cipherType: 1, from, messageId: record.messageId }, { plaintext });
  }

  receipt(type: AckPayload['type'], from: string, { messageId, groupId = '', ...message }: RelayJson): Promise<void> {
    const people = { from, fromLinkId: personOf(from), msgOriginator: message.from, msgOriginatorLinkId: message.fromLinkId };
    return this.deliver('ana-desk/read', { type, messageId, groupId, threadId: message.threadId, ...people });
  }

  event(type: EventType, data: EventData, id: string = crypto.randomUUID(), time?: number): Promise<void> {
    return this.deliver('ana-desk/events', { id, type, data, time });
  }

  fromPhone(payload: RelayPayload): Promise<void> {
    return this.deliver('ana/relay/downstream', {
      senderId: 'ana',
      linkId: 'ana',
      mobileAppVersion: 'android_9.0.0',
      ...payload,
    });
  }

  /** The texts stored under a conversation or a thread, in their order. */
  async texts(key: string): Promise<string[]> {
    return (await this.db.messageTable.getMessagesByConvRefId(key)).map(({ msg }) => msg);
  }

  /** The topics published to since this was last asked. */
  takeTopics(): string[] {
    return this.published.splice(0).map(({ topic }) => topic);
  }

  private ask<Answer>(answer: Answer | undefined): Promise<Answer> {
    if (!this.isBackEndDown && answer !== undefined) return Promise.resolve(answer);
    return firstValueFrom(throwError(() => new HttpErrorResponse({ status: this.isBackEndDown ? 0 : 404 })));
  }

  private providers(): (Provider | EnvironmentProviders)[] {
    const known = (id: string) => Promise.resolve(this.get(UserState).getUserFromState(id) ?? null);
    const quiet = () => undefined;
    const fakes: [unknown, object][] = [
      [MqttConnectorService, this.connector],
      [
        InboxQueue,
        {
          start: (handler: PayloadHandler) => (this.handler = handler),
          stop: quiet,
          idle: () => this.idle(),
          caughtUp: () => this.idle(),
          isCatchingUp$: new BehaviorSubject(false),
          hasWaitingEvents: () => false,
        },
      ],
      [
        SequentialTaskService,
        {
          decrypt: ({ msg }: { msg: string }) => Promise.resolve(msg),
          addSignalEncryptionJobToTaskQueue: async ({ userId, relayJson, withdrawn }: EncryptionJob) =>
            (await this.connector.publishToPersistentClient(`${userId}/inbox`, relayJson, withdrawn)) ? 'confirmed' : 'failed',
        },
      ],
      [
        Directory,
        {
          getUserDetails: known,
          getUserById: known,
          fetchUser: (id: string) => this.ask(id.startsWith('gone') ? null : userOf(id)),
          getLinkIdFromUserId: (id: string) => Promise.resolve(personOf(id)),
          getConversationRefIdFromRelayPayload: (payload: RelayPayload) =>
            Promise.resolve(payload.groupRefId || payload.conversationRefId),
        },
      ],
      [
        GroupDirectory,
        {
          getConversationById: (id: string) => this.ask(this.groups.get(id)),
          getGroupMembersByGroupId: () => Promise.resolve(null),
        },
      ],
      [PreferenceDirectory, { getUserPreferencesV2: (id: string) => this.ask({ success: this.preferences.get(id) ?? {} }) }],
      [GroupMemberDirectory, { fetchGroupMembersDetails: quiet }],
      [TeamDirectory, { getTeamById: (id: string) => this.ask({ id, teamId: id, teamName: 'Studio' }), loadTeamMembers: quiet }],
      [ContactDirectory, { getContactsFromService: quiet }],
      [RelayCredentials, {}],
      [
        LoggerService,
        {
          debug: quiet,
          info: quiet,
          log: quiet,
          performance: quiet,
          error: quiet,
          warn: (line: string) => this.warnings.push(line),
        },
      ],
    ];
    return [
      provideTestDatabase(this.indexedDB),
      provideHttpClient(),
      provideHttpClientTesting(),
      fakes.map(([provide, useValue]) => ({ provide, useValue })),
    ];
  }
}

/** Waits for work that nobody awaits. */
export async function eventually(check: () => unknown): Promise<void> {
  await expect.poll(async () => void (await check()), { interval: 10 }).toBeUndefined();
}

function personOf(userId: string): string {
  return userId.split('-')[0];
}

function userOf(id: string) {
  const linkId = personOf(id);
  const serverName = linkId[0].toUpperCase() + linkId.slice(1);
  return getUserInformationFromUserObject({ id, linkId, serverName, identity_public_key: id === 'cleo' ? null : 'key' });
}
