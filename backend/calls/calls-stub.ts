import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import { tryParse } from '@core/records';
import type { SwitchValues } from '../control/switches';
import type { RestClient } from '../device/rest-client';

interface CallRequest {
  requestType: number;
  payload: {
    groupId?: string;
    callType?: number;
    participantList?: { linkId: string }[];
    roomId?: string;
    web_password?: string;
  };
}

const KINDS = ['call', 'settings', 'join'];

/**
 * Takes the place of the calls program: listens for its requests, and opens or joins the room at the back end. Gives
 * the listening server, or the fault that a test has ordered instead.
 */
export async function startCallsStub(rest: RestClient, port: number): Promise<Server | SwitchValues['calls-stub']> {
  const { fault } = await rest.request<{ fault?: SwitchValues['calls-stub'] }>('GET', '/voip/program-fault');
  if (fault) return fault;
  const server = createServer((socket) => {
    let pending = '';
    socket.setEncoding('utf8').on('error', () => socket.destroy());
    socket.on('data', (text: string) => {
      const { requests, rest: remainder } = splitRequests(pending + text);
      pending = remainder;
      for (const request of requests) obey(rest, request).catch((error: Error) => console.error(error.message));
    });
  });
  await once(server.listen(port, '127.0.0.1'), 'listening');
  return server;
}

/** Requests follow each other without length or end mark: one ends at the first brace up to which the text parses. */
function splitRequests(text: string): { requests: CallRequest[]; rest: string } {
  const requests: CallRequest[] = [];
  let start = 0;
  for (const { index } of text.matchAll(/}/g)) {
    const { value, isValid } = tryParse(text.slice(start, index + 1));
    if (!isValid) continue;
    requests.push(value as CallRequest);
    start = index + 1;
  }
  return { requests, rest: text.slice(start) };
}

async function obey(rest: RestClient, { requestType, payload }: CallRequest): Promise<void> {
  const kind = KINDS[requestType] ?? 'unknown';
  console.log(kind);
  if (kind === 'join') await rest.request('POST', `/voip/rooms/${encodeURIComponent(payload.roomId ?? '')}/join`, payload);
  if (kind !== 'call') return;
  const conversation_id = payload.groupId || payload.participantList?.[0]?.linkId;
  await rest.request('POST', '/voip/rooms', { conversation_id, call_type: payload.callType ? 'video' : 'audio' });
}
