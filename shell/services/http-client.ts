import { request as plainRequest, type IncomingMessage, type RequestOptions } from 'node:http';
import { request as secureRequest } from 'node:https';
import { refusalText } from '@core/records';

const MOST_REDIRECTS = 10;
const REDIRECT_STATUSES = [301, 302, 303, 307, 308];

/** Has a say in every step of a request, redirects included. */
export interface RequestGuard {
  /** Gives further options for the step, or throws to refuse it. */
  before(url: URL): RequestOptions;
  after?(response: IncomingMessage): void;
}

/** Requests an http or https address and follows its redirects. Gives a successful answer with its body unread, or throws. */
export async function request(
  address: string,
  options: RequestOptions,
  guard?: RequestGuard,
): Promise<{ response: IncomingMessage; url: URL }> {
  let url = new URL(address);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await requestOnce(url, { ...options, ...guard?.before(url) });
    guard?.after?.(response);
    const { statusCode = 0, headers } = response;
    if (statusCode >= 200 && statusCode < 300) return { response, url };
    response.destroy();
    if (!REDIRECT_STATUSES.includes(statusCode) || !headers.location) throw new Error(refusalText(statusCode));
    url = new URL(headers.location, url);
  }
  throw new Error('Too many redirects');
}

function requestOnce(url: URL, options: RequestOptions): Promise<IncomingMessage> {
  const send = { 'http:': plainRequest, 'https:': secureRequest }[url.protocol];
  if (!send) throw new Error('Only http and https addresses are fetched');
  return new Promise((resolve, reject) => send(url, options, resolve).on('error', reject).end());
}
