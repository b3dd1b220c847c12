/*
 * Routes publications between devices and the back end on top of an MQTT front that only reports
 * events. A client is first authenticated, then welcomed with its waiting letters, and from then
 * on counts as online. What it publishes is checked against the rights, logged, shown to observers
 * and then held or routed. Persistent clients have queue and subscriptions in the mailboxes, so
 * these outlast a connection; live clients have only a topic set in memory. Letters and
 * confirmations can be held back by switches until `release` lets them go, letters first.
 */
import type { Client } from 'aedes';
import type { WebSocket } from 'ws';
import { type AnyTopicSuffix, isJson, isLiveTopic, parseMqttTopic, splitMqttTopic, tryParse } from '@core/records';
import type { Switches, SwitchValues } from '../control/switches';
import type { TrafficLog } from '../control/traffic-log';
import { type Accounts, callsClientsOf, type Device, type Registration } from '../directory/accounts';
import { isSameSecret } from '../secrets';
import type { Store } from '../store';
import { type Letter, Mailboxes } from './mailboxes';
import { MqttFront } from './mqtt-front';
import type { TopicRights } from './topic-rights';

/** A publication of a device, as the back end's own services see it. */
export interface Publication {
  /**
   * `id` and `suffix` are the two halves of the topic, and `payload` is the parsed JSON.
   */
  sender: Device;
  id: string;
  suffix: AnyTopicSuffix;
  payload: Record<string, unknown>;
}

interface Connection {
  client: Client;
  userId: string;
  /** Of a live connection; those of a persistent one lie in its mailbox. */
  topics: Set<string>;
  /** The keys of the letters sent and not confirmed, oldest first. */
  unconfirmed: string[];
}

/**
 * Return codes of the MQTT 3.1.1 connection answer: 2 rejects the client identifier, 4 the user
 * name or password.
 */
const RETURN_CODE = { accepted: 0, foreignClientId: 2, badCredentials: 4 };

/** The MQTT broker: checks who speaks, queues for persistent sessions, and passes live topics on to whoever is there. */
export class Relay {
  private readonly mailboxes: Mailboxes;
  /**
   * Filled at authentication, so earlier than `online`. Keyed by the client object, not its id, so
   * that two connections with the same id never share a list of unconfirmed letters.
   */
  private readonly admitted = new WeakMap<Client, Connection>();
  /** By client id, from the moment a client's queue has been sent. */
  private readonly online = new Map<string, Connection>();
  /**
   * By topic, in memory only: after a restart a subscriber gets no last status until a new one is
   * routed.
   */
  private readonly lastStatus = new Map<string, Letter>();
  private readonly observers: ((publication: Publication) => void)[] = [];
  private held: Letter[] = [];
  private heldConfirmations: (() => void)[] = [];
  /**
   * Set by `start`, which must have run before a socket is accepted or a letter sent.
   */
  private front!: MqttFront;

  constructor(
    store: Store,
    private readonly accounts: Accounts,
    private readonly rights: TopicRights,
    private readonly switches: Switches,
    private readonly log: TrafficLog,
  ) {
    this.mailboxes = new Mailboxes(store);
  }

  async start(): Promise<void> {
    this.front = await MqttFront.open({
      authenticate: (client, userId, password) => this.authenticate(client, userId, password),
      storedTopics: (clientId) => this.mailboxes.topicsOf(clientId),
      connected: (client) => this.welcome(this.admitted.get(client)!),
      // When a client reconnects under the same id, the old connection may report its end after
      // the new one is online. Comparing the client objects keeps that late report from removing
      // the new entry.
      disconnected: (client) => this.online.get(client.id)?.client === client && this.online.delete(client.id),
      subscribe: (client, topic) => this.subscribe(client, topic),
      unsubscribe: (client, topics) => this.unsubscribe(client.id, topics),
      publish: (client, letter) => this.take(client, letter),
      // Takes the oldest key off the list. Letters sent without a mailbox key hold a place there
      // too, otherwise a confirmation would be matched to the wrong letter.
      confirmed: (client) => this.mailboxes.confirm(client.id, this.admitted.get(client)!.unconfirmed.shift() ?? ''),
    });
  }

  accept(socket: WebSocket): void {
    this.front.accept(socket);
  }

  observe(observer: (publication: Publication) => void): void {
    this.observers.push(observer);
  }

  /** Publishes as the back end. */
  publish(topic: string, content: object): void {
    // Back end publications skip the rights check and the observers, but the hold switch applies
    // to them as well.
    const letter = { topic, payload: JSON.stringify(content) };
    this.log.add({ kind: 'publication', ...letter, client: 'backend', scripted: false, refused: false });
    this.holdOrRoute(letter);
  }

  /**
   * Subscribes on the client's behalf before it has ever connected, so that messages queue from
   * the registration on.
   */
  openInbox(userId: string, { persistentClient }: Registration): void {
    this.mailboxes.subscribe(persistentClient, parseMqttTopic('inbox', userId));
  }

  endSession(registration: Registration): void {
    for (const clientId of clientIdsOf(registration)) {
      this.mailboxes.discard(clientId);
      this.online.get(clientId)?.client.close();
    }
  }

  isSubscribed({ registration }: Device, topic: string): boolean {
    return !!registration && this.mailboxes.subscribersOf(topic).has(registration.persistentClient);
  }

  /**
   * Needs both the persistent and the live connection; one alone counts as offline, and the
   * clients for calls do not matter.
   */
  isOnline({ registration }: Device): boolean {
    return !!registration && this.online.has(registration.persistentClient) && this.online.has(registration.liveClient);
  }

  /** How many publications the device has not confirmed yet. */
  queueLength({ registration }: Device): number {
    return registration ? this.mailboxes.waitingFor(registration.persistentClient).length : 0;
  }

  /** Ends those of the device's subscriptions to a group or team to which it has no right any more. */
  dropSubscriptions(device: Device, id: string): void {
    const { persistentClient, liveClient } = device.registration!;
    const topics = [...this.mailboxes.topicsOf(persistentClient), ...(this.online.get(liveClient)?.topics ?? [])];
    // The rights are asked anew here, so membership must have been changed before this is called,
    // or nothing is lost. The device must have a registration.
    const lost = topics.filter((topic) => splitMqttTopic(topic).id === id && !this.rights.maySubscribe(device, topic));
    for (const clientId of [persistentClient, liveClient]) this.unsubscribe(clientId, lost);
  }

  /** Drops the connections of all real desktops. */
  cut(): void {
    // Iterates over a copy, because a closing client removes itself from `online`.
    for (const { client, userId } of [...this.online.values()]) if (!this.accounts.device(userId)?.isScripted) client.close();
  }

  /**
   * With letters a and b held, 'reversed' routes b, a and 'doubled' routes a, a, b, b. Routing
   * does not ask the hold switch again, so nothing returns to the list. Confirmations run last, so
   * that a publisher gets its held letters before its confirmation.
   */
  release(order: Exclude<SwitchValues['hold'], true>): void {
    const letters = order === 'reversed' ? this.held.toReversed() : this.held;
    this.held = [];
    for (const letter of order === 'doubled' ? letters.flatMap((one) => [one, one]) : letters) this.route(letter);
    for (const confirm of this.heldConfirmations.splice(0)) confirm();
  }

  async stop(): Promise<void> {
    // Held letters exist only in memory; routing them before the front closes puts them into the
    // mailboxes.
    this.release('in-order');
    await this.front.close();
  }

  private authenticate(client: Client, userId: string, password: string): number {
    const registration = this.accounts.device(userId)?.registration;
    if (!registration || !isSameSecret(password, registration.mqttPassword)) return RETURN_CODE.badCredentials;
    if (!clientIdsOf(registration).includes(client.id)) return RETURN_CODE.foreignClientId;
    // A clean session starts without anything stored under its client id.
    if (client.clean) this.mailboxes.discard(client.id);
    this.admitted.set(client, { client, userId, topics: new Set(), unconfirmed: [] });
    return RETURN_CODE.accepted;
  }

  private welcome(connection: Connection): void {
    const { client } = connection;
    if (client.closed) return;
    this.online.set(client.id, connection);
    // Runs without a pause after the client is put online: an earlier letter is already in the
    // queue, a later one comes through `route`, so none is missed or sent twice.
    for (const [key, letter] of this.mailboxes.waitingFor(client.id)) this.send(connection, letter, key);
  }

  private subscribe(client: Client, topic: string): boolean {
    const device = this.deviceOf(client);
    if (!device || !this.rights.maySubscribe(device, topic)) return false;
    if (client.clean) this.admitted.get(client)!.topics.add(topic);
    else this.mailboxes.subscribe(client.id, topic);
    const status = this.lastStatus.get(topic);
    if (status) this.send(this.admitted.get(client)!, status);
    return true;
  }

  private unsubscribe(clientId: string, topics: string[]): void {
    this.mailboxes.unsubscribe(clientId, topics);
    for (const topic of topics) this.online.get(clientId)?.topics.delete(topic);
  }

  /** A refused publication is confirmed and dropped: closing the line would only make the client repeat it for ever. */
  private take(client: Client, letter: Letter): boolean | Promise<boolean> {
    const sender = this.deviceOf(client);
    // A client whose registration has ended gets no confirmation.
    if (!sender) return false;
    const { topic } = letter;
    const payload = tryParse(letter.payload).value;
    const refused = !this.rights.mayPublish(sender, topic, payload);
    this.log.add({ kind: 'publication', ...letter, client: sender.userId, scripted: sender.isScripted, refused });
    if (refused) return true;
    if (isJson(payload)) for (const observer of this.observers) observer({ sender, ...splitMqttTopic(topic), payload });
    this.holdOrRoute(letter);
    // These senders and topics return before the switch is asked, so they cannot use up a
    // 'no-confirm' that is limited to a number of times.
    if (sender.isScripted || isLiveTopic(topic)) return true;
    // The letter has been routed by now: the switch withholds only the confirmation, not the
    // effect.
    if (this.switches.take('no-confirm', topic)) return false;
    // A client has one line: whatever was published for it before comes before the confirmation.
    const isLineHeld = this.held.some((waiting) => this.mailboxes.subscribersOf(waiting.topic).has(client.id));
    return !isLineHeld || new Promise((resolve) => this.heldConfirmations.push(() => resolve(true)));
  }

  private holdOrRoute(letter: Letter): void {
    if (this.switches.take('hold', letter.topic)) this.held.push(letter);
    else this.route(letter);
  }

  private route(letter: Letter): void {
    const { topic } = letter;
    if (splitMqttTopic(topic).suffix === 'status') this.lastStatus.set(topic, letter);
    // Reaches live clients only, since the topic set of a persistent connection stays empty; no
    // client is served by both loops.
    for (const connection of this.online.values()) if (connection.topics.has(topic)) this.send(connection, letter);
    for (const clientId of this.mailboxes.subscribersOf(topic)) {
      const connection = this.online.get(clientId);
      // Queued even when the client is online, because the letter must survive until it is
      // confirmed. Live topics are never queued and are lost on whoever is away.
      const key = isLiveTopic(topic) ? undefined : this.mailboxes.enqueue(clientId, letter);
      if (connection) this.send(connection, letter, key);
    }
  }

  /** A persistent connection confirms all that it gets, in order, which is how a confirmation finds its letter. */
  private send({ client, unconfirmed }: Connection, letter: Letter, key = ''): void {
    // Clean clients get QoS 0, which has no confirmation, so nothing is noted for them.
    if (!client.clean) unconfirmed.push(key);
    this.front.send(client, letter, client.clean ? 0 : 1);
  }

  /** Nothing once the registration that the client belongs to has ended. */
  private deviceOf(client: Client): Device | undefined {
    const device = this.accounts.device(this.admitted.get(client)?.userId ?? '');
    return device?.registration && clientIdsOf(device.registration).includes(client.id) ? device : undefined;
  }
}

function clientIdsOf(registration: Registration): string[] {
  return [registration.persistentClient, registration.liveClient, ...callsClientsOf(registration)];
}
