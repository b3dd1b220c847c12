import { connect, type Socket } from 'node:net';
import type { HalyardCall } from '@core/records';
import { eLogger } from '../../configuration/logger';

const KNOCK_INTERVAL_MS = 200;

/** The one connection to the calls program. It opens with the first request, and requests leave in their order. */
export class CallsLine {
  private halyardClient?: Socket;
  private unsent: string[] = [];
  private nextKnock?: NodeJS.Timeout;

  /** While the program is starting, a connection that it refuses is tried again. At any other time the requests are lost. */
  constructor(private readonly isProgramStarting: () => boolean) {}

  makeCall({ parameters, port }: HalyardCall): void {
    if (!this.halyardClient && !this.nextKnock) this.connect(Number(port));
    if (this.halyardClient && !this.halyardClient.connecting) this.halyardClient.write(parameters);
    else this.unsent.push(parameters);
  }

  /** What has not left yet is dropped. */
  close(): void {
    clearTimeout(this.nextKnock);
    this.halyardClient?.destroy();
    this.halyardClient = this.nextKnock = undefined;
    this.unsent = [];
  }

  private connect(port: number): void {
    this.nextKnock = undefined;
    const client = (this.halyardClient = connect(port, 'localhost'));
    client.on('connect', () => {
      eLogger.info('halyard TCP connection established with the server.');
      for (const request of this.unsent.splice(0)) client.write(request);
    });
    client.on('data', (data) => eLogger.info(`halyard Data received from the server: ${data.toString()}.`));
    client.on('error', (error) => {
      if (this.halyardClient !== client) return;
      if (this.unsent.length > 0 && this.isProgramStarting()) {
        this.halyardClient = undefined;
        this.nextKnock = setTimeout(() => this.connect(port), KNOCK_INTERVAL_MS);
        return;
      }
      eLogger.error(`halyard error received from the server: ${JSON.stringify(error, undefined, 2)}.`);
      this.close();
    });
    client.on('end', () => {
      eLogger.info('halyard Requested an end to the TCP connection');
      if (this.halyardClient === client) this.halyardClient = undefined;
    });
  }
}
