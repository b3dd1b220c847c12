import { DestroyRef, inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { type AckAggregate, ackChannelName, isJson } from '@core/records';
import type { Centrifuge } from 'centrifuge';
import { Subject } from 'rxjs';
import { RelayCredentials } from '../directory';
import { ConnectionState } from './connection-state';
import { Holders } from './holders';

const RECONNECT_DELAY_MS = 3000;
const CHANNEL_PREFIX = ackChannelName('');

/** The acknowledgement channel: live counts of receipts, for open groups that do not collect one from every member. */
@Injectable({ providedIn: 'root' })
export class CentrifugalService {
  private readonly credentials = inject(RelayCredentials);
  private readonly connections = inject(ConnectionState);
  private readonly logger = inject(LoggerService);

  readonly ackAggregate$ = new Subject<{ conversationId: string; aggregate: AckAggregate }>();
  /** The id of a group whose channel has begun to deliver, or begun again: what it published before is lost. */
  readonly subscribed$ = new Subject<string>();

  private readonly holders = new Holders();
  private client?: Centrifuge;
  private reconnectTimer?: ReturnType<typeof setTimeout>;
  /** Tells an `init` that was overtaken while the client's code was loading. */
  private run = 0;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.destroy());
  }

  /** Connects with the stored address and token, and keeps trying until `destroy`. Never rejects. */
  async init(): Promise<void> {
    this.destroy();
    const { run } = this;
    try {
      const url = this.credentials.getWebsocketAcknowledgementUrl();
      if (!url) throw new Error('No address is stored');
      const { Centrifuge } = await import('centrifuge');
      if (run !== this.run) return;
      const token = this.credentials.getWebsocketToken() ?? '';
      const delays = { minReconnectDelay: RECONNECT_DELAY_MS, maxReconnectDelay: RECONNECT_DELAY_MS };
      this.connect(new Centrifuge(url + environment.websocket.path, { token, ...delays }));
    } catch (error) {
      this.logger.error('CentrifugalService cannot start', error);
      this.connections.websocketConnectionStatus$.next(false);
    }
  }

  destroy(): void {
    this.run++;
    clearTimeout(this.reconnectTimer);
    const { client } = this;
    this.client = undefined;
    client?.disconnect();
  }

  /** The channel stays, over every reconnection, until its last holder, such as a column, has let go of it. */
  subscribeToChannel(channel: string, holder: object): void {
    this.holders.add(channel, holder);
    this.subscribe(channel);
  }

  unSubscribeFromChannel(channel: string, holder: object): void {
    if (!this.holders.release(channel, holder)) return;
    const subscription = this.client?.getSubscription(channel) ?? null;
    subscription?.unsubscribe();
    this.client?.removeSubscription(subscription);
  }

  private connect(client: Centrifuge): void {
    this.client = client;
    const report = (state: string) => {
      if (client !== this.client) return;
      this.logger.info(`CentrifugalService ${state}`);
      this.connections.websocketConnectionStatus$.next(state === 'connected');
    };
    client.on('connecting', () => report('connecting'));
    client.on('connected', () => {
      report('connected');
      for (const channel of this.holders.names()) this.subscribe(channel);
    });
    // The client comes back by itself after a lost line, but not after the server has sent it away.
    client.on('disconnected', () => {
      report('disconnected');
      if (client !== this.client) return;
      clearTimeout(this.reconnectTimer);
      this.reconnectTimer = setTimeout(() => client.connect(), RECONNECT_DELAY_MS);
    });
    client.connect();
  }

  private subscribe(channel: string): void {
    if (!this.client) return;
    const subscription =
      this.client.getSubscription(channel) ??
      this.client
        .newSubscription(channel)
        .on('subscribed', () => this.subscribed$.next(channel.slice(CHANNEL_PREFIX.length)))
        .on('publication', ({ data }) => this.passOn(channel, data))
        .on('error', ({ type }) => this.logger.warn(`CentrifugalService subscription error on ${channel}: ${type}`));
    subscription.subscribe();
  }

  private passOn(channel: string, data: unknown): void {
    if (isAggregate(data)) this.ackAggregate$.next({ conversationId: channel.slice(CHANNEL_PREFIX.length), aggregate: data });
    else this.logger.warn(`CentrifugalService dropped a malformed publication on ${channel}`);
  }
}

function isAggregate(data: unknown): data is AckAggregate {
  return isJson(data) && typeof data['message_id'] === 'string' && [data['read'], data['delivered']].every(Number.isInteger);
}
