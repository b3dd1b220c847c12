/*
 * Tests what a session leaves in the browser's storages and how a device id gets encrypted. The
 * service runs against a fake back end, whose answer a test can replace between calls. What the
 * protected storage holds is set up and read through sessionStorage, while localStorage plays the
 * part that survives on the disk. The session id in both tells whether they belong together.
 */
import { TestBed } from '@angular/core/testing';
import { getDeviceName, setAppName, setDeviceId, setDeviceName } from '@core/device/stored-keys';
import type { ProtectedStorage } from '@core/shell/protected-storage';
import { UserState } from '@core/state/user-state';
import { matchLocalStorage } from '../local-storage-owner';
import { FakeBackend, protectedStorage, provideFakeBackend } from '../testing/fake-backend';
import { AuthService } from './auth.service';

const TOKENS = { access_token: 'access', refresh_token: 'refresh', user_id: 'ana-desk' };

/**
 * Pass a back end to change its answers later. The session begins with tokens only, without the
 * registration's access to the relay.
 */
function signedIn(backend = new FakeBackend()): AuthService {
  TestBed.configureTestingModule({ providers: [provideFakeBackend(backend)] });
  const auth = TestBed.inject(AuthService);
  auth.beginSession(TOKENS);
  return auth;
}

it("keeps only the edition and the computer's id when the session is cleared", () => {
  const auth = signedIn();
  setAppName('velmora-agent');
  setDeviceId('machine');
  setDeviceName('Desk');
  auth.clearSessionDataBeforeLogout();
  // Both storages are compared whole, so any key left behind in either fails the test, the
  // device's name included.
  expect({ ...localStorage, ...sessionStorage }).toEqual({ app_name: 'velmora-agent', user_device_id: 'machine' });
});

it.each([
  ['of this session', {}, true],
  ['of the session before, since a crash kept the newer from the disk', { session_id: 'before' }, false],
])('starts with the local storage %s', (_, written, staysThere) => {
  signedIn();
  setDeviceName('Desk');
  // The empty object leaves the matching id in place; 'before' overwrites it, as if the disk had
  // kept an older state. The device name must then go.
  Object.assign(localStorage, written);
  matchLocalStorage(protectedStorage as ProtectedStorage);
  expect(getDeviceName()).toBe(staysThere ? 'Desk' : null);
  expect(localStorage.getItem('session_id')).toBe(sessionStorage.getItem('session_id'));
});

it('takes over a session whose ids an earlier version kept in local storage', () => {
  TestBed.configureTestingModule({ providers: [provideFakeBackend(new FakeBackend())] });
  // No session id stands anywhere, and of the five relay fields only the password is here; the
  // other four must come over from local storage.
  Object.assign(sessionStorage, { refresh_token: 'refresh', mqtt_c: 'password' });
  const ids = { user_id: 'ana-desk', user_link_id: 'ana', mqtt_p_c: '1', mqtt_n_p_c: '2', mqtt_u: 'ana-desk', mqtt_cl: 'local' };
  Object.assign(localStorage, ids, { isGroupFetchingCompleted: 'true' });
  matchLocalStorage(protectedStorage as ProtectedStorage);

  expect(TestBed.inject(AuthService).isAllMqttFieldsAvailable()).toBe(true);
  expect(TestBed.inject(UserState).getCurrentUserLinkId()).toBe('ana');
  // The ids have moved out, the unrelated flag stays, and a session id now ties the two storages
  // together.
  expect(Object.keys(localStorage).sort()).toEqual(['isGroupFetchingCompleted', 'session_id']);
});

it('fetches the remote configuration when a device id is to be encrypted, and again when that has failed', async () => {
  const backend = new FakeBackend();
  const auth = signedIn(backend);
  // This makes the request fail with status 0, which must reach the caller as it is and leave
  // nothing stored that would prevent the next fetch.
  backend.answer = () => 0;
  await expect(auth.deviceIdEncryption('machine')).rejects.toMatchObject({ status: 0 });

  backend.answer = () => ({ device_aes_password: btoa('password'), device_aes_version: '7' });
  const [first, second] = [await auth.deviceIdEncryption('machine'), await auth.deviceIdEncryption('machine')];
  // The 48 bytes are the tag, the salt and the IV, 16 each; GCM keeps the text's length, so
  // 'machine' gives 55.
  expect(atob(first)).toHaveLength(48 + 'machine'.length);
  // Salt and IV are drawn anew for each call, so equal ids give different texts.
  expect(second).not.toBe(first);
  expect(auth.fireBaseKeyVersion()).toBe('7');
});
