import { setTimeout as sleep } from 'node:timers/promises';
import { refuse, send } from '../http/exchange';
import { html, type Html, page } from '../http/html';
import { sample } from '../project';
import type { PageHandler, Site } from './site';

export const ARTICLE = {
  path: '/preview/article',
  title: 'An evening at the lake',
  description: 'Where to hire a boat, and when the light is best.',
};

/** Longer than any part of a preview may take. */
const VERY_SLOW = 60_000;

/** Pages to make link previews of, one for each way in which that can go. */
export function addPreviewPages({ router }: Site): void {
  const pages: Record<string, PageHandler> = {
    article: ({ url }) => article(url, ['lake.jpg']),
    'no-picture': ({ url }) => article(url, []),
    'no-title': () =>
      html`<!doctype html>
        <p>A page without a title.</p>`,
    'no-head': ({ method, url }) => (method === 'HEAD' ? refuse(405, 'no HEAD here') : article(url, ['lake.jpg'])),
    'second-picture': ({ url }) => article(url, ['broken.jpg', 'lake.jpg']),
    redirect: ({ url }) => new URL(ARTICLE.path, url),
    slow: ({ url }) => sleep(VERY_SLOW, article(url, ['lake.jpg']), { ref: false }),
    'document.pdf': ({ response }) => send(response, 200, 'application/pdf', sample('launch-plan.pdf')),
    'lake.jpg': ({ response }) => send(response, 200, 'image/jpeg', sample('lake.jpg')),
    'broken.jpg': () => page('Not found', html`<p>This picture has gone.</p>`),
  };
  for (const [name, handler] of Object.entries(pages)) router.add('GET', `/preview/${name}`, handler);
}

function article(url: URL, pictures: string[]): Html {
  const addresses = pictures.map((name) => new URL(`/preview/${name}`, url).href);
  return page(
    ARTICLE.title,
    html`<p>${ARTICLE.description}</p>
      ${addresses.map((address) => html`<img src="${address}" alt="" width="480" />`)}`,
    html`<meta property="og:title" content="${ARTICLE.title}" />
      <meta property="og:description" content="${ARTICLE.description}" />
      ${addresses.map((address) => html`<meta property="og:image" content="${address}" />`)}`,
  );
}
