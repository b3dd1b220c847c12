import { text } from 'node:stream/consumers';
import { type Body, type Exchange, Refusal, refuse, send } from '../http/exchange';
import { html, Html, page } from '../http/html';
import { type Params, Router } from '../http/router';

export interface Visit extends Exchange {
  params: Params;
  /** The query and the fields of a posted form. */
  fields: Params & Body;
}

/** Gives a page, or an address to go on to, or has answered by itself. */
export type PageHandler = (visit: Visit) => Html | URL | void | Promise<Html | URL | void>;

/** The pages that open in a browser. */
export class Site {
  readonly router = new Router<PageHandler>();

  async handle(exchange: Exchange): Promise<void> {
    const { request, response, method, url } = exchange;
    const show = (status: number, content: Html) => send(response, status, 'text/html; charset=utf-8', content.text);
    try {
      const route = this.router.find(method === 'HEAD' ? 'GET' : method, url.pathname) ?? refuse(404, 'no such page');
      if (method === 'POST' && (request.headers.origin ?? url.origin) !== url.origin) refuse(403, 'a form of another site');
      const fields = Object.fromEntries([...url.searchParams, ...new URLSearchParams(await text(request))]);
      const answer = await route.handler({ ...exchange, params: route.params, fields });
      if (answer instanceof Html) show(200, answer);
      else if (answer) response.writeHead(303, { location: answer.href }).end();
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      show(error.status, page('That did not work', html`<p>The server says: ${error.message}.</p>`));
    }
  }
}
