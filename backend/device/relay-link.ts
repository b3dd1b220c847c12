import { connect, type MqttClient } from 'mqtt';
import { type Deployment, isJson, isLiveTopic, type RegisterInfoResponse, tryParse } from '@core/records';
import { SCRIPTED_AGENT } from '../addresses';

export type TakePublication = (topic: string, payload: object) => Promise<void>;

/** A device's two MQTT connections. Each topic goes over the one that is meant for it. */
export class RelayLink {
  private readonly persistent: MqttClient;
  private readonly live: MqttClient;
  readonly ready: Promise<unknown>;
  /** Rejects when the persistent connection has ended. */
  readonly closed: Promise<never>;

  /** Publications are handed to `take` one by one, and confirmed when it is done. It must not await an own publication. */
  constructor({ protocol, host, port, path }: Deployment['mqtt'], credentials: RegisterInfoResponse, take: TakePublication) {
    const open = (clientId: string, clean: boolean) => {
      const login = { clientId, username: credentials.mqtt_username, password: credentials.mqtt_password };
      const client = connect({
        protocol,
        host,
        port,
        path,
        ...login,
        clean,
        keepalive: 0,
        reconnectPeriod: 0,
        resubscribe: false,
        wsOptions: { headers: SCRIPTED_AGENT },
      });
      client.handleMessage = ({ topic, payload }, done) => {
        const { value } = tryParse(payload.toString());
        if (isJson(value)) void take(topic, value).finally(done);
        else done();
      };
      return client;
    };
    this.persistent = open(credentials.mqtt_persistent_client, false);
    this.live = open(credentials.mqtt_non_persistent_client, true);
    this.closed = new Promise((_, reject) => this.persistent.once('close', () => reject(new Error('the line was closed'))));
    this.closed.catch(() => undefined);
    this.ready = Promise.all(
      [this.persistent, this.live].map(
        (client) => new Promise((resolve, reject) => client.once('connect', resolve).on('error', reject)),
      ),
    );
  }

  async subscribe(topics: string[]): Promise<void> {
    const live = topics.filter(isLiveTopic);
    const persistent = topics.filter((topic) => !isLiveTopic(topic));
    await Promise.all([
      live.length > 0 && this.live.subscribeAsync(live, { qos: 0 }),
      persistent.length > 0 && this.persistent.subscribeAsync(persistent, { qos: 1 }),
    ]);
  }

  /** For a persistent topic it is done when the broker has confirmed it. */
  async publish(topic: string, payload: object): Promise<void> {
    await (isLiveTopic(topic) ? this.live : this.persistent).publishAsync(topic, JSON.stringify(payload), {
      qos: isLiveTopic(topic) ? 0 : 1,
    });
  }

  async close(): Promise<void> {
    await Promise.all([this.persistent.endAsync(true), this.live.endAsync(true)]);
  }
}
