import { PATHS } from '../addresses';
import { allowOtherOrigins, type Exchange, hangUp, readJson, refuse, sendJson } from '../http/exchange';
import type { Services } from '../services';
import { Commands } from './commands';

/** Answers the control address: the remote configuration for the program, the log and the commands for tests. */
export async function handleControl(
  exchange: Exchange,
  { machineIds, log, switches }: Services,
  commands: Commands,
): Promise<void> {
  const { request, response, method, url } = exchange;
  const name = url.pathname.slice(PATHS.control.length + 1);
  if (name === 'remote-config') {
    const status = switches.isOffline('rest') ? 0 : (switches.take('status', '/remote-config') ?? 200);
    if (status === 0) return hangUp(response);
    if (!allowOtherOrigins(exchange)) sendJson(response, status, status === 200 ? machineIds.remoteConfig : {});
    return;
  }
  if (request.headers.origin) refuse(403, 'no page gives orders');
  if (method === 'GET' && name === 'log') return sendJson(response, 200, log.entries);
  if (method !== 'POST' || name === 'constructor' || !Object.hasOwn(Commands.prototype, name)) refuse(501, 'no such command');
  const command = Reflect.get(commands, name) as (order: object) => unknown;
  sendJson(response, 200, await command.call(commands, await readJson(request)));
}
