/*
 * Runs the whole start-up against a fake back end and a test database, with the live connections,
 * phone queries, logout and registration replaced by spies. `setUp` makes chosen paths fail once;
 * a test then starts the run, closes the dialogs it expects, and checks the outcome and how often
 * the spies were called. A run that meets a dialog stays pending until it is closed, so those
 * tests must not await the run first.
 */
import { TestBed } from '@angular/core/testing';
import { UserState } from '@core/state/user-state';
import { TextSearchService } from '@db/search/text-search.service';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { Overlays } from '@ui/overlays';
import { AuthService } from '../auth/auth.service';
import { LogoutService } from '../sync/logout.service';
import { DeviceRegistration } from '../sign-in/device-registration.service';
import { NO_ANSWER } from '../testing/fake-backend';
import { restUser, setUpDirectory } from '../testing/test-directory';
import { LiveConnections } from '../sync/live-connections.service';
import { PhoneQueries } from '../sync/phone-queries.service';
import { StartUpFailures } from '../sync/start-up-failures.service';
import { StartUpRun } from './start-up-run.service';

/**
 * A successful answer for each path, used once no failure is left for it. The empty group list
 * still counts as a list that was fetched.
 */
const ANSWERS: Record<string, unknown> = {
  '/auth/refresh': { access_token: 'access', refresh_token: 'refresh' },
  '/v2/user/linked': { success: { users: [{ device_type: 'android' }] } },
  '/v2/user/ana-desk': { success: restUser('ana-desk') },
  '/v2/messaging/sequence': { success: { sequence_id: 5 } },
  '/v2/group/group-list': { success: { group_list: [], total_page: 0, total_count: 0 } },
  '/v2/user/contacts': { success: { contacts: [], current_contact_version: 1 } },
};

/** Each of the given paths fails once. */
function setUp(failures: Record<string, number | typeof NO_ANSWER> = {}) {
  const [connect, askPhone, logOut, register] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()];
  // The fake logout also resets the test module. That destroys the injector of `StartUpRun`, as
  // leaving the page would, so the run sees a destroyed `DestroyRef` and returns false.
  TestBed.configureTestingModule({
    providers: [
      StartUpRun,
      StartUpFailures,
      { provide: LiveConnections, useValue: { start: connect } },
      { provide: PhoneQueries, useValue: { start: askPhone } },
      { provide: TextSearchService, useValue: { buildIndexes: vi.fn() } },
      { provide: LogoutService, useValue: { logOut: () => (logOut(), TestBed.resetTestingModule()) } },
      { provide: DeviceRegistration, useValue: { register } },
    ],
  });
  const { backend, db, conversations } = setUpDirectory();
  backend.answer = (request) => {
    // Paths are compared without their query, so that paged or versioned requests find their
    // entry.
    const [path] = request.path.split('?');
    const failure = failures[path];
    // Removing the failure lets the repeated request succeed. This changes the object that the
    // test passed in.
    delete failures[path];
    // `??` keeps a failure of 0, which `||` would drop. A path in neither table gets 501.
    return failure ?? ANSWERS[path] ?? 501;
  };
  const auth = TestBed.inject(AuthService);
  auth.beginSession({ access_token: 'access', refresh_token: 'refresh', user_id: 'ana-desk' });
  const hasAccess = vi.spyOn(auth, 'isAllMqttFieldsAvailable').mockReturnValue(true);
  // The installed version is read from the real table, so a test can set it there, while 8 as the
  // expected version makes the oldest migratable version, 6, the effective limit.
  vi.spyOn(db, 'versions').mockImplementation(async () => ({
    hasOldFormat: false,
    installed: await db.versionTable.getInstalledDbVersion(),
    expected: 8,
  }));
  const migrate = vi.spyOn(db, 'performDbMigration').mockResolvedValue('');
  const hasIdentity = vi.fn().mockResolvedValue(true);
  // It must return a promise: `prepare` calls `catch` on the result before the registration step
  // asks again.
  Object.assign(TestBed.inject(SignalManagerService), { hasIdentity });
  const overlays = TestBed.inject(Overlays);
  const opened = vi.spyOn(overlays, 'open');
  const closeDialog = async (id: string) => {
    await expect.poll(() => overlays.isModalOpen(id)).toBe(true);
    await overlays.dismissModal(undefined, id);
  };
  // Creates the service only now, so a test can first fill the database, the local storage and the
  // spies.
  const run = () => TestBed.inject(StartUpRun).run();
  return {
    backend,
    db,
    conversations,
    connect,
    askPhone,
    logOut,
    register,
    migrate,
    hasAccess,
    hasIdentity,
    opened,
    closeDialog,
    run,
  };
}

// Only the failed request is repeated, not the whole run, so the relay and the phone queries start
// exactly once. The group list is requested here because the database holds no groups yet.
it.each([
  ['/auth/refresh', 0, 'no-internet'],
  ['/auth/refresh', 500, 'alert-server-error'],
  ['/v2/group/group-list', 500, 'alert-server-error'],
  ['/v2/group/group-list', 400, 'alert-generic-error'],
  ['/v2/group/group-list', 403, 'alert-generic-error'],
])('stops when %s fails with %i, and goes on once "%s" is closed', async (path, status, dialog) => {
  const { connect, askPhone, closeDialog, run } = setUp({ [path]: status });
  const outcome = run();
  await closeDialog(dialog);
  expect(await outcome).toBe(true);
  expect(connect).toHaveBeenCalledOnce();
  expect(askPhone).toHaveBeenCalledOnce();
});

// Every path in `ANSWERS` hangs on its first request and answers on the next. The dialog has to be
// closed twice before the run gets through.
it('starts once the back end answers again, whatever it has left hanging', async () => {
  const { askPhone, closeDialog, run } = setUp(Object.fromEntries(Object.keys(ANSWERS).map((path) => [path, NO_ANSWER])));
  const outcome = run();
  await closeDialog('no-internet');
  await closeDialog('no-internet');
  expect(await outcome).toBe(true);
  expect(askPhone).toHaveBeenCalledOnce();
});

// A migration is no insisted request, so its error reaches the `catch` in `run`, which explains it
// and starts from the first step. The other branch of `Promise.all` is not cancelled by the
// rejection; hence two token renewals, one for each run.
it('repeats the run after a failed migration', async () => {
  const { backend, migrate, closeDialog, run } = setUp();
  migrate.mockRejectedValueOnce(new Error('The disk is full'));
  const outcome = run();
  await closeDialog('alert-generic-error');
  expect(await outcome).toBe(true);
  expect(backend.paths.filter((path) => path === '/auth/refresh')).toHaveLength(2);
});

// Needs all three preparations: the saved conversation shows that stored data is loaded, the
// stored sequence id keeps the failed sequence request silent, and the noted groups let `connect`
// open the relay without fetching the list.
it('shows nothing for what can wait, asks for the own account once more, and leaves the groups to the chat page', async () => {
  const paths = ['/v2/user/linked', '/v2/user/ana-desk', '/v2/messaging/sequence', '/v2/user/contacts'];
  const { backend, db, conversations, askPhone, opened, run } = setUp(Object.fromEntries(paths.map((path) => [path, 500])));
  await db.conversationTable.save({ id: 'ben' });
  localStorage.setItem('max_sequence_id', '3');
  await db.versionTable.noteHoldings({ hasGroups: true });

  expect(await run()).toBe(true);
  expect(opened).not.toHaveBeenCalled();
  expect(askPhone).toHaveBeenCalledOnce();
  expect(conversations.getConversationById('ben')).toBeDefined();
  expect(backend.paths.join()).not.toContain('group-list');
  const users = TestBed.inject(UserState);
  // Polled because the own account is retried in the background and may arrive after the run has
  // ended.
  await expect.poll(() => [users.getCurrentUserInfo()?.fullName, users.hasMobileDevice()]).toEqual(['Server Name', true]);
});

// Version 0 means nothing is installed, so it passes the check and is migrated. Version 5 lies
// below min(6, 8) = 6 and leads to a logout without migration; 6 is not below the limit and is
// migrated.
it.each([
  [0, true],
  [5, false],
  [6, true],
])('goes on with data of version %i: %s', async (version, goesOn) => {
  const { db, logOut, migrate, run } = setUp();
  await db.versionTable.updateDBVersion(version);
  expect(await run()).toBe(goesOn);
  expect([migrate.mock.calls.length, logOut.mock.calls.length]).toEqual(goesOn ? [1, 0] : [0, 1]);
});

// Registration is skipped only when both the keys and the relay access are there, so each row
// takes away one of them.
it.each([
  ['whose keys are gone', false, true],
  ['whose sign-in was cut off before it had access to the relay', true, false],
])('registers a device anew %s, before the relay hands it anything', async (_, hasKeys, isRegistered) => {
  const { hasIdentity, hasAccess, register, logOut, connect, run } = setUp();
  hasIdentity.mockResolvedValue(hasKeys);
  hasAccess.mockReturnValue(isRegistered);
  // The first attempt fails and the second checks the order: registration must be done before the
  // relay opens. Hence two registrations, no logout and one connection.
  register.mockRejectedValueOnce(new Error('no keys')).mockImplementation(() => expect(connect).not.toHaveBeenCalled());
  expect(await run()).toBe(true);
  expect([register.mock.calls.length, logOut.mock.calls.length, connect.mock.calls.length]).toEqual([2, 0, 1]);
});
