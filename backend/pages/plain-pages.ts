import { readFileSync } from 'node:fs';
import { DEEP_LINK_SCHEME } from '../addresses';
import { send } from '../http/exchange';
import { html, page } from '../http/html';
import { projectPath } from '../project';
import type { Services } from '../services';
import type { Site } from './site';

const ONE_LINERS = {
  '/terms-use': ['Terms of use', 'This back end runs on your own machine, to try and to test Velmora.'],
  '/privacy-policy': ['Privacy policy', 'Nothing that you write here leaves this machine.'],
  '/dl': ['Download Velmora', 'The newest version is the one in your project folder.'],
  '/store/android': ['Velmora for Android', 'On this machine the back end plays your phone.'],
  '/store/ios': ['Velmora for iOS', 'On this machine the back end plays your phone.'],
};

/** Invitations, the video player, and the pages that only have to be there. */
export function addPlainPages({ router }: Site, { groups }: Services): void {
  for (const [path, [title, line]] of Object.entries(ONE_LINERS))
    router.add('GET', path, () => page(title, html`<p>${line}</p>`));

  router.add('GET', '/world', ({ fields }) => page('Metaverse', html`<p>You are in ${fields['world_id'] ?? 'the lobby'}.</p>`));

  router.add('GET', '/join/:shareId', ({ params: { shareId } }) => {
    const link = `${DEEP_LINK_SCHEME}://join?share_url_id=${shareId}`;
    return page(
      groups.withShareId(shareId).name,
      html`<p>You are invited to this group.</p>
        <p><a class="button" href="${link}">Open in Velmora</a></p>
        <p><small>If nothing happens, run this in Velmora's folder:</small></p>
        <code>npm start -- "${link}"</code>`,
    );
  });

  router.add('GET', '/assets/youtube-embed/index.html', ({ response }) => {
    send(response, 200, 'text/html; charset=utf-8', readFileSync(projectPath('assets/youtube-embed/index.html')));
  });
}
