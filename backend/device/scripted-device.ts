import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import {
  type AckPayload,
  type AnyTopicSuffix,
  type EncryptedInboxEnvelope,
  type EventPayload,
  EventType,
  generateGroupTopicList,
  GroupCategory,
  isEnvelope,
  MessageContentType,
  MessagePayloadType,
  parseMqttTopic,
  type PresencePayload,
  quoteOf,
  QuoteType,
  type RegisterInfoResponse,
  type RelayJson,
  type RelayPayload,
  type RestGroup,
  type RestUser,
  splitMqttTopic,
  type TypingPayload,
  updatePayloadBeforePublishing,
} from '@core/records';
import { addressOf, isRefusal, openingOf, readBundle } from '@relay/signal';
import type { Table } from '../store';
import { AddressBook } from './address-book';
import { type Author, completed, type Draft } from './drafts';
import { Keyring } from './keyring';
import { RelayLink } from './relay-link';
import { RestClient } from './rest-client';
import type { Stage } from './stage';

const MEMBER_ENDS = [EventType.groupMemberRemoved, EventType.groupMemberLeft];

export interface DeviceEvents {
  /** Received or sent, with `conversationRefId` as this device sees it. */
  message: [message: RelayJson];
  /** Received or sent. */
  receipt: [receipt: AckPayload];
  event: [event: EventPayload];
  /** From the account's desktops; only a phone hears these. */
  upstream: [payload: RelayPayload];
}

interface Sending {
  conversationId: string;
  messages: RelayJson[];
}

/** Turns a record into what goes to one device. */
export type Sealer = (message: RelayJson) => EncryptedInboxEnvelope | RelayJson;

/** A client like any other: it registers over REST, keeps its own sessions, and speaks to the others through the relay. */
export class ScriptedDevice extends EventEmitter<DeviceEvents> {
  readonly rest: RestClient;
  readonly addressBook: AddressBook;
  /** Every message and receipt that arrived in this run, in order; a repeated one stands there twice. */
  readonly received: RelayJson[] = [];
  readonly receipts: AckPayload[] = [];
  /** Messages that fail this are taken in without a receipt. */
  acknowledges: (message: RelayJson) => boolean = () => true;

  private readonly keyring: Keyring;
  private readonly credentials: Table<RegisterInfoResponse>;
  /** What the relay has not confirmed yet. It goes out again at the next connection, also after the back end was killed. */
  private readonly unsent: Table<Sending>;
  private link?: RelayLink;
  private lastSending: Promise<unknown> = Promise.resolve();
  /** One message or event after the other, since some wait until their sender is looked up. */
  private lastTaking: Promise<unknown> = Promise.resolve();

  constructor(
    readonly author: Author,
    accessToken: string,
    private readonly stage: Stage,
  ) {
    super();
    this.rest = new RestClient(stage.deployment, accessToken);
    this.addressBook = new AddressBook(this.rest, author);
    this.keyring = new Keyring(stage.store, author.userId);
    this.credentials = stage.store.table('credentials');
    this.unsent = stage.store.table(`unsent/${author.userId}`);
  }

  get isOnline(): boolean {
    return !!this.link;
  }

  private get isPhone(): boolean {
    return this.author.userId === this.author.linkId;
  }

  /** Registers the first time. */
  async connect(): Promise<void> {
    if (this.link) return;
    const { userId } = this.author;
    const credentials = this.credentials.get(userId) ?? (await this.register());
    await this.addressBook.loadGroups();
    const link = new RelayLink(this.stage.deployment.mqtt, credentials, (topic, payload) =>
      this.stage.play(this.take(topic, payload)),
    );
    this.link = link;
    await link.ready;
    const own: AnyTopicSuffix[] = ['inbox', 'read', 'delivered', 'events'];
    if (this.isPhone) own.push('relay/upstream', 'relay/live_upstream');
    await link.subscribe([...own.map((suffix) => parseMqttTopic(suffix, userId)), ...topicsOf(this.addressBook.knownGroups)]);
    for (const [id] of this.unsent.entries()) void this.stage.play(this.inTurn(() => this.deliver(id)));
  }

  async disconnect(): Promise<void> {
    const { link } = this;
    this.link = undefined;
    await link?.close();
  }

  /** As after a new installation: new keys, a new Signal device id, no sessions. */
  async registerAnew(): Promise<void> {
    await this.disconnect();
    this.credentials.delete(this.author.userId);
    await this.connect();
  }

  /** Sends to every device in the conversation, in order, and gives the records once the relay has confirmed them all. */
  send(conversationId: string, drafts: Draft[]): Promise<RelayJson[]> {
    return this.inTurn(async () => {
      const { group } = await this.addressBook.audienceOf(conversationId);
      if (group && !group.members?.length) throw new Error('not a member of this group');
      const messages = drafts.map((draft) => this.complete(draft, conversationId, !!group));
      const id = randomUUID();
      this.unsent.set(id, { conversationId, messages });
      await this.deliver(id);
      return messages;
    });
  }

  private async deliver(id: string): Promise<void> {
    const sending = this.unsent.get(id);
    if (!sending) return;
    const { conversationId, messages } = sending;
    for (const message of messages) this.emit('message', message);
    const { group, userIds } = await this.addressBook.audienceOf(conversationId);
    if (group?.category !== GroupCategory.large) await this.sendTo(userIds, messages);
    else await Promise.all(messages.map((message) => this.publish('ginbox', conversationId, message)));
    if (this.isOnline) this.unsent.delete(id);
  }

  complete(draft: Draft, conversationId: string, isGroup: boolean): RelayJson {
    const sequenceId = draft.sequenceId ?? this.stage.nextSequenceId();
    return updatePayloadBeforePublishing(
      completed(draft, this.author, { conversationId, isGroup, sequenceId, time: Date.now() }),
    );
  }

  /** Sends the records as they are to those devices. */
  async sendTo(userIds: string[], messages: RelayJson[]): Promise<void> {
    const sealers = await Promise.all(userIds.map((userId) => this.sealerFor(userId)));
    const copies = messages.flatMap((message) =>
      sealers.map((seal, index) => seal && this.publish('inbox', userIds[index], seal({ ...message, conversationRefId: '' }))),
    );
    await Promise.all(copies.filter((copy) => !!copy));
  }

  /** Nothing for a device that is gone or whose bundle cannot be used; one without a bundle gets plain records. */
  async sealerFor(userId: string): Promise<Sealer | undefined> {
    let user = await this.addressBook.user(userId);
    const hasSession = () => this.keyring.hasSession(addressOf(userId, user?.device_id ?? 0));
    if (user && !hasSession()) user = await this.addressBook.fetchUser(userId, true);
    if (!user) return undefined;
    const address = addressOf(userId, user.device_id ?? 0);
    if (!hasSession()) {
      const bundle = readBundle(user);
      if (!bundle) return (message) => message;
      try {
        await this.keyring.startSession(address, bundle);
      } catch (error) {
        if (isRefusal(error, 'bad-signature')) return undefined;
        throw error;
      }
    }
    return (message) => this.envelop(address, message);
  }

  /** A read receipt also goes to the own devices, where it clears the unread count. */
  async acknowledge(message: RelayJson, type: AckPayload['type']): Promise<void> {
    const { userId, linkId } = this.author;
    const receipt: AckPayload = {
      type,
      messageId: message.messageId,
      from: userId,
      fromLinkId: linkId,
      msgOriginator: message.from,
      msgOriginatorLinkId: message.fromLinkId,
      groupId: message.groupId ?? '',
      threadId: message.threadId ?? null,
      messageThreadId: message.messageThreadId ?? null,
      sequenceId: message.sequenceId,
    };
    const isRead = type === MessagePayloadType.ackRead;
    const senders = message.groupId ? [message.groupId] : this.addressBook.knownDevicesOf(message.fromLinkId!);
    const ids = isRead ? [...senders, ...this.addressBook.knownDevicesOf(linkId)] : senders;
    this.emit('receipt', receipt);
    await Promise.all(ids.map((id) => this.publish(isRead ? 'read' : 'delivered', id, receipt)));
  }

  async publishTyping(conversationId: string, threadId: string | null): Promise<void> {
    const groupId = this.addressBook.knownGroup(conversationId) ? conversationId : '';
    const notice: TypingPayload = {
      messageId: randomUUID(),
      groupId,
      encryptionMode: 'plain',
      messageThreadId: threadId,
      type: MessagePayloadType.typing,
      from: this.author.userId,
      fromLinkId: this.author.linkId,
    };
    const ids = groupId ? [groupId] : this.addressBook.knownDevicesOf(conversationId);
    await Promise.all(ids.map((id) => this.publish('typing', id, notice)));
  }

  publishPresence(): Promise<void> {
    const { userId } = this.author;
    return this.publish('status', userId, { fromUser: userId, status: { lastSeen: Date.now() } } satisfies PresencePayload);
  }

  /** Does nothing while the device is away. */
  async publish(suffix: AnyTopicSuffix, id: string, payload: object): Promise<void> {
    await this.link?.publish(parseMqttTopic(suffix, id), payload);
  }

  private async register(): Promise<RegisterInfoResponse> {
    const request = { ...(await this.keyring.renew()), apns_id: '', gcm_id: '', device_type: this.isPhone ? 'android' : 'linux' };
    return this.credentials.set(this.author.userId, await this.rest.request('POST', '/user/register-info', request));
  }

  /** One sending after the other, so that messages leave in the order of their sequence ids. */
  private inTurn<Result>(sending: () => Promise<Result>): Promise<Result> {
    const result = this.lastSending.then(() => {
      const { link } = this;
      // What waits for a confirmation when the line is closed would wait for ever, and all later sendings with it.
      return link ? Promise.race([sending(), link.closed]) : Promise.reject(new Error('the device is offline'));
    });
    this.lastSending = result.catch(() => undefined);
    return result;
  }

  private envelop(address: string, message: RelayJson): EncryptedInboxEnvelope {
    const { type, body } = this.keyring.encrypt(address, JSON.stringify(message));
    return {
      cipherType: type,
      forwarded: quoteOf(message).quoteType === QuoteType.forwarded,
      from: this.author.userId,
      fromLinkId: this.author.linkId,
      sequenceId: message.sequenceId,
      groupId: message.groupId ?? '',
      messageId: message.messageId,
      msg: body,
      sessionId: this.keyring.deviceId,
      receivers: message.conversationRefId ? [message.conversationRefId] : (message.receivers ?? []),
    };
  }

  private async take(topic: string, payload: object): Promise<void> {
    const { suffix } = splitMqttTopic(topic);
    if (suffix === 'inbox' || suffix === 'ginbox' || suffix === 'events') {
      const taking = this.lastTaking.then(() =>
        suffix === 'events'
          ? this.takeEvent(payload as EventPayload)
          : this.takeMessage(payload as RelayJson, suffix === 'ginbox'),
      );
      this.lastTaking = taking.catch(() => undefined);
      return taking;
    }
    if (suffix !== 'read' && suffix !== 'delivered') return void this.emit('upstream', payload as RelayPayload);
    this.receipts.push(payload as AckPayload);
    this.emit('receipt', payload as AckPayload);
  }

  /** Whoever has keys must begin with them, and nobody can name another person. */
  private async isProven(payload: RelayJson | EncryptedInboxEnvelope): Promise<boolean> {
    const { from, fromLinkId } = payload;
    const opening = isEnvelope(payload) ? openingOf({ type: payload.cipherType, body: payload.msg }) : undefined;
    const fits = (sender?: RestUser) =>
      !!sender &&
      sender.link_id === fromLinkId &&
      (isEnvelope(payload) ? !opening || opening.identityKey === sender.identity_public_key : !sender.identity_public_key);
    // What is remembered may be of an earlier registration.
    return fits(await this.addressBook.user(from)) || fits(await this.addressBook.fetchUser(from));
  }

  private async takeMessage(payload: RelayJson | EncryptedInboxEnvelope, isForAll: boolean): Promise<void> {
    const { userId, linkId } = this.author;
    if (payload.from === userId) return; // a large group's topic gives the sender its own messages back
    if (!isForAll && !(await this.isProven(payload))) return;
    const sender = payload.fromLinkId ?? '';
    if (!payload.groupId && !this.addressBook.knownDevicesOf(sender).includes(payload.from))
      await this.addressBook.fetchContacts();
    const record = isEnvelope(payload) ? await this.open(payload) : payload;
    if (record?.from !== payload.from || record.fromLinkId !== payload.fromLinkId) return;
    // The relay itself keeps others out of a large group's topic, and one may clear the chat of a group that one has left.
    const isFromOthers = !isForAll && sender !== linkId;
    if (record.groupId && isFromOthers && !(await this.addressBook.isMember(record.groupId, sender))) return;
    const message = { ...record, conversationRefId: record.groupId || (sender === linkId ? record.receivers![0] : sender) };
    this.stage.raiseSequenceId(message.sequenceId);
    this.received.push(message);
    this.emit('message', message);
    if (sender !== linkId && takesReceipts(message) && this.acknowledges(message)) {
      void this.stage.play(this.acknowledge(message, MessagePayloadType.ackDeliver));
    }
  }

  /** Nothing for a copy of what has been read before. */
  private async open({ from, sessionId, cipherType, msg }: EncryptedInboxEnvelope): Promise<RelayJson | undefined> {
    try {
      const text = await this.keyring.decrypt(addressOf(from, sessionId), { type: cipherType, body: msg });
      return JSON.parse(text) as RelayJson;
    } catch (error) {
      if (isRefusal(error, 'repeated')) return undefined;
      throw error;
    }
  }

  private async takeEvent(event: EventPayload): Promise<void> {
    const { group_id: groupId } = event.data;
    if (groupId && MEMBER_ENDS.includes(event.type))
      this.addressBook.forgetMembers(groupId, event.data.target_user_id_list ?? []);
    if (event.type === EventType.userUpdate) await this.addressBook.fetchContacts();
    const group = groupId && (await this.addressBook.fetchGroup(groupId));
    // A refusal means that the membership has ended meanwhile; its own event is on the way.
    if (group && group.members?.length) this.link?.subscribe(topicsOf([group])).catch(() => undefined);
    this.emit('event', event);
  }
}

/** Deletions and reactions are not acknowledged. */
export function takesReceipts(message: RelayJson): boolean {
  const { quoteType, deleteChat } = quoteOf(message);
  return !!message.from && quoteType !== QuoteType.deleted && !deleteChat && message.contentType !== MessageContentType.reaction;
}

/** With the receipts of every group: the history names the readers of each message. */
function topicsOf(groups: RestGroup[]): string[] {
  return generateGroupTopicList(groups.map((group) => ({ id: group.group_id, groupCategory: group.category }))).topicList;
}
