/*
 * Serves both halves of the sign-in at one address: a GET lists accounts as forms, and a POST
 * turns the chosen one into a grant token inside a link. The forms name no action, so the browser
 * posts to the address it is on and the device id in the query comes along.
 */
import { DEEP_LINK_SCHEME } from '../addresses';
import { refuse, textOf } from '../http/exchange';
import { html, page } from '../http/html';
import type { Site } from '../pages/site';
import type { Services } from '../services';
import { deliverToDesktop } from './desktop-link';

/** Offers the given accounts, and answers the choice with a link that signs in the one machine that asked. */
export function addSignInPage({ router }: Site, { accounts, tokens, machineIds, folder }: Services, offered: string[]): void {
  router.add('GET', '/register', ({ fields }) => {
    textOf(fields, 'device_id');
    // An offered id without an account yields an empty list, and so no entry.
    const choices = offered
      .flatMap((linkId) => accounts.find(linkId) ?? [])
      .map(
        ({ linkId, fullName, phone }) =>
          html`<li>
            <span>${fullName} <small>+${phone}</small></span>
            <form method="post"><button name="account" value="${linkId}">Continue</button></form>
          </li>`,
      );
    return page(
      'Sign in to Velmora',
      html`<p>Choose your account. The others will answer when you write to them.</p>
        <ul>
          ${choices}
        </ul>`,
    );
  });

  router.add('POST', '/register', async ({ fields }) => {
    // The choice has to be among the offered ids; another one is refused before a token is issued.
    const linkId = offered.find((id) => id === fields['account']) ?? refuse(400, 'no such account');
    const machineId = await machineIds.decrypt(textOf(fields, 'device_id'));
    const link = `${DEEP_LINK_SCHEME}://login?token=${tokens.issue('grant', { linkId, machineId })}`;
    // Without a `desktop` field the key fails the pattern in `notedFolder`, and the page forwards
    // the browser to the link instead.
    const isDelivered = !!folder && deliverToDesktop(folder, fields['desktop'] ?? '', link);
    return page(
      `Welcome, ${accounts.nameOf(linkId)}`,
      html`<p>Velmora is signing you in. You can close this page.</p>
        <p><a class="button" href="${link}">Open Velmora</a></p>
        <p><small>If nothing happens, start Velmora with this link:</small></p>
        <code id="link">${link}</code>`,
      isDelivered ? undefined : html`<meta http-equiv="refresh" content="0; url=${link}" />`,
    );
  });
}
