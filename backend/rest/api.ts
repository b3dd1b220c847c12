import { setTimeout as sleep } from 'node:timers/promises';
import { PATHS } from '../addresses';
import type { Device } from '../directory/accounts';
import { allowOtherOrigins, type Body, type Exchange, hangUp, readJson, Refusal, refuse, send } from '../http/exchange';
import { type Method, type Params, Router } from '../http/router';
import type { Services } from '../services';

export interface OpenCall {
  params: Params;
  query: URLSearchParams;
  body: Body;
  /** The bearer token, unchecked. */
  token: string;
}

export interface Call extends OpenCall {
  device: Device;
  /** The asker's. */
  linkId: string;
}

/** The answer to a request of which only the status is read. */
export const DONE = { success: true };

/** The REST API's gate: checks the access token, applies the switches, logs. A handler returns its answer or refuses. */
export class Api {
  private readonly router = new Router<(call: OpenCall, device?: Device) => unknown>();

  constructor(private readonly services: Services) {}

  /** A path that takes an access token. */
  route(method: Method, path: string, handler: (call: Call) => unknown, base: string = PATHS.api): void {
    this.router.add(method, base + path, (call, device) =>
      device ? handler({ ...call, device, linkId: device.linkId }) : refuse(401, 'bad token'),
    );
  }

  /** A path that takes no token, or checks one of another kind itself. */
  openRoute(method: Method, path: string, handler: (call: OpenCall) => unknown, base: string = PATHS.api): void {
    this.router.add(method, base + path, handler);
  }

  async handle(exchange: Exchange): Promise<void> {
    // Some answers hold tokens, which have no place in a browser's files.
    exchange.response.setHeader('cache-control', 'no-store');
    const { request, response, method, url } = exchange;
    const { accounts, tokens, switches, log } = this.services;
    const token = request.headers.authorization?.replace(/^Bearer /, '') ?? '';
    const userId = tokens.find('access', token)?.userId;
    const device = userId ? accounts.device(userId) : undefined;
    const scripted = !!device?.isScripted;
    const path = url.pathname.replace(new RegExp(`^(${PATHS.api}|${PATHS.handlerApi})`), '') + url.search;
    const finish = (status: number, answer?: unknown) => {
      log.add({ kind: 'request', method, path, status, userId, scripted });
      if (status === 0) hangUp(response);
      else send(response, status, 'application/json', answer === null ? '' : JSON.stringify(answer ?? DONE));
    };

    if (!scripted && switches.isOffline('rest')) return finish(0);
    if (allowOtherOrigins(exchange)) return;
    if (!scripted) {
      const delay = switches.take('delay', path);
      if (delay) await sleep(delay, undefined, { ref: false });
      const status = switches.take('status', path);
      if (status !== undefined) return finish(status, { message: 'refused on order' });
      const body = switches.take('body', path);
      if (body !== undefined) return finish(200, body);
    }
    try {
      const { handler, params } = this.router.find(method, url.pathname) ?? refuse(501, 'no such path');
      finish(200, await handler({ params, query: url.searchParams, body: await readJson(request), token }, device));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      finish(error.status, { message: error.message });
    }
  }
}
