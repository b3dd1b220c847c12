import type { WebSocket } from 'ws';
import type { Device } from '../directory/accounts';
import { randomSecret } from '../secrets';

/** The push service: gives each receiver a token, or confirms the one it brings, then sends one frame for each message. */
export class Push {
  private readonly receivers = new Map<WebSocket, string>();

  accept(socket: WebSocket, url: URL): void {
    const token = url.searchParams.get('token') || randomSecret();
    this.receivers.set(socket, token);
    socket.on('close', () => this.receivers.delete(socket));
    socket.send(JSON.stringify({ token }));
  }

  expireSession({ userId, registration }: Device): void {
    const data = JSON.stringify({ action_type: 'device_logout', user_id: userId });
    for (const [socket, token] of this.receivers) {
      if (token === registration?.pushToken) socket.send(JSON.stringify({ data: { type: 'session_expire', data } }));
    }
  }
}
