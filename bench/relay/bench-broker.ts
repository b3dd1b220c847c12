import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { Client } from 'aedes';
import { WebSocketServer } from 'ws';
import type { Letter } from '../../backend/relay/mailboxes';
import { MqttFront } from '../../backend/relay/mqtt-front';

/** A relay that keeps and checks nothing, so that what is measured is the page. It ends with the test. */
export async function startBenchBroker() {
  let persistentClient: Client | undefined;
  let receiptCount = 0;
  const front = await MqttFront.open({
    authenticate: () => 0,
    storedTopics: () => [],
    connected: (client) => (persistentClient = client.clean ? persistentClient : client),
    disconnected: () => undefined,
    subscribe: () => true,
    unsubscribe: () => undefined,
    publish: (_, { topic }) => {
      if (topic.endsWith('/delivered')) receiptCount++;
      return true;
    },
    confirmed: () => undefined,
  });
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 }).on('connection', (socket) => front.accept(socket));
  await once(server, 'listening');
  onTestFinished(async () => {
    for (const socket of server.clients) socket.terminate();
    await front.close();
    server.close();
  });

  return {
    port: (server.address() as AddressInfo).port,
    /** Hands the letters over all at once, as a relay does with a waiting queue. Resolves at the last one's receipt. */
    async deliver(letters: Letter[]): Promise<void> {
      const client = await vi.waitUntil(() => persistentClient);
      const expected = receiptCount + letters.length;
      for (const letter of letters) front.send(client, letter, 1);
      await vi.waitUntil(() => receiptCount >= expected, { interval: 5, timeout: 600_000 });
    },
  };
}
