import { WebSocket } from 'ws';
import {
  isJson,
  NOTIFICATION_RECEIVED,
  NOTIFICATION_SERVICE_ERROR,
  NOTIFICATION_SERVICE_STARTED,
  TOKEN_UPDATED,
  tryParse,
} from '@core/records';
import type { SendToPage } from '../configuration/page-link';
import { waysTo } from './proxies';
import type { SecretFile } from './storage/secret-file';

const FIRST_RETRY_MS = 1000;
const LONGEST_RETRY_MS = 30_000;
const HANDSHAKE_TIME_MS = 15_000;
/** A line that died with its network, or while the machine slept, is noticed only by asking for an answer. */
const PING_INTERVAL_MS = 60_000;

/** Keeps a line to the push service open, and passes its token and its messages to the page unread. */
export class PushReceiver {
  private senderId?: string;
  private token?: string;
  private retryDelay = FIRST_RETRY_MS;
  private attempts = 0;

  constructor(
    private readonly pushUrl: string,
    private readonly kept: Pick<SecretFile, 'read' | 'write'>,
    private readonly send: SendToPage,
    private readonly pingInterval = PING_INTERVAL_MS,
  ) {}

  /** The page starts it after every load; the line is opened once. */
  start(senderId: string): void {
    if (!this.pushUrl) return;
    this.token ??= this.kept.read()[senderId];
    if (this.token) this.send(NOTIFICATION_SERVICE_STARTED, this.token);
    if (this.senderId !== undefined) return;
    this.senderId = senderId;
    void this.connect(senderId);
  }

  private async connect(senderId: string): Promise<void> {
    const url = new URL(this.pushUrl);
    url.searchParams.set('sender', senderId);
    if (this.token) url.searchParams.set('token', this.token); // the back end knows this device by it
    const ways = await waysTo(url);
    // A new attempt takes the next way.
    const socket = new WebSocket(url, { handshakeTimeout: HANDSHAKE_TIME_MS, ...ways[this.attempts++ % ways.length] });
    let pings: NodeJS.Timeout | undefined;
    let isAnswered = true;
    const ping = () => {
      if (!isAnswered) return socket.terminate();
      isAnswered = false;
      socket.ping();
    };

    socket.on('open', () => (pings = setInterval(ping, this.pingInterval)));
    socket.on('pong', () => (isAnswered = true));
    socket.on('message', (frame: Buffer) => this.take(senderId, tryParse(frame.toString()).value));
    socket.on('error', (error) => this.send(NOTIFICATION_SERVICE_ERROR, error.message));
    socket.on('close', () => {
      clearInterval(pings);
      setTimeout(() => void this.connect(senderId), this.retryDelay);
      this.retryDelay = Math.min(2 * this.retryDelay, LONGEST_RETRY_MS);
    });
  }

  private take(senderId: string, message: unknown): void {
    if (!isJson(message)) return;
    this.retryDelay = FIRST_RETRY_MS;
    const { token } = message;
    if (typeof token !== 'string') {
      this.send(NOTIFICATION_RECEIVED, message);
    } else if (token !== this.token) {
      this.send(this.token ? TOKEN_UPDATED : NOTIFICATION_SERVICE_STARTED, token);
      this.token = token;
      this.kept.write({ [senderId]: token });
    }
  }
}
