import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { QueryType, RelayMessageType } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { BehaviorSubject } from 'rxjs';
import { MqttConnectorService } from './mqtt-connector.service';

/** Tells whether the phone can be reached: it is away when a ping is followed by nothing for `ttl`, until it says something. */
@Injectable({ providedIn: 'root' })
export class PingPongService {
  private readonly connector = inject(MqttConnectorService);
  private readonly logger = inject(LoggerService);

  readonly ttl = 10_000;
  readonly isPongActive = new BehaviorSubject(true);

  /** Runs from the first ping that no answer has followed. */
  private silenceTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => this.clearPingerAndVariables());
  }

  sendPing(reason = ''): void {
    this.logger.info(`PingPongService: Send ping-${reason}`);
    this.ping();
  }

  /** For whatever comes from the phone: all of it is a sign of life. */
  clearPingerAndVariables(): void {
    clearTimeout(this.silenceTimer);
    this.silenceTimer = undefined;
    this.isPongActive.next(true);
  }

  private ping(): void {
    this.connector.publishToRelayUpstream({
      messageType: RelayMessageType.ping,
      queryType: QueryType.empty,
      messageId: crypto.randomUUID(),
      isLive: true,
    });
    this.silenceTimer ??= setTimeout(() => this.takeSilence(), this.ttl);
  }

  private takeSilence(): void {
    this.silenceTimer = undefined;
    if (this.isPongActive.value) {
      this.logger.info('PingPongService: the phone does not answer');
      this.isPongActive.next(false);
    }
    // A phone that comes back does not say so by itself.
    this.ping();
  }
}
