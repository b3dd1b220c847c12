import { TestBed } from '@angular/core/testing';
import { setAppName, setDeviceId, setGroupFetchedFromServer, setLastAppCloseTime } from '@core/device/stored-keys';
import { FakeBackend, provideFakeBackend } from '../testing/fake-backend';
import { AuthService } from './auth.service';

const HOUR = 3_600_000;

function signedIn(backend = new FakeBackend()): AuthService {
  TestBed.configureTestingModule({ providers: [provideFakeBackend(backend)] });
  for (const key of ['user_id', 'refresh_token', 'mqtt_p_c', 'mqtt_n_p_c', 'mqtt_u', 'mqtt_c', 'mqtt_cl'])
    sessionStorage.setItem(key, 'x');
  return TestBed.inject(AuthService);
}

it.each<[string, () => void, boolean]>([
  ['nothing is amiss', () => undefined, false],
  ['the refresh token is missing', () => sessionStorage.removeItem('refresh_token'), true],
  ['a credential of the relay is missing', () => sessionStorage.removeItem('mqtt_cl'), true],
  ['the last use was 647 hours ago', () => setLastAppCloseTime(Date.now() - 647 * HOUR), false],
  ['the last use was 648 hours ago', () => setLastAppCloseTime(Date.now() - 648 * HOUR), true],
])('judges the stored session when %s', (_, change, isStale) => {
  const auth = signedIn();
  change();
  expect(auth.shouldLogOut()).toBe(isStale);
});

it("keeps only the edition and the computer's id when the session is cleared", () => {
  const auth = signedIn();
  setAppName('velmora-agent');
  setDeviceId('machine');
  setGroupFetchedFromServer();
  auth.clearSessionDataBeforeLogout();
  expect({ ...localStorage, ...sessionStorage }).toEqual({ app_name: 'velmora-agent', user_device_id: 'machine' });
});

it('fetches the remote configuration when a device id is to be encrypted, and again when that has failed', async () => {
  const backend = new FakeBackend();
  const auth = signedIn(backend);
  backend.answer = () => 0;
  await expect(auth.deviceIdEncryption('machine')).rejects.toMatchObject({ status: 0 });

  backend.answer = () => ({ device_aes_password: btoa('password'), device_aes_version: '7' });
  const [first, second] = [await auth.deviceIdEncryption('machine'), await auth.deviceIdEncryption('machine')];
  expect(atob(first)).toHaveLength(48 + 'machine'.length);
  expect(second).not.toBe(first);
  expect(auth.fireBaseKeyVersion()).toBe('7');
});
