import { request, type RequestOptions } from 'node:http';
import { connect, isIP } from 'node:net';
import type { Duplex } from 'node:stream';
import { connect as connectSecurely, type ConnectionOptions } from 'node:tls';
import { refusalText } from '@core/records';

const TUNNEL_TIME_MS = 15_000;

/** Set at start-up. Tells how the system wants an address to be reached, for example "PROXY office:8080; DIRECT". */
export const systemProxies: { resolve(address: string): Promise<string> } = { resolve: () => Promise.resolve('DIRECT') };

/** The ways to an address in the system's order, each as options for a request; none for the direct one. */
export async function waysTo(url: URL): Promise<(RequestOptions | undefined)[]> {
  const ways = (await systemProxies.resolve(url.href)).split(';').map((way) => way.trim().split(/\s+/));
  return ways.map(([kind, place]) => (kind === 'DIRECT' ? undefined : wayThrough(() => connectTo(kind, place), url)));
}

/** A plain request is left to the proxy. Whatever else is spoken goes through a tunnel, into which it cannot look. */
function wayThrough(connectToProxy: () => Duplex, { protocol, hostname, port, href }: URL): RequestOptions {
  if (protocol === 'http:') return { path: href, createConnection: connectToProxy };
  const isSecure = protocol !== 'ws:';
  return {
    createConnection(_, done) {
      openTunnel(connectToProxy, `${hostname}:${port || (isSecure ? 443 : 80)}`).then(
        (socket) => done(null, isSecure ? secured(hostname, { socket }) : socket),
        (error: Error) => done(error, undefined as never),
      );
      return undefined;
    },
  };
}

function openTunnel(createConnection: () => Duplex, target: string): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    const signal = AbortSignal.timeout(TUNNEL_TIME_MS);
    request({ method: 'CONNECT', path: target, headers: { host: target }, createConnection, signal })
      .on('connect', ({ statusCode = 0 }, socket) => {
        if (statusCode === 200) return resolve(socket);
        socket.destroy();
        reject(new Error(`The proxy: ${refusalText(statusCode)}`));
      })
      .on('error', reject)
      .end();
  });
}

function connectTo(kind: string, place: string): Duplex {
  const { hostname, port } = new URL(`http://${place}`);
  if (kind === 'PROXY') return connect(Number(port) || 80, hostname);
  if (kind === 'HTTPS') return secured(hostname, { port: Number(port) || 443 });
  // To go round it could give away what it is there to hide.
  throw new Error(`Velmora cannot use a proxy of the kind ${kind}`);
}

const secured = (host: string, options: ConnectionOptions) =>
  connectSecurely({ ...options, host, servername: isIP(host) ? undefined : host });
