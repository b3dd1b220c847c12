import { Parser } from 'htmlparser2';
import type { UrlMetaData } from '@core/records';

export type PageMetadata = Omit<UrlMetaData, 'reqUrl' | 'thumbimageBase64' | 'thumbUrl'>;

/** Reads what a page says about itself: its Open Graph tags, else its title, description and pictures. */
export function readPageMetadata(body: Buffer, url: URL, contentType: string): PageMetadata {
  const { html, charset } = decode(body, contentType);
  const { title, found } = collect(html);
  const all = (...names: string[]) => names.flatMap((name) => found.get(name) ?? []);
  const addresses = (...names: string[]) => [
    ...new Set(all(...names).flatMap((address) => (URL.canParse(address, url.href) ? [new URL(address, url).href] : []))),
  ];
  const namedImages = addresses('og:image', 'og:image:url', 'og:image:secure_url', 'link:image_src');

  return {
    url: url.href,
    title: all('og:title')[0] ?? title,
    siteName: all('og:site_name')[0],
    description: all('og:description', 'description')[0],
    mediaType: all('og:type')[0] ?? 'website',
    contentType: contentType.split(';')[0].trim(),
    charset,
    images: namedImages.length > 0 ? namedImages : addresses('img'),
    videos: addresses('og:video:secure_url', 'og:video', 'og:video:url'),
    favicons: addresses('link:icon', 'link:shortcut icon', 'link:apple-touch-icon'),
  };
}

function decode(body: Buffer, contentType: string): { html: string; charset: string } {
  const charset = /charset=["']?([\w-]+)/i.exec(`${contentType} ${body.toString('latin1', 0, 2048)}`)?.[1].toLowerCase();
  try {
    return { html: new TextDecoder(charset).decode(body), charset: charset ?? 'utf-8' };
  } catch {
    return { html: body.toString(), charset: 'utf-8' }; // a character set that nobody knows
  }
}

/** The first title, and the values of the page's meta, link and img tags by name. */
function collect(html: string): { title: string; found: Map<string, string[]> } {
  const found = new Map<string, string[]>();
  const add = (name = '', value = '') => {
    if (!value.trim()) return;
    const key = name.toLowerCase();
    if (!found.has(key)) found.set(key, []);
    found.get(key)?.push(value.trim());
  };
  let title = '';
  let isInTitle = false;

  new Parser({
    onopentag(tag, attributes) {
      isInTitle = tag === 'title' && !title;
      if (tag === 'meta') add(attributes['property'] ?? attributes['name'], attributes['content']);
      if (tag === 'link') add(`link:${attributes['rel']}`, attributes['href']);
      if (tag === 'img') add('img', attributes['src']);
    },
    ontext: (text) => void (title += isInTitle ? text : ''),
    onclosetag: () => void (isInTitle = false),
  }).end(html);
  return { title: title.replace(/\s+/g, ' ').trim(), found };
}
