import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { isJson, tryParse } from '@core/records';

export type Body = Record<string, unknown>;

/** One request with its answer. */
export interface Exchange {
  request: IncomingMessage;
  response: ServerResponse;
  method: string;
  url: URL;
}

/** Ends the request with that status. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

export function refuse(status: number, message: string): never {
  throw new Refusal(status, message);
}

export function send(response: ServerResponse, status: number, type: string, content: string | Buffer): void {
  response.writeHead(status, { 'content-type': type, 'content-length': Buffer.byteLength(content) }).end(content);
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  send(response, status, 'application/json', JSON.stringify(body ?? null));
}

/** Gives no answer. The stray byte keeps a browser from repeating the request unseen, as it does when a kept line just ends. */
export function hangUp(response: ServerResponse): void {
  response.socket?.end('-');
}

/** Lets a page of any origin read the answer. True when the request was a preflight, which is answered by this. */
export function allowOtherOrigins({ method, response }: Exchange): boolean {
  response.setHeader('access-control-allow-origin', '*');
  response.setHeader('access-control-expose-headers', 'Content-Length');
  if (method !== 'OPTIONS') return false;
  response.setHeader('access-control-allow-methods', 'GET, HEAD, POST, PUT, DELETE');
  response.setHeader('access-control-allow-headers', 'Authorization, Content-Type');
  response.setHeader('access-control-max-age', 7200);
  response.writeHead(204).end();
  return true;
}

export async function readJson(request: IncomingMessage): Promise<Body> {
  const text = (await buffer(request)).toString();
  const { value } = tryParse(text || '{}');
  return isJson(value) ? value : refuse(400, 'the body is no JSON record');
}

export function textOf(body: Body, key: string): string {
  const value = body[key];
  return typeof value === 'string' && value ? value : refuse(400, `${key} is missing`);
}

export function optionalTextOf(body: Body, key: string): string | undefined {
  const value = body[key] ?? undefined;
  return value === undefined || typeof value === 'string' ? value : refuse(400, `${key} is no text`);
}

export function textsOf(body: Body, key: string): string[] {
  const value = body[key];
  return Array.isArray(value) && value.every((item) => typeof item === 'string') ? value : refuse(400, `${key} is no list`);
}

export function integerOf(body: Body, key: string): number {
  const value = body[key];
  return Number.isSafeInteger(value) ? (value as number) : refuse(400, `${key} is no whole number`);
}

export function choiceOf<const Choice extends string>(body: Body, key: string, choices: Choice[]): Choice {
  return choices.find((choice) => choice === body[key]) ?? refuse(400, `${key} is none of ${choices.join(', ')}`);
}
