import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { PushReceiver } from './push-receiver';

describe('PushReceiver', () => {
  it('passes token and messages on, and comes back with its token after the line was lost', async () => {
    const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
    onTestFinished(() => server.close());
    await once(server, 'listening');
    const nextLine = () => once(server, 'connection') as Promise<[WebSocket, IncomingMessage]>;
    const send = vi.fn();
    const kept = { read: () => ({}), write: vi.fn() };
    const receiver = new PushReceiver(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/push`, kept, send);

    receiver.start('77');
    const [first] = await nextLine();
    for (const frame of ['{"token":"t1"}', 'noise', '{"data":{"type":"session_expire"}}']) first.send(frame);
    first.close();
    const [second, { url }] = await nextLine();
    second.send('{"token":"t2"}');
    await expect.poll(() => send).toHaveBeenCalledTimes(3);
    receiver.start('77'); // after a reload of the page

    expect(url).toBe('/push?sender=77&token=t1');
    expect(send.mock.calls).toEqual([
      ['push:started', 't1'],
      ['push:received', { data: { type: 'session_expire' } }],
      ['push:token-updated', 't2'],
      ['push:started', 't2'],
    ]);
    expect(kept.write).toHaveBeenLastCalledWith({ 77: 't2' });
  });

  it('opens a new line when the old one answers no more', async () => {
    const server = new WebSocketServer({ host: '127.0.0.1', port: 0, autoPong: false });
    onTestFinished(() => server.close());
    await once(server, 'listening');
    const kept = { read: () => ({}), write: vi.fn() };
    const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/push`;
    new PushReceiver(address, kept, vi.fn(), 50).start('77');
    const [line] = (await once(server, 'connection')) as [WebSocket];
    await once(line, 'ping');
    await once(server, 'connection');
  });
});
