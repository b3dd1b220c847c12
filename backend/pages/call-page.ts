import { textOf } from '../http/exchange';
import { html, page } from '../http/html';
import type { Services } from '../services';
import type { Site } from './site';

const PATH = '/meet/room/:id';

/** A call as a guest with its code sees it. */
export function addCallPage({ router }: Site, { calls }: Services): void {
  router.add('GET', PATH, ({ params: { id }, fields }) => {
    const room = calls.withCode(id, textOf(fields, 'code'));
    const present = room.participants.filter(({ status }) => status === 'CONNECTED');
    const form = present.some(({ user_id }) => user_id === fields['guest'])
      ? html`<button>Leave</button>`
      : html`<input name="name" value="Guest" aria-label="Your name" required /> <button>Join</button>`;
    return page(
      room.group_name || 'Call',
      html`<form method="post">${form}</form>
        <ul>
          ${present.map(({ user_name }) => html`<li><span>${user_name ?? ''}</span></li>`)}
        </ul>`,
    );
  });

  router.add('POST', PATH, ({ params: { id }, fields, url }) => {
    const room = calls.withCode(id, textOf(fields, 'code'));
    if (fields['name']) {
      url.searchParams.set('guest', calls.joinAsGuest(id, fields['name']));
      return url;
    }
    if (room.participants.some(({ web_user_id }) => web_user_id === textOf(fields, 'guest'))) calls.leave(id, fields['guest']);
    return page('Call', html`<p>You have left the call.</p>`);
  });
}
