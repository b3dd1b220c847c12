import { TestBed } from '@angular/core/testing';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { setUpDirectory } from '../testing/test-directory';
import { DeviceRegistration } from './device-registration.service';

it('leaves the device the keys that the back end has, also when a start that failed elsewhere asks once more', async () => {
  const { backend } = setUpDirectory();
  const access = { mqtt_persistent_client: 'p', mqtt_non_persistent_client: 'n', mqtt_username: 'u', mqtt_password: 'c' };
  backend.answer = () => ({ user_id: 'ana-desk', link_id: 'ana', cluster_id: 'x', ...access });
  const drawKeys = vi.spyOn(TestBed.inject(SignalManagerService), 'initialize');
  const registration = TestBed.inject(DeviceRegistration);
  await Promise.all([registration.register(), registration.register()]);
  expect([drawKeys.mock.calls.length, backend.paths]).toEqual([1, ['/user/register-info']]);
});
