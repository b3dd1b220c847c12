import { Duplex, Readable } from 'node:stream';
import { Aedes, type Client, type PublishPacket } from 'aedes';
import type { WebSocket } from 'ws';
import type { Letter } from './mailboxes';

/** What the protocol asks of the relay behind it. */
export interface MqttHandlers {
  /** The MQTT return code: 0 admits the client. */
  authenticate(client: Client, username: string, password: string): number;
  /** The subscriptions that a persistent client left behind. */
  storedTopics(clientId: string): string[];
  connected(client: Client): void;
  disconnected(client: Client): void;
  /** False refuses the subscription. */
  subscribe(client: Client, topic: string): boolean;
  unsubscribe(client: Client, topics: string[]): void;
  /** False leaves the publication unconfirmed. */
  publish(client: Client, letter: Letter): boolean | Promise<boolean>;
  /** The client has confirmed the oldest letter that it had not confirmed yet. */
  confirmed(client: Client): void;
}

/**
 * Speaks MQTT over WebSockets, through Aedes, and leaves routing and queues to the handlers. Aedes' own would confirm a
 * publication before storing it and before what it has just sent to that client, keep refused subscriptions, and let new
 * publications overtake a returning client's queue.
 */
export class MqttFront {
  private constructor(private readonly broker: Aedes) {}

  static async open(handlers: MqttHandlers): Promise<MqttFront> {
    const broker = await Aedes.createBroker({
      mq: NO_ROUTING,
      persistence: sessionsOf(handlers),
      queueLimit: Infinity,
      authenticate: (client, username = '', password, done) => {
        const returnCode = handlers.authenticate(client, username, password?.toString() ?? '');
        done(returnCode ? Object.assign(new Error('refused'), { returnCode }) : null, !returnCode);
      },
      authorizeSubscribe: (client, wanted, done) =>
        done(null, handlers.subscribe(client, wanted.topic) ? { ...wanted, qos: 1 } : null),
      authorizePublish: (client, packet, done) => {
        const isTaken = !!client && handlers.publish(client, { topic: packet.topic, payload: packet.payload.toString() });
        if (client && packet.qos === 1) void confirm(client, packet, isTaken);
        packet.qos = 0;
        done();
      },
    });
    broker.on('clientReady', (client) => handlers.connected(client));
    broker.on('clientDisconnect', (client) => handlers.disconnected(client));
    broker.on('unsubscribe', (topics, client) => handlers.unsubscribe(client, topics));
    broker.on('ack', (_, client) => handlers.confirmed(client));
    return new MqttFront(broker);
  }

  accept(socket: WebSocket): void {
    this.broker.handle(streamOf(socket));
  }

  send(client: Client, { topic, payload }: Letter, qos: 0 | 1): void {
    const writing = new Promise<void>((resolve) =>
      client.publish({ cmd: 'publish', topic, payload, qos, dup: false, retain: false }, () => resolve()),
    );
    lastWriting.set(client, writing);
  }

  close(): Promise<void> {
    return new Promise((resolve) => this.broker.close(resolve));
  }
}

/** By client: settles when the last letter sent to it is on its way. */
const lastWriting = new WeakMap<Client, Promise<void>>();

async function confirm(client: Client, { messageId = 0 }: PublishPacket, isTaken: boolean | Promise<boolean>): Promise<void> {
  if (!(await isTaken)) return;
  await lastWriting.get(client);
  const [puback, remainingLength] = [0x40, 2];
  if (!client.closed) client.conn.write(Buffer.of(puback, remainingLength, messageId >> 8, messageId & 0xff));
}

const NO_ROUTING = {
  on: (_topic: string, _deliver: unknown, done?: () => void) => done?.(),
  removeListener: (_topic: string, _deliver: unknown, done?: () => void) => done?.(),
  emit: (_packet: unknown, done: () => void) => done(),
  close: (done: () => void) => done(),
};

/** What Aedes would have its store do, and the relay's mailboxes do already. */
// prettier-ignore
const LEFT_TO_THE_RELAY = [
  'setup', 'addSubscriptions', 'removeSubscriptions', 'cleanSubscriptions', 'storeRetained', 'putWill', 'delWill',
  'outgoingEnqueue', 'outgoingEnqueueCombi', 'outgoingUpdate', 'outgoingClearMessageId',
  'incomingStorePacket', 'incomingDelPacket',
];

function sessionsOf(handlers: MqttHandlers): object {
  const nothing = async () => {};
  const none = () => Readable.from([]);
  return {
    subscriptionsByClient: ({ id }: Client) => Promise.resolve(handlers.storedTopics(id).map((topic) => ({ topic, qos: 1 }))),
    subscriptionsByTopic: () => Promise.resolve([]),
    incomingGetPacket: () => Promise.reject(new Error('not kept')),
    ...Object.fromEntries(['outgoingStream', 'createRetainedStreamCombi', 'streamWill'].map((name) => [name, none])),
    ...Object.fromEntries(LEFT_TO_THE_RELAY.map((name) => [name, nothing])),
  };
}

/**
 * Unlike the stream that `ws` offers, it sends the many small pieces of a packet as one frame, and each `read()` gives all
 * that has arrived: Aedes reads once for each "readable", however many frames came by then.
 */
function streamOf(socket: WebSocket): Duplex {
  const stream = new Duplex({
    read: () => undefined,
    writev: (pieces, done) => socket.send(Buffer.concat(pieces.map(({ chunk }) => chunk as Buffer)), () => done()),
    destroy: (error, done) => {
      socket.close();
      done(error);
    },
  });
  const read = stream.read.bind(stream);
  stream.read = (size) => read(size ?? stream.readableLength) as unknown;
  socket.on('message', (data: Buffer) => stream.push(data));
  socket.on('close', () => stream.push(null));
  return stream;
}
