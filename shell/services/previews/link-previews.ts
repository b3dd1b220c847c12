import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import { pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createUnzip } from 'node:zlib';
import type { UrlMetaData } from '@core/records';
import { request } from '../http-client';
import { isNamedPrivate } from '../network-guard';
import { type PageMetadata, readPageMetadata } from './page-metadata';

const LIMITS = {
  requestMs: 30_000,
  /** For all requests of one preview together. */
  previewMs: 60_000,
  /** A longer page is read this far. */
  pageBytes: 1024 * 1024,
  /** A larger picture counts as none. */
  pictureBytes: 5 * 1024 * 1024,
  pictures: 10,
};

/** Some sites show their tags only to what looks like a browser. */
const BROWSER_USER_AGENT = 'Mozilla/5.0 (compatible)';

type Fetch = (address: string, method?: string, userAgent?: string) => ReturnType<typeof request>;

/** Fetches title, description and one picture of a web page for the composer, which cannot read other sites itself. */
export class LinkPreviews {
  constructor(
    private readonly userAgent: string,
    private readonly limits = LIMITS,
  ) {}

  /** Fails only for a text that is no address; after any other trouble the answer is made from the host's name. */
  async getUrlMetaData(reqUrl: string): Promise<UrlMetaData> {
    const url = new URL(reqUrl);
    const fetch = this.fetcherForOnePreview(url);
    const metadata = await this.scrape(reqUrl, fetch).catch((error: Error) => {
      console.log('getUrlMetaData error:', error.message);
      return undefined;
    });

    for (const thumbUrl of metadata?.images.slice(0, this.limits.pictures) ?? []) {
      const thumbimageBase64 = await this.fetchPicture(thumbUrl, fetch).catch(() => undefined);
      if (metadata && thumbimageBase64) return { ...metadata, thumbimageBase64, thumbUrl, reqUrl };
    }
    return {
      url: reqUrl,
      reqUrl,
      title: metadata?.title || nameOfHost(url),
      siteName: metadata?.siteName,
      description: metadata?.description,
      mediaType: 'website',
      contentType: 'text/html',
      charset: 'utf-8',
      images: [],
      videos: [],
      favicons: [],
    };
  }

  /** Of all that is private, a preview reaches the one host that the person has openly named. */
  private fetcherForOnePreview(named: URL): Fetch {
    const deadline = Date.now() + this.limits.previewMs;
    const mayBePrivate = ({ hostname }: URL) => hostname === named.hostname && isNamedPrivate(named);
    return (address, method = 'GET', userAgent = this.userAgent) => {
      const signal = AbortSignal.timeout(Math.max(0, Math.min(this.limits.requestMs, deadline - Date.now())));
      return request(address, { method, signal, headers: { 'user-agent': userAgent, accept: '*/*' } }, mayBePrivate);
    };
  }

  private async scrape(address: string, fetch: Fetch): Promise<PageMetadata> {
    const { response: probe } = await fetch(address, 'HEAD').catch(() => fetch(address));
    probe.destroy();
    if (!contentTypeOf(probe).startsWith('text'))
      throw new Error('Requested url is not a webpage. Please provide a valid webpage url');

    const read = async (userAgent?: string) => {
      const { response, url } = await fetch(address, 'GET', userAgent);
      const { body } = await readUpTo(response, this.limits.pageBytes);
      return readPageMetadata(body, url, contentTypeOf(response));
    };
    const metadata = await read();
    return metadata.title ? metadata : read(BROWSER_USER_AGENT);
  }

  private async fetchPicture(address: string, fetch: Fetch): Promise<string | undefined> {
    const { response } = await fetch(address);
    const type = /image\/[\w.+-]+/.exec(contentTypeOf(response))?.[0];
    if (!type) {
      response.destroy();
      return undefined;
    }
    const { body, isWhole } = await readUpTo(response, this.limits.pictureBytes);
    return isWhole && body.length > 0 ? `data:${type};base64,${body.toString('base64')}` : undefined;
  }
}

const contentTypeOf = ({ headers }: IncomingMessage) => headers['content-type']?.toLowerCase() ?? '';

/** What has come until the body ends, passes the limit, breaks off or runs out of time. */
async function readUpTo(response: IncomingMessage, limit: number): Promise<{ body: Buffer; isWhole: boolean }> {
  const chunks: Buffer[] = [];
  let length = 0;
  try {
    for await (const chunk of unpacked(response) as AsyncIterable<Buffer>) {
      chunks.push(chunk);
      length += chunk.length;
      if (length > limit) break;
    }
    return { body: Buffer.concat(chunks), isWhole: length <= limit };
  } catch {
    return { body: Buffer.concat(chunks), isWhole: false };
  }
}

/** Some servers pack their answer although nobody asked for that. */
function unpacked(response: IncomingMessage): Readable {
  const encoding = response.headers['content-encoding'] ?? '';
  if (!['gzip', 'deflate', 'br'].includes(encoding)) return response;
  return pipeline(response, encoding === 'br' ? createBrotliDecompress() : createUnzip(), () => undefined);
}

/** "Example" for both "www.example.org" and "example.org". A number stands for itself. */
function nameOfHost({ hostname }: URL): string {
  if (isIP(hostname) || hostname.startsWith('[')) return hostname;
  const labels = hostname.split('.');
  const name = labels[labels.length > 2 ? 1 : 0];
  return name.charAt(0).toUpperCase() + name.slice(1);
}
