import type { IClientOptions, IPublishPacket, MqttClient, Packet } from 'mqtt';
import { partlyByChance } from '../retry';

export type MqttConnect = (options: IClientOptions) => MqttClient;

export interface BrokerConnectionSettings {
  readonly loadClient: () => Promise<MqttConnect>;
  readonly options: IClientOptions;
  /** With 1 a publication is kept until the broker has confirmed it; with 0 it waits for one attempt to connect at most. */
  readonly qos: 0 | 1;
  /** The broker is told that the publication has arrived when this resolves, and sends it again when it rejects. */
  readonly receive: (topic: string, text: string) => Promise<void> | void;
  /** True at every connection, false at every loss and failed attempt. */
  readonly onStatus?: (isConnected: boolean) => void;
  /** Told of everything that the broker says, its answers to the keep-alive included. */
  readonly onHeard: () => void;
  /** What was published while nobody here could hear it comes now. Settles when that is all, or the line is lost. */
  readonly onBacklog?: (handedOver: Promise<void>) => void;
  readonly onError: (error: unknown) => void;
  /** The broker does not know this client: told at once, and as lasting after minutes of nothing else. It is still asked. */
  readonly onRefused: (isLasting: boolean) => void;
}

interface Publication {
  readonly topic: string;
  readonly text: string;
  readonly settle: (isConfirmed: boolean) => void;
  /** How many connections were closed while this was the oldest one unconfirmed. */
  losses: number;
}

/** The client has no public member for a late confirmation. */
interface PacketWriter {
  _sendPacket(packet: { cmd: 'puback'; messageId?: number }): void;
}

/** What a broker says to an unknown client, to wrong credentials, and to a login without rights. */
const REFUSALS = [2, 4, 5];
/** One that has just been started may refuse everybody until it knows its clients again. */
const LONGEST_REFUSAL_MS = 180_000;
const NOT_CONFIRMED_YET = new Error('Not confirmed yet');
/** Publications that may be read ahead of their write. More would make the write a long task. */
const LONGEST_BACKLOG = 100;
const LONGEST_ANSWER_MS = 5000;
const LISTENING_MS = 1000;
/** In characters. A slow line needs longer than that for more. */
const SENT_IN_TIME = 10_000;
const PULSE_MS = 1000;
/** A page that misses its pulse for so long has slept with its computer, or nobody could watch it. */
const LONGEST_STANDSTILL_MS = 5000;
const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 5000;
/** A broker may answer a forbidden publication by closing the connection. Repeated for ever, it would block all others. */
const MOST_LOSSES = 3;

/** The client's own way to text takes many times as long, which the phone's long lists would hold the page up with. */
const decoder = new TextDecoder();

/**
 * One connection to the broker that comes back by itself. Every attempt takes a new client; what has to outlive a client
 * (topics, unconfirmed publications) is kept here.
 */
export class BrokerConnection {
  private client?: MqttClient;
  private isConnected = false;
  private isClosed = false;
  private backlog = 0;
  private pauseMs = FIRST_PAUSE_MS;
  /** Not by the time of day, which jumps when the computer wakes or is set right. */
  private refusedSince?: number;
  private pauseTimer?: ReturnType<typeof setTimeout>;
  private readonly pulse = setInterval(() => this.feelPulse(), PULSE_MS);
  /** By the time of day, which goes on while the computer sleeps. */
  private lastPulse = Date.now();

  private readonly topics = new Set<string>();
  /** A persistent session remembers its topics, so the broker must hear of these even if it is away just now. */
  private readonly topicsToDrop = new Set<string>();
  private readonly unconfirmed = new Set<Publication>();
  private readonly subscribers = new Set<(isSubscribed: boolean) => void>();

  constructor(private readonly settings: BrokerConnectionSettings) {
    void this.connect();
  }

  /**
   * Resolves with true when the broker has confirmed it, however many connections that takes; with false when given up.
   * Once `withdrawn` is aborted it is not sent, or not again: the broker may have it already.
   */
  publish(topic: string, text: string, withdrawn?: AbortSignal): Promise<boolean> {
    if (this.isClosed || withdrawn?.aborted) return Promise.resolve(false);
    return new Promise((settle) => {
      const publication = { topic, text, settle, losses: 0 };
      this.unconfirmed.add(publication);
      withdrawn?.addEventListener('abort', () => this.settle(publication, false), { once: true });
      if (this.isConnected) this.send(publication);
    });
  }

  /** The topics hold for every later connection too. Resolves with the broker's first answer, or with false at the close. */
  subscribe(topics: readonly string[]): Promise<boolean> {
    for (const topic of topics) {
      this.topics.add(topic);
      this.topicsToDrop.delete(topic);
    }
    if (this.isClosed || topics.length === 0) return Promise.resolve(!this.isClosed);
    return new Promise((subscriber) => {
      this.subscribers.add(subscriber);
      if (this.isConnected) this.requestTopics(topics, [subscriber]);
    });
  }

  unsubscribe(topics: readonly string[]): void {
    for (const topic of topics) {
      this.topics.delete(topic);
      this.topicsToDrop.add(topic);
    }
    if (this.isConnected) this.dropTopics(topics);
  }

  /**
   * A line can die without a word, and the keep-alive takes most of a minute to notice. This has it answer at once or go, and
   * tells which.
   */
  check(): Promise<boolean> {
    const { client } = this;
    if (!client?.connected) return Promise.resolve(false);
    this.expectBacklog(client);
    return new Promise((settle) => {
      let timer: ReturnType<typeof setTimeout>;
      // In steps, so that a page that was too busy to hear the answer takes it in before the line counts as dead.
      const listen = (timeLeftMs: number) => {
        if (timeLeftMs > 0) return void (timer = setTimeout(() => listen(timeLeftMs - LISTENING_MS), LISTENING_MS));
        this.onLost(client);
        settle(false);
      };
      listen(LONGEST_ANSWER_MS);
      client.once('packetreceive', () => {
        clearTimeout(timer);
        settle(true);
      });
      client.sendPing();
    });
  }

  close(): void {
    this.isClosed = true;
    clearTimeout(this.pauseTimer);
    clearInterval(this.pulse);
    // An orderly end lets the last publication out, but would wait for ever for confirmations.
    this.client?.end(!this.isConnected || (this.settings.qos === 1 && this.unconfirmed.size > 0));
    this.client = undefined;
    this.isConnected = false;
    for (const publication of this.unconfirmed) this.settle(publication, false);
    for (const subscriber of this.subscribers) subscriber(false);
  }

  private async connect(): Promise<void> {
    try {
      const connect = await this.settings.loadClient();
      if (this.isClosed) return;
      this.adopt(connect({ ...this.settings.options, reconnectPeriod: 0, resubscribe: false }));
    } catch (error) {
      this.settings.onError(error);
      this.retry();
    }
  }

  private adopt(client: MqttClient): void {
    this.client = client;
    client.handleMessage = (packet, readOn) => void this.receive(client, packet, readOn);
    let isRefused = false;
    client.on('packetreceive', () => this.settings.onHeard());
    client.on('connect', () => client === this.client && this.onConnected());
    client.on('close', () => {
      this.noteRefusal(isRefused);
      if (client === this.client) this.noteLoss();
      this.onLost(client);
    });
    client.on('error', (error) => {
      isRefused = 'code' in error && REFUSALS.includes(Number(error.code));
      this.settings.onError(error);
    });
  }

  private noteRefusal(isRefused: boolean): void {
    const now = performance.now();
    const isFirst = this.refusedSince === undefined;
    const since = this.refusedSince ?? now;
    const isLasting = now - since >= LONGEST_REFUSAL_MS;
    this.refusedSince = isRefused && !isLasting ? since : undefined;
    if (isRefused && (isFirst || isLasting) && !this.isClosed) this.settings.onRefused(isLasting);
  }

  private noteLoss(): void {
    const [oldest] = this.unconfirmed;
    if (this.isConnected && oldest && ++oldest.losses >= MOST_LOSSES) this.settle(oldest, false);
  }

  /**
   * The client would confirm a publication when `readOn` is called, and read nothing more until then: one write to the disk
   * for each. Given an error it reads on without confirming, so that many share a write and are confirmed here, in order.
   */
  private async receive(client: MqttClient, packet: IPublishPacket, readOn: (error?: Error) => void): Promise<void> {
    if (client !== this.client) return;
    this.feelPulse();
    const isBacklogFull = ++this.backlog > LONGEST_BACKLOG;
    try {
      const received = this.settings.receive(packet.topic, decoder.decode(packet.payload as Uint8Array));
      if (!isBacklogFull) readOn(NOT_CONFIRMED_YET);
      await received;
      if (client !== this.client) return;
      if (packet.qos === 1) (client as unknown as PacketWriter)._sendPacket({ cmd: 'puback', messageId: packet.messageId });
      if (isBacklogFull) readOn(NOT_CONFIRMED_YET);
    } catch (error) {
      this.settings.onError(error);
      this.onLost(client);
    } finally {
      this.backlog--;
    }
  }

  private onConnected(): void {
    this.isConnected = true;
    this.pauseMs = FIRST_PAUSE_MS;
    this.dropTopics([...this.topicsToDrop]);
    this.requestTopics([...this.topics], [...this.subscribers]);
    for (const publication of [...this.unconfirmed]) this.send(publication);
    this.settings.onStatus?.(true);
    if (this.client) this.expectBacklog(this.client);
  }

  /** After a sleep the line may still stand, and hold all that came meanwhile. */
  private feelPulse(): void {
    const now = Date.now();
    const stoodStill = now - this.lastPulse > LONGEST_STANDSTILL_MS;
    this.lastPulse = now;
    if (stoodStill && this.client?.connected) this.expectBacklog(this.client);
  }

  /** Nothing says where it ends, but a whole way to the broker and back on which nothing else comes. */
  private expectBacklog(client: MqttClient): void {
    const handOver = (done: () => void) => {
      let isQuiet = false;
      const listen = ({ cmd }: Packet) => {
        if (cmd === 'publish') isQuiet = false;
        if (cmd !== 'pingresp') return;
        if (isQuiet) return end();
        isQuiet = true;
        client.sendPing();
      };
      const end = () => {
        client.off('packetreceive', listen);
        client.off('close', end);
        done();
      };
      client.on('packetreceive', listen);
      client.on('close', end);
      client.sendPing();
    };
    this.settings.onBacklog?.(new Promise(handOver));
  }

  private onLost(client: MqttClient): void {
    if (client !== this.client) return;
    this.client = undefined;
    client.end(true);
    if (this.settings.qos === 0) for (const publication of this.unconfirmed) this.settle(publication, false);
    this.isConnected = false;
    this.retry();
  }

  private retry(): void {
    if (this.isClosed) return;
    this.pauseTimer = setTimeout(() => void this.connect(), partlyByChance(this.pauseMs));
    this.pauseMs = Math.min(2 * this.pauseMs, LONGEST_PAUSE_MS);
    this.settings.onStatus?.(false);
  }

  private send(publication: Publication): void {
    const { client } = this;
    const timer = setTimeout(() => {
      const [oldest] = this.unconfirmed;
      if (client === this.client && publication === oldest && oldest.text.length <= SENT_IN_TIME) void this.check();
    }, LONGEST_ANSWER_MS);
    client?.publish(publication.topic, publication.text, { qos: this.settings.qos }, (error) => {
      clearTimeout(timer);
      if (!error && client === this.client) this.settle(publication, true);
    });
  }

  private settle(publication: Publication, isConfirmed: boolean): void {
    this.unconfirmed.delete(publication);
    publication.settle(isConfirmed);
  }

  private requestTopics(topics: readonly string[], subscribers: ((isSubscribed: boolean) => void)[]): void {
    const { client } = this;
    if (topics.length === 0) return;
    client?.subscribe([...topics], { qos: this.settings.qos }, (error) => {
      // Cut off before the answer: the next connection asks again.
      if (client !== this.client || !client.connected) return;
      if (error) this.settings.onError(error);
      for (const subscriber of subscribers) {
        this.subscribers.delete(subscriber);
        subscriber(!error);
      }
    });
  }

  private dropTopics(topics: readonly string[]): void {
    if (topics.length === 0) return;
    this.client?.unsubscribe([...topics], (error) => {
      if (!error) for (const topic of topics) this.topicsToDrop.delete(topic);
    });
  }
}
