import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { WebSocket, WebSocketServer } from 'ws';
import { serve } from '../testing/fixtures';
import { request } from './http-client';
import { systemProxies, waysTo } from './proxies';

/** A proxy that knows every name as this machine, and tells what it was asked for. */
async function startProxy() {
  const asked: (string | undefined)[] = [];
  const proxy = createServer((request, response) => {
    asked.push(request.url);
    response.end('by the proxy');
  });
  proxy.on('connect', ({ url }: { url: string }, line) => {
    asked.push(url);
    const target = connect(Number(url.split(':')[1]), '127.0.0.1', () => line.write('HTTP/1.1 200 OK\r\n\r\n'));
    target.pipe(line).pipe(target);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => proxy.close().closeAllConnections());
  return { asked, place: `127.0.0.1:${(proxy.address() as AddressInfo).port}` };
}

describe('the ways that the system names', () => {
  afterEach(() => void vi.restoreAllMocks());
  const anywhere = () => true;
  const resolveTo = (ways: string) => vi.spyOn(systemProxies, 'resolve').mockResolvedValue(ways);

  it('are tried in their order, for requests and for lines that stay open', async () => {
    const { asked, place } = await startProxy();
    resolveTo(`PROXY 127.0.0.1:1; PROXY ${place}; DIRECT`);
    const { response } = await request('http://files.office.example/plan', {}, anywhere);
    expect(await text(response)).toBe('by the proxy');

    const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
    onTestFinished(() => server.close());
    await once(server, 'listening');
    server.on('connection', (line) => line.send('hello'));
    const address = `push.office.example:${(server.address() as AddressInfo).port}`;
    const [, way] = await waysTo(new URL(`ws://${address}`));
    const [greeting] = (await once(new WebSocket(`ws://${address}`, way), 'message')) as [Buffer];
    expect(greeting.toString()).toBe('hello');
    expect(asked).toEqual(['http://files.office.example/plan', address]);
  });

  it('are not left for the direct one when they cannot be used', async () => {
    resolveTo('SOCKS5 127.0.0.1:1');
    const reached = vi.fn();
    await expect(request(await serve(reached), {}, anywhere)).rejects.toThrow('SOCKS5');
    expect(reached).not.toHaveBeenCalled();
  });
});
