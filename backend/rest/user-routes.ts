import { type ContactsPage, NO_PREFERENCES, type Preferences, type RestUser, type Success } from '@core/records';
import type { Device } from '../directory/accounts';
import type { PreferenceSubject } from '../directory/preferences';
import { choiceOf, optionalTextOf, refuse, textOf, textsOf } from '../http/exchange';
import type { Params } from '../http/router';
import type { Services } from '../services';
import { type Api, DONE } from './api';

/** Users, contacts and preferences. `wakePhone` is awaited before a phone's keys are handed out. */
export function addUserRoutes(api: Api, services: Services, wakePhone: (linkId: string) => Promise<unknown>): void {
  const { accounts, accountActions, preferences, storage } = services;

  function userRecord({ userId, linkId, deviceType, registration, version }: Device, asker: string): RestUser {
    const account = accounts.get(linkId);
    return {
      user_id: userId,
      link_id: linkId,
      full_name: account.fullName,
      announcement: account.announcement,
      phone: account.phone,
      photo: storage.pictureUrl(account.photo),
      email: account.email,
      preferences: preferences.get(asker, 'user', linkId),
      device_type: deviceType,
      device_id: registration?.signalDeviceId,
      ...registration?.bundle,
      user_version: Math.max(version, account.version),
      user_role: 'user',
    };
  }

  api.route('GET', '/v2/user/linked', ({ linkId }) => ({
    success: { users: accounts.devicesOf(linkId).map(({ deviceType }) => ({ device_type: deviceType })) },
  }));

  api.route('GET', '/v2/user/contacts', ({ linkId, query, device: asker }): Success<ContactsPage> => {
    const asked = Number(query.get('contact_version')) || 0;
    const newer = accounts
      .contactDevicesOf(linkId)
      .filter(({ device, version }) => version > asked && device.userId !== asker.userId);
    const contacts = newer.map(({ device }) => userRecord(device, linkId));
    return {
      success: { contacts, current_contact_version: newer.reduce((last, { version }) => Math.max(last, version), asked) },
    };
  });

  api.route('GET', '/v2/user/deleted-connections', ({ linkId }) => ({ success: { users: accounts.goneDevicesKnownTo(linkId) } }));

  api.route('GET', '/v2/user/:id', async ({ params: { id }, query, linkId, device: asker }): Promise<Success<RestUser>> => {
    const isSharing = query.get('share-prekey') === 'true';
    if (isSharing && accounts.find(id)) {
      await wakePhone(id);
      accounts.addContact(linkId, id);
    }
    const device = accounts.device(id);
    if (!device || (accounts.isGone(device) && id !== asker.userId)) refuse(404, 'no such user');
    return { success: { ...userRecord(device, linkId), pre_key: isSharing ? accounts.takePreKey(id) : undefined } };
  });

  api.route('POST', '/v2/user/search', ({ body }) => {
    const phone = optionalTextOf(body, 'user_phone')?.replace(/\D/g, '');
    const email = optionalTextOf(body, 'user_email')?.toLowerCase();
    const found = accounts.all().find((account) => (phone && account.phone === phone) || (email && account.email === email));
    return found ? { success: { link_id: found.linkId, full_name: found.fullName, photo: storage.pictureUrl(found.photo) } } : {};
  });

  api.route('POST', '/user/update-profile', ({ body, linkId }) => {
    const announcement = optionalTextOf(body, 'announcement');
    accountActions.changeProfile(linkId, {
      ...('full_name' in body && { fullName: textOf(body, 'full_name') }),
      ...(announcement !== undefined && { announcement }),
    });
  });

  api.route('GET', '/user/avatar/presigned-upload', ({ linkId }) => ({
    url: storage.newPictureUpload((photo) => accountActions.changeProfile(linkId, { photo })),
  }));

  api.route('POST', '/v2/invite/sms', ({ query }) => {
    if (!/^[+ ]?\d+$/.test(query.get('phone') ?? '')) refuse(400, 'not a phone number');
    return { ...DONE, response: JSON.stringify({ status_code: 200 }) };
  });

  api.route('GET', '/v2/userpref/:type/:id', ({ linkId, params }) => ({
    success: preferences.get(linkId, subjectOf(params), params['id']),
  }));

  api.route('POST', '/v2/userpref/:type/:id', ({ linkId, params, body }) => {
    preferences.change(linkId, subjectOf(params), params['id'], flagsOf(Object.entries(body['prefs'] ?? {})));
  });

  api.route('DELETE', '/v2/userpref/:type/:id', ({ linkId, params, body }) => {
    preferences.change(linkId, subjectOf(params), params['id'], flagsOf(textsOf(body, 'pref_keys').map((key) => [key, false])));
  });
}

function subjectOf(params: Params): PreferenceSubject {
  return params['type'] === 'oneToOne' ? 'user' : choiceOf(params, 'type', ['user', 'group', 'thread']);
}

function flagsOf(entries: [string, unknown][]): Preferences {
  const areFlags = entries.every(([key, value]) => Object.hasOwn(NO_PREFERENCES, key) && typeof value === 'boolean');
  return areFlags && entries.length > 0 ? Object.fromEntries(entries) : refuse(400, 'not preference flags');
}
