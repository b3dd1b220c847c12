import { HttpErrorResponse } from '@angular/common/http';
import { AuthService } from '@account/auth/auth.service';
import { ShellEvents } from '@account/host/shell-events.service';
import { WindowEvents } from '@account/host/window-events.service';
import { TestBed } from '@angular/core/testing';
import { LogoutService } from '@account/sync/logout.service';
import { Resynchronisation } from '@account/sync/resynchronisation.service';
import { CompatibilityDialogs } from '@account/update/compatibility-dialogs.service';
import { UserState } from '@core/state/user-state';
import { getLastOfflineTime, setDeviceId } from '@core/device/stored-keys';
import { ConnectionState } from '@relay/connection/connection-state';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { Subject } from 'rxjs';
import { SessionWatchers } from './session-watchers';

const HOUR = 3_600_000;
const userEvents$ = new Subject<unknown>();
const logOut = vi.fn();
const restart = vi.fn();
const noteMissedMessages = vi.fn(() => Promise.resolve());
const getNewAccessToken = vi.fn();

const expire = (device_id: string) => userEvents$.next({ type: 'session_expired', data: { device_id } });
const push = (user_id: string) =>
  TestBed.inject(ShellEvents).sessionExpireFcmPushObserver.next(JSON.stringify({ action_type: 'device_logout', user_id }));

/** The relay is reported lost now, again halfway, and back at the end. */
function stayOffline(hours: number): void {
  const connections = TestBed.inject(ConnectionState);
  connections.relayHeardAt = Date.now();
  for (const isConnected of [false, false, true]) {
    connections.mqttConnectionStatus$.next(isConnected);
    vi.setSystemTime(Date.now() + (hours / 2) * HOUR);
  }
}

/** The clock jumps by a month, and the relay is reported lost for a moment. */
function loseMonth(isRelayHeard: boolean): void {
  const connections = TestBed.inject(ConnectionState);
  vi.setSystemTime(Date.now() + 720 * HOUR);
  if (isRelayHeard) connections.relayHeardAt = Date.now();
  for (const isConnected of [false, true]) connections.mqttConnectionStatus$.next(isConnected);
}

beforeEach(() => {
  vi.useFakeTimers();
  logOut.mockClear();
  restart.mockClear();
  noteMissedMessages.mockClear();
  TestBed.configureTestingModule({
    providers: [
      SessionWatchers,
      { provide: LogoutService, useValue: { logOut, restart } },
      { provide: AuthService, useValue: { dropRegistration: () => true, getNewAccessToken } },
      { provide: CompatibilityDialogs, useValue: {} },
      { provide: Resynchronisation, useValue: { offer: () => Promise.resolve(false), noteMissedMessages } },
      { provide: PayloadProcessorService, useValue: { userEvents$ } },
    ],
  });
  TestBed.inject(UserState).setCurrentUserId('me');
  setDeviceId('this-computer');
  TestBed.inject(SessionWatchers).start();
});

afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
});

it.each<[string, () => unknown, number]>([
  ['the session of this computer expires', () => expire('this-computer'), 1],
  ['that of another expires', () => expire('another'), 0],
  ['a push logs this registration out', () => push('me'), 1],
  ['a push logs another out', () => push('another'), 0],
  ['a push is no record', () => TestBed.inject(ShellEvents).sessionExpireFcmPushObserver.next('?'), 0],
  ['event and push both arrive', () => [expire('this-computer'), push('me')], 1],
])('when %s, logs out as often as it should', (_, happen, logouts) => {
  happen();
  expect(logOut).toHaveBeenCalledTimes(logouts);
});

it.each<[string, () => unknown, boolean]>([
  ['the relay is back after 647 hours', () => stayOffline(647), false],
  ['the relay is back after 648 hours', () => stayOffline(648), true],
  ['two shorter absences add up to more', () => [stayOffline(400), stayOffline(400)], false],
  ['the computer has slept for a month', () => loseMonth(false), true],
  ['its clock was set right by a month', () => loseMonth(true), false],
  ['the relay keeps refusing this device', () => TestBed.inject(ConnectionState).relayRefusal$.next(true), true],
])('when %s, starts anew and signs nobody out: %s', async (_, happen, startsAnew) => {
  happen();
  await vi.advanceTimersByTimeAsync(0);
  expect([restart.mock.calls.length, noteMissedMessages.mock.calls.length, logOut.mock.calls.length]).toEqual(
    startsAnew ? [1, 1, 0] : [0, 0, 0],
  );
});

it('asks the back end whether this device is still signed in when the relay begins to refuse it, until there is an answer', async () => {
  const failure = (status: number) => new HttpErrorResponse({ status });
  getNewAccessToken.mockRejectedValue(failure(401)).mockRejectedValueOnce(failure(0)).mockRejectedValueOnce(failure(503));
  TestBed.inject(ConnectionState).relayRefusal$.next(false);
  await vi.advanceTimersByTimeAsync(HOUR);
  expect([getNewAccessToken.mock.calls.length, restart.mock.calls.length]).toEqual([3, 0]);
});

it('leaves no offline mark when the connection ends because the program closes', () => {
  TestBed.inject(WindowEvents).appClosedCall.next(true);
  TestBed.inject(ConnectionState).mqttConnectionStatus$.next(false);
  expect(getLastOfflineTime()).toBeNull();
});
