import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Exchange, Refusal, sendJson } from './exchange';

const LOOPBACK = '127.0.0.1';
const CLOSING_TIME = 300;
/** Any other name was pointed at this machine by a foreign site. */
const OWN_HOST = /^(127\.0\.0\.1|([\w-]+\.)*localhost)(:\d+)?$/;

export interface SocketService {
  /** False refuses the connection. */
  admits?(request: IncomingMessage): boolean;
  accept(socket: WebSocket, url: URL): void;
}

/** One port on the loopback address. It listens before its services exist, since they need to know its address. */
export class Listener {
  readonly socketServices = new Map<string, SocketService>();
  handle: (exchange: Exchange) => Promise<void> | void = ({ response }) => void response.destroy();

  private readonly server = createServer({ keepAliveTimeout: 0 });
  private readonly sockets = new Set<Socket>();
  private readonly webSockets = new WebSocketServer({ noServer: true });

  /** Takes the wanted port when it is free, else any. */
  static async open(wantedPort = 0): Promise<Listener> {
    const listener = new Listener();
    const listen = (port: number) => once(listener.server.listen(port, LOOPBACK), 'listening');
    await listen(wantedPort).catch(() => listen(0));
    return listener;
  }

  private constructor() {
    this.server.on('connection', (socket: Socket) => {
      this.sockets.add(socket.on('close', () => this.sockets.delete(socket)));
    });
    this.server.on('request', (request, response) => {
      const url = urlOf(request);
      if (url) void this.answer({ request, response, method: request.method!, url });
      else response.destroy();
    });
    this.server.on('upgrade', (request, socket: Socket, head) => {
      const url = urlOf(request);
      const service = url && this.socketServices.get(url.pathname);
      if (!service || service.admits?.(request) === false) return void socket.destroy();
      this.webSockets.handleUpgrade(request, socket, head, (webSocket) => {
        webSocket.on('error', () => webSocket.terminate());
        service.accept(webSocket, url);
      });
    });
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port;
  }

  get origin(): string {
    return `http://${LOOPBACK}:${this.port}`;
  }

  async close(): Promise<void> {
    for (const socket of this.webSockets.clients) socket.terminate();
    // A client of this same process must see its lines end, or it would take one of them for the next back end on this port.
    const ended = [...this.sockets].map((socket) => once(socket.end(), 'close'));
    await Promise.race([Promise.allSettled(ended), sleep(CLOSING_TIME, undefined, { ref: false })]);
    await new Promise((resolve) => this.server.close(resolve).closeAllConnections());
  }

  private async answer(exchange: Exchange): Promise<void> {
    const { request, response, method, url } = exchange;
    try {
      await this.handle(exchange);
    } catch (error) {
      if (response.headersSent || request.socket.destroyed) return void response.destroy();
      if (!(error instanceof Refusal)) console.error(`${method} ${url.pathname} failed`, error);
      sendJson(response, error instanceof Refusal ? error.status : 500, { message: (error as Error).message });
    }
  }
}

function urlOf({ url, headers: { host = '' } }: IncomingMessage): URL | undefined {
  const address = `http://${host}${url}`;
  return OWN_HOST.test(host) && URL.canParse(address) ? new URL(address) : undefined;
}
