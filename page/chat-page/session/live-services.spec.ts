import { ClosingWork } from '@core/state/closing-work';
import { WindowEvents } from '@account/host/window-events.service';
import { TestBed } from '@angular/core/testing';
import { DirectoryLists } from '@account/directory/directory-lists.service';
import { setLastMediaDeleteTime } from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { ConnectionState } from '@relay/connection/connection-state';
import { MessageOrderingControlService } from '@relay/connection/message-ordering-control.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { NotificationService } from '@relay/notifications/notification.service';
import { firstValueFrom, Subject } from 'rxjs';
import { LiveServices } from './live-services';

const DAY = 86_400_000;
let calls: string[];

/**
 * Builds an object whose methods record their own name and resolve. They look up calls when they
 * run, so they follow the fresh array that callsDuring puts there.
 */
const noting = (...names: string[]) => Object.fromEntries(names.map((name) => [name, () => Promise.resolve(calls.push(name))]));
const cleanUps = () => calls.filter((name) => name === 'deleteOldMediaFiles').length;

/**
 * Returns what was called while happen ran. Calls made after a later promise step would be missing
 * from an immediate comparison.
 */
function callsDuring(happen: () => void): string[] {
  calls = [];
  happen();
  return calls;
}

beforeEach(() => {
  // Must come before the service starts, so that its timers and Date.now use the fake clock.
  vi.useFakeTimers();
  calls = [];
  TestBed.configureTestingModule({
    providers: [
      LiveServices,
      { provide: DbOperationService, useValue: { mediaTable: noting('deleteOldMediaFiles') } },
      { provide: DirectoryLists, useValue: noting('fetchGroupList', 'fetchTeamList') },
      { provide: MessageOrderingControlService, useValue: noting('fetchSequence') },
      { provide: MqttConnectorService, useValue: noting('checkLines', 'publishActiveStatus', 'destroy') },
      { provide: NotificationService, useValue: noting('init') },
    ],
  });
});

afterEach(() => {
  vi.useRealTimers();
  localStorage.clear();
});

it('cleans up old media a week after the last time, across runs', () => {
  // Six of the seven days have passed, so one day is left: nothing happens at DAY - 1, and the
  // next millisecond brings the clean-up.
  setLastMediaDeleteTime(Date.now() - 6 * DAY);
  TestBed.inject(LiveServices).start();
  vi.advanceTimersByTime(DAY - 1);
  expect(cleanUps()).toBe(0);
  vi.advanceTimersByTime(1);
  expect(cleanUps()).toBe(1);
});

it('keeps presence up, catches up when window or network are back, and says goodbye before it disconnects', async () => {
  const { isAppForegroundFromBackground, appClosedCall } = TestBed.inject(WindowEvents);
  TestBed.inject(LiveServices).start();
  // No clean-up time is stored here, so the clean-up is due at once, like the first presence
  // message.
  vi.advanceTimersByTime(1);
  expect(calls).toEqual(expect.arrayContaining(['publishActiveStatus', 'deleteOldMediaFiles']));

  // Holds as long as the configured publish interval gives exactly one tick in this span.
  expect(callsDuring(() => vi.advanceTimersByTime(30_000))).toEqual(['publishActiveStatus']);
  for (const presence of [isAppForegroundFromBackground, TestBed.inject(ConnectionState).connectionStatus]) {
    // Going away triggers nothing. The return does, and in this order.
    expect(callsDuring(() => presence.next(false))).toEqual([]);
    expect(callsDuring(() => presence.next(true))).toEqual(['checkLines', 'publishActiveStatus', 'fetchSequence']);
  }

  const closingWork = TestBed.inject(ClosingWork);
  const lastWords = new Subject<void>();
  // Subscribed after start, so the work is held after LiveServices has already asked for done. The
  // wait must include it all the same.
  appClosedCall.subscribe(() => void closingWork.hold(firstValueFrom(lastWords)));
  void closingWork.holdBriefly(new Promise(() => undefined)); // the back end is out of reach
  appClosedCall.next(true);
  // The brief hold never settles and has to be given up within this time, while the ordinary hold
  // still delays the disconnect.
  await vi.advanceTimersByTimeAsync(5000);
  expect(calls).not.toContain('destroy');
  lastWords.next();
  // No time passes here. The call just lets the pending promise steps run.
  await vi.advanceTimersByTimeAsync(0);
  expect(calls.slice(-2)).toEqual(['publishActiveStatus', 'destroy']);
  // The presence timer has ended with the closing of the program.
  expect(callsDuring(() => vi.advanceTimersByTime(60_000))).toEqual([]);
});

it('asks for notifications once, at the first press', () => {
  const requestPermission = vi.fn(() => Promise.resolve('default'));
  vi.stubGlobal('Notification', { permission: 'default', requestPermission });
  onTestFinished(() => void vi.unstubAllGlobals());
  TestBed.inject(LiveServices).start();
  expect(requestPermission).not.toHaveBeenCalled();
  document.body.click();
  // The permission still reads 'default' after the first click, so it is the single-use listener
  // that prevents a second question.
  document.body.click();
  expect(requestPermission).toHaveBeenCalledOnce();
});
