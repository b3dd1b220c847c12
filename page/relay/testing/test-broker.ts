import type { Provider } from '@angular/core';
import type { IClientOptions, MqttClient } from 'mqtt';
import { vi } from 'vitest';
import { MQTT_CLIENT } from '../connection/mqtt-connector.service';
import { RelayCredentials } from '../directory';

type Callback = (error?: Error) => void;
type Listener = (detail?: unknown) => void;

/** Takes the place of the relay and its client library. Nothing happens unless the test says so. */
export class TestBroker {
  private readonly clients = new Map<string, TestClient>();

  readonly providers: Provider[] = [
    { provide: MQTT_CLIENT, useValue: () => Promise.resolve((options: IClientOptions) => this.dial(options)) },
    {
      provide: RelayCredentials,
      useValue: {
        getMqttPersistentClient: () => 'persistent',
        getMqttNonPersistentClient: () => 'live',
        getMqttUserName: () => 'user',
        getMqttPassword: () => 'password',
      },
    },
  ];

  /** Waits for the program's next attempt on that connection, and accepts it. */
  async accept(clientId: 'persistent' | 'live' = 'persistent'): Promise<TestClient> {
    const client = await this.nextAttempt(clientId);
    client.connected = true;
    client.emit('connect');
    return client;
  }

  /** Waits for the next attempt on the persistent connection, and answers it with a return code; with none it does not answer. */
  async refuse(code?: number): Promise<void> {
    const client = await this.nextAttempt('persistent');
    client.emit('error', Object.assign(new Error('refused'), { code }));
    client.cut();
  }

  private async nextAttempt(clientId: string): Promise<TestClient> {
    const client = await vi.waitUntil(() => this.clients.get(clientId), { interval: 5, timeout: 45_000 });
    this.clients.delete(clientId);
    return client;
  }

  private dial({ clientId = '' }: IClientOptions): MqttClient {
    const client = new TestClient(() => this.clients.get(clientId) === client && this.clients.delete(clientId));
    this.clients.set(clientId, client);
    return client as unknown as MqttClient;
  }
}

export class TestClient {
  connected = false;
  /** Answers nothing any more, and says nothing of it. */
  isDead = false;
  readonly topics = new Set<string>();
  readonly droppedTopics: string[] = [];
  readonly published: { topic: string; payload: Record<string, unknown>; confirm: () => void }[] = [];
  handleMessage?: (packet: { topic: string; payload: Uint8Array; qos: 1; messageId: number }, readOn: Callback) => void;

  private readonly confirmations: (() => void)[] = [];
  private readonly listeners = new Map<string, Set<Listener>>();

  constructor(private readonly onEnd: () => void) {}

  /** Resolves when the program has confirmed the publication. */
  deliver(topic: string, payload: unknown): Promise<void> {
    return new Promise((resolve) => {
      const messageId = this.confirmations.push(resolve);
      this.emit('packetreceive', { cmd: 'publish' });
      const packet = { topic, payload: new TextEncoder().encode(JSON.stringify(payload)), qos: 1, messageId } as const;
      this.handleMessage?.(packet, (error) => error || resolve());
    });
  }

  _sendPacket({ messageId }: { messageId: number }): void {
    this.confirmations[messageId - 1]();
  }

  cut(): void {
    this.connected = false;
    this.emit('close');
  }

  emit(event: string, detail?: unknown): void {
    for (const listener of [...(this.listeners.get(event) ?? [])]) listener(detail);
  }

  on(event: string, listener: Listener): void {
    this.listeners.set(event, (this.listeners.get(event) ?? new Set()).add(listener));
  }

  off(event: string, listener: Listener): void {
    this.listeners.get(event)?.delete(listener);
  }

  once(event: string, listener: Listener): void {
    const listenOnce = (detail?: unknown) => {
      this.off(event, listenOnce);
      listener(detail);
    };
    this.on(event, listenOnce);
  }

  sendPing(): void {
    if (!this.isDead) this.answerPing();
  }

  answerPing(): void {
    this.emit('packetreceive', { cmd: 'pingresp' });
  }

  publish(topic: string, text: string, _options: unknown, done: Callback): void {
    this.published.push({ topic, payload: JSON.parse(text) as Record<string, unknown>, confirm: () => done() });
  }

  subscribe(topics: string[], _options: unknown, done: Callback): void {
    for (const topic of topics) this.topics.add(topic);
    done();
  }

  unsubscribe(topics: string[], done: Callback): void {
    for (const topic of topics) this.topics.delete(topic);
    this.droppedTopics.push(...topics);
    done();
  }

  end(): void {
    this.connected = false;
    this.onEnd();
  }
}
