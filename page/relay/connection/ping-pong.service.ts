import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { QueryType, RelayMessageType, type RelayPayload } from '@core/records';
import { BehaviorSubject } from 'rxjs';
import { MqttConnectorService } from './mqtt-connector.service';

/** Tells whether the phone can be reached: a ping that stays without a pong for `ttl` marks it as away. */
@Injectable({ providedIn: 'root' })
export class PingPongService {
  private readonly connector = inject(MqttConnectorService);
  private readonly logger = inject(LoggerService);

  readonly ttl = 10_000;
  readonly isPongActive = new BehaviorSubject(true);
  /** The silence has been announced, and is not announced again until this is cleared. */
  isPhoneAlreadyOffline = false;

  private pingMessageId: string | null = null;
  private lastPingTimestamp = 0;
  /** Runs from the first ping that no pong has followed. */
  private silenceTimer?: ReturnType<typeof setTimeout>;

  sendPing(reason = ''): void {
    this.logger.info(`PingPongService: Send ping-${reason}`);
    this.lastPingTimestamp = Date.now();
    this.pingMessageId = crypto.randomUUID();
    this.connector.publishToRelayUpstream({
      messageType: RelayMessageType.ping,
      queryType: QueryType.empty,
      messageId: this.pingMessageId,
      isLive: true,
    });
    this.silenceTimer ??= setTimeout(() => this.announceSilence(), this.ttl);
  }

  /** A pong that repeats the ping's id is timed by the own clock, any other by the phone's. */
  isPayloadValid({ messageId, timestamp }: Pick<RelayPayload, 'messageId' | 'timestamp'>): boolean {
    const isInTime = (time: number) => time >= this.lastPingTimestamp && time - this.lastPingTimestamp < this.ttl;
    if (timestamp === 0 || (messageId === this.pingMessageId && isInTime(Date.now()))) return true;
    return timestamp !== undefined && isInTime(timestamp);
  }

  /** After a valid pong: no ping sent so far will announce a silence. */
  clearPingerAndVariables(): void {
    this.stopTimer();
    this.isPhoneAlreadyOffline = false;
  }

  private announceSilence(): void {
    this.stopTimer();
    if (this.isPhoneAlreadyOffline) return;
    this.logger.info('PingPongService: the phone does not answer');
    this.isPhoneAlreadyOffline = true;
    this.isPongActive.next(false);
  }

  private stopTimer(): void {
    clearTimeout(this.silenceTimer);
    this.silenceTimer = undefined;
  }
}
