import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { type AckAggregate, ackChannelName, isJson, tryParse } from '@core/records';
import type { Groups } from '../directory/groups';
import type { Tokens } from '../sign-in/tokens';

interface Command {
  id?: number;
  connect?: { token?: string };
  subscribe?: { channel?: string };
  unsubscribe?: { channel?: string };
}

interface Subscriber {
  /** Known once it has shown a token. */
  linkId?: string;
  channels: Set<string | undefined>;
}

const PING_SECONDS = 25;
const DENIED = { error: { code: 103, message: 'permission denied' } };

/** The acknowledgement channel: tells a group's members the counts of its messages as they change. */
export class CountsChannel {
  private readonly subscribers = new Map<WebSocket, Subscriber>();

  constructor(
    private readonly tokens: Tokens,
    private readonly groups: Groups,
  ) {}

  accept(socket: WebSocket): void {
    const subscriber: Subscriber = { channels: new Set() };
    const pings = setInterval(() => socket.send('{}'), PING_SECONDS * 1000);
    this.subscribers.set(socket, subscriber);
    socket.on('close', () => {
      clearInterval(pings);
      this.subscribers.delete(socket);
    });
    socket.on('message', (frame: Buffer) => {
      for (const line of frame.toString().split('\n')) {
        const { value: command } = tryParse(line);
        if (!isJson(command) || !command['id']) continue; // the answer to a ping
        socket.send(JSON.stringify({ id: command['id'], ...this.obey(subscriber, command) }));
      }
    });
  }

  publish(groupId: string, data: AckAggregate): void {
    const channel = ackChannelName(groupId);
    const members = this.groups.find(groupId)?.members ?? [];
    for (const [socket, { linkId = '', channels }] of this.subscribers) {
      if (channels.has(channel) && members.includes(linkId)) socket.send(JSON.stringify({ push: { channel, pub: { data } } }));
    }
  }

  cut(): void {
    for (const socket of this.subscribers.keys()) socket.terminate();
  }

  private obey(subscriber: Subscriber, { connect, subscribe, unsubscribe }: Command): object {
    if (connect) {
      subscriber.linkId = this.tokens.find('counts', String(connect.token))?.linkId;
      return subscriber.linkId ? { connect: { client: randomUUID(), version: '1', ping: PING_SECONDS, pong: true } } : DENIED;
    }
    if (unsubscribe) {
      subscriber.channels.delete(unsubscribe.channel);
      return { unsubscribe: {} };
    }
    if (!this.groups.of(subscriber.linkId ?? '').some(({ id }) => ackChannelName(id) === subscribe?.channel)) return DENIED;
    subscriber.channels.add(subscribe?.channel);
    return { subscribe: {} };
  }
}
