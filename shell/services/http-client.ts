import { request as plainRequest, type IncomingMessage, type RequestOptions } from 'node:http';
import { request as secureRequest } from 'node:https';
import { refusalText } from '@core/records';
import { lookUpPublic, refusePrivate } from './network-guard';
import { waysTo } from './proxies';

const MOST_REDIRECTS = 10;
const REDIRECT_STATUSES = [301, 302, 303, 307, 308];

/**
 * Requests an http or https address and follows its redirects. Each step may lead to a public server, or to a private one
 * that `mayBePrivate` admits. Gives a successful answer with its body unread, or throws. The time-out is for each silence on
 * the line, also while the body is read: after a sleep or a change of networks, a line can be dead without a word.
 */
export async function request(
  address: string,
  options: RequestOptions,
  mayBePrivate: (url: URL) => boolean,
): Promise<{ response: IncomingMessage; url: URL }> {
  let url = new URL(address);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await requestOnce(url, options, mayBePrivate(url));
    const { statusCode = 0, headers } = response;
    if (statusCode >= 200 && statusCode < 300) return { response, url };
    response.destroy();
    if (!REDIRECT_STATUSES.includes(statusCode) || !headers.location) throw new Error(refusalText(statusCode));
    url = new URL(headers.location, url);
  }
  throw new Error('Too many redirects');
}

async function requestOnce(url: URL, options: RequestOptions, mayBePrivate: boolean): Promise<IncomingMessage> {
  const send = { 'http:': plainRequest, 'https:': secureRequest }[url.protocol];
  if (!send) throw new Error('Only http and https addresses are fetched');
  if (!mayBePrivate) await refusePrivate(url);

  // A connection kept from another request would go round the look-up.
  const directWay: RequestOptions = { agent: false, lookup: mayBePrivate ? undefined : lookUpPublic };
  let failure: unknown;
  for (const way of await waysTo(url)) {
    try {
      return await new Promise((resolve, reject) => {
        const { timeout = 0, ...others } = options;
        const asked = send(url, { ...others, ...(way ?? directWay) }, resolve);
        asked.setTimeout(timeout, () => asked.destroy(new Error('The line is dead'))).on('error', reject);
        asked.end();
      });
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}
