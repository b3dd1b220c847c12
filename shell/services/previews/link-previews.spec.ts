import * as dns from 'node:dns/promises';
import type { RequestListener, ServerResponse } from 'node:http';
import { isIPv6 } from 'node:net';
import { gzipSync } from 'node:zlib';
import { serve } from '../../testing/fixtures';
import { LinkPreviews } from './link-previews';
import { isPrivateAddress } from '../network-guard';
import { systemProxies } from '../proxies';

vi.mock('node:dns/promises', { spy: true });

const limits = { requestMs: 30_000, previewMs: 60_000, pageBytes: 10_000, pictureBytes: 10_000, pictures: 10 };
const previews = new LinkPreviews('Velmora', limits);
const PICTURE = `data:image/jpeg;base64,${btoa('jpeg')}`;

const typed = (response: ServerResponse, type: string) => response.setHeader('content-type', type);
const html =
  (text: string): RequestListener =>
  (_, response) =>
    typed(response, 'text/html').end(text);
const withPictures = (...addresses: string[]) =>
  html(`<title>Pictures</title>${addresses.map((address) => `<meta property="og:image" content="${address}">`).join('')}`);
const redirect =
  (location: string): RequestListener =>
  (_, response) =>
    response.writeHead(302, { location }).end();
const endless =
  (type: string, start: string): RequestListener =>
  (request, response) => {
    if (request.method === 'HEAD') return void typed(response, type).end();
    const more = () => void (response.destroyed || response.write(' '.repeat(4096), () => setImmediate(more)));
    typed(response, type).write(start, more);
  };

const SITE: Record<string, RequestListener> = {
  '/film':
    html(`<title>Tab</title><meta property="og:title" content="Tom &amp; Ann"><meta property="og:site_name" content="Films">
    <meta name="description" content="A film"><meta property="og:type" content="video.other"><link rel="icon" href="/icon">
    <meta property="og:image" content="photo"><meta property="og:video" content="/film.mp4">`),
  '/photo': (_, response) => typed(response, 'image/jpeg').end('jpeg'),
  '/moved': redirect('/film'),
  '/words': html('<title> Only\n words </title><meta name="description" content="No picture"><svg><title>Icon</title></svg>'),
  '/no-head': (request, response) =>
    request.method === 'HEAD' ? response.writeHead(405).end() : SITE['/words'](request, response),
  '/shy': (request, response) => html(request.headers['user-agent'] === 'Velmora' ? '' : '<title>Shy</title>')(request, response),
  '/latin': (_, response) =>
    typed(response, 'text/html; charset=iso-8859-1')
      .setHeader('content-encoding', 'gzip')
      .end(gzipSync(Buffer.from('<title>Grüße</title>', 'latin1'))),
  '/paper': (_, response) => typed(response, 'application/pdf').end('<title>%PDF</title>'),
  '/second-picture': withPictures('/words', '/endless-photo', '/missing', 'file:///etc/hostname', '/photo'),
  '/endless': endless('text/html', '<title>Endless</title>'),
  '/endless-photo': endless('image/png', ''),
  '/circle': redirect('/circle'),
  '/to-disk': redirect('file:///etc/hostname'),
  '/silent': () => undefined,
};
const site: RequestListener = (request, response) =>
  (SITE[request.url ?? ''] ?? (() => response.writeHead(404).end()))(request, response);

describe('LinkPreviews', () => {
  beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());
  afterEach(() => void vi.restoreAllMocks());

  it('reads a page through a redirect, with its picture', async () => {
    const origin = await serve(site);
    expect(await previews.getUrlMetaData(`${origin}/moved`)).toEqual({
      reqUrl: `${origin}/moved`,
      url: `${origin}/film`,
      title: 'Tom & Ann',
      siteName: 'Films',
      description: 'A film',
      mediaType: 'video.other',
      contentType: 'text/html',
      charset: 'utf-8',
      images: [`${origin}/photo`],
      videos: [`${origin}/film.mp4`],
      favicons: [`${origin}/icon`],
      thumbUrl: `${origin}/photo`,
      thumbimageBase64: PICTURE,
    });
  });

  it.each<readonly [string, string, string | undefined]>([
    ['/words', 'Only words', undefined],
    ['/no-head', 'Only words', undefined],
    ['/shy', 'Shy', undefined],
    ['/latin', 'Grüße', undefined],
    ['/second-picture', 'Pictures', PICTURE],
    ['/endless', 'Endless', undefined],
    ...['/paper', '/missing', '/circle', '/to-disk'].map((path) => [path, 'Localhost', undefined] as const),
  ])('gives %s the title "%s"', async (path, title, picture) => {
    const address = (await serve(site)).replace('127.0.0.1', 'localhost') + path;
    const preview = await previews.getUrlMetaData(address);
    expect([preview.title, preview.thumbimageBase64, preview.reqUrl]).toEqual([title, picture, address]);
  });

  it('names a silent or unreachable site after its host, and fails only for what is no address', async () => {
    const impatient = new LinkPreviews('Velmora', { ...limits, requestMs: 50 });
    const silent = `${await serve(site)}/silent`.replace('127.0.0.1', 'localhost');
    const addresses = [
      silent,
      'http://localhost:1/',
      'ftp://www.example.org/',
      'ftp://example.org/',
      'ftp://a.news.example.co.uk/',
      'http://127.0.0.1:1/',
    ];
    const answers = await Promise.all(addresses.map((address) => impatient.getUrlMetaData(address)));
    expect(answers.map(({ title }) => title)).toEqual(['Localhost', 'Localhost', 'Example', 'Example', 'News', '127.0.0.1']);
    await expect(previews.getUrlMetaData('no address')).rejects.toThrow('Invalid URL');
  });

  it.each([
    ...['127.0.0.1', 'localhost', '[::ffff:127.0.0.1]', 'printer.example'].map((host) => [host, '127.0.0.1']),
    ['half-public.example', '127.0.0.1', '2001:db8::1'],
  ])('lets no other page lead to %s', async (host, ...ips) => {
    vi.mocked(dns.lookup).mockResolvedValue(ips.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 })) as never);
    const visitAtHome = vi.fn(site);
    const home = (await serve(visitAtHome)).replace('127.0.0.1', host);
    const named = '127.0.0.2';
    const redirecting = await serve(redirect(`${home}/film`), named);
    const illustrated = await serve(withPictures(`${home}/photo`, `${await serve(site, named)}/photo`), named);

    expect((await previews.getUrlMetaData(redirecting)).siteName).toBeUndefined();
    expect((await previews.getUrlMetaData(illustrated)).thumbUrl).toContain(named);
    expect(visitAtHome).not.toHaveBeenCalled();
  });

  it.each([
    ['http://printer.example/', '127.0.0.1', 'Printer'],
    ['http://shop.example/', '2001:db8::1', 'Reached'],
    ['http://printer/', '127.0.0.1', 'Reached'],
  ])('knows %s at %s as "%s"', async (address, ip, title) => {
    vi.mocked(dns.lookup).mockResolvedValue([{ address: ip, family: isIPv6(ip) ? 6 : 4 }] as never);
    const proxy = await serve(html('<title>Reached</title>'));
    vi.spyOn(systemProxies, 'resolve').mockResolvedValue(`PROXY ${new URL(proxy).host}`);
    expect((await previews.getUrlMetaData(address)).title).toBe(title);
  });

  it('tells private addresses from public ones', () => {
    const inside = [
      '0.0.0.0',
      '127.8.0.1',
      '10.1.2.3',
      '172.31.0.1',
      '192.168.1.1',
      '169.254.169.254',
      '::',
      '::1',
      'fd00::1',
      '::ffff:a00:1',
      '::192.168.1.1',
      '64:ff9b::192.168.1.1',
      '2002:c0a8:101::1',
      'fec0::1',
    ];
    const outside = ['8.8.8.8', '172.32.0.1', '2001:db8::1', '::ffff:808:808', '64:ff9b::8.8.8.8'];
    expect([...inside, ...outside].filter(isPrivateAddress)).toEqual(inside);
  });
});
