/*
 * Sends `HttpClient` requests through the interceptor to a fake back end, with the real
 * `AuthService` and a spy for the logout. The session starts with `access-1`, but the back end
 * serves only `access-2`, so an ordinary request is refused first and has to go through a renewal.
 * The tests then look at the tokens sent, the number of renewals and the state of the session.
 */
import { HTTP_INTERCEPTORS, HttpClient } from '@angular/common/http';
import { TestBed } from '@angular/core/testing';
import { firstValueFrom } from 'rxjs';
import { LogoutService } from '../sync/logout.service';
import { API_BASE, FakeBackend, HANDLER_BASE, provideFakeBackend } from '../testing/fake-backend';
import { AuthService } from '../auth/auth.service';
import { TokenInterceptor } from './token.interceptor';

const NEW_TOKENS = { access_token: 'access-2', refresh_token: 'refresh-2' };

/**
 * `renewal` is called for each refresh request, so a test can vary its answers or act in the
 * middle of a renewal.
 */
function setUp(renewal: () => unknown = () => NEW_TOKENS) {
  const backend = new FakeBackend();
  const logOut = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      provideFakeBackend(backend),
      { provide: HTTP_INTERCEPTORS, useClass: TokenInterceptor, multi: true },
      { provide: LogoutService, useValue: { logOut } },
    ],
  });
  const auth = TestBed.inject(AuthService);
  auth.beginSession({ access_token: 'access-1', refresh_token: 'refresh-1' });
  backend.answer = ({ path, bearer }) => {
    if (path === '/auth/refresh') return renewal();
    return bearer === 'access-2' ? 'served' : 401;
  };
  /** The answer, or the status of the failure. */
  const get = (url: string) =>
    firstValueFrom(TestBed.inject(HttpClient).get(url.startsWith('/') ? API_BASE + url : url)).catch(
      (error: { status?: number }) => error.status ?? 'failed',
    );
  const renewals = () => backend.requests.filter(({ path }) => path === '/auth/refresh');
  return { backend, auth, logOut, get, renewals };
}

// A request with a token is refused once and so causes one renewal; one without passes straight
// through, and its 401 causes none. In the last three rows the base is only a textual prefix: what
// follows makes it another host or port, which must not receive the token.
it.each([
  [`${API_BASE}/v2/user/linked`, 'access-1'],
  [`${HANDLER_BASE}/helpers/file`, 'access-1'],
  [`${HANDLER_BASE}?query`, 'access-1'],
  [`${API_BASE}/auth/login-sms`, undefined],
  [`${HANDLER_BASE}.evil.test/file`, undefined],
  [`${HANDLER_BASE}@evil.test/file`, undefined],
  [`${HANDLER_BASE}:8080/file`, undefined],
])('sends to %s the token %s', async (url, token) => {
  const { backend, get, renewals } = setUp();
  await get(url);
  expect(backend.requests[0].bearer).toBe(token);
  expect(renewals()).toHaveLength(token ? 1 : 0);
});

it('renews once for all requests that the old token fails, also for one that is refused late', async () => {
  const { backend, auth, get, renewals } = setUp();
  const answer = backend.answer;
  const quickOnes = Promise.all([get('/a'), get('/b'), get('/c')]);
  // `/slow` leaves with `access-1` but is refused only after the others have been served. By then
  // the session holds `access-2`, so the interceptor repeats it with that token and does not renew
  // again.
  backend.answer = (request) => (request.path === '/slow' ? quickOnes.then(() => answer(request)) : answer(request));

  expect(await get('/slow')).toBe('served');
  expect(await quickOnes).toEqual(['served', 'served', 'served']);
  expect(renewals().map(({ bearer }) => bearer)).toEqual(['refresh-1']);
  expect(auth.refreshToken).toBe('refresh-2');
});

it('repeats a request once only', async () => {
  const { backend, get, logOut } = setUp();
  // Even the new token is refused here. The repeat runs outside the interceptor's `catchError`, so
  // its 403 goes to the caller instead of starting a loop.
  backend.answer = ({ path }) => (path === '/auth/refresh' ? NEW_TOKENS : 403);
  expect(await get('/forbidden')).toBe(403);
  expect(backend.paths).toEqual(['/forbidden', '/auth/refresh', '/forbidden']);
  expect(logOut).not.toHaveBeenCalled();
});

it.each([
  ['gets no answer', 0, 0],
  ['answers without tokens', {}, 'failed'],
  ['answers with what are no tokens', { access_token: 5, refresh_token: {} }, 'failed'],
])('fails all waiting requests when the renewal %s, keeps the session and tries again later', async (_, first, outcome) => {
  // Only the first renewal goes wrong, and both requests share it. An answer of 0 surfaces as
  // status 0, while unusable tokens give an error without a status, which `get` turns into
  // `failed`.
  const { auth, get, logOut } = setUp(vi.fn().mockReturnValueOnce(first).mockReturnValue(NEW_TOKENS));
  expect(await Promise.all([get('/a'), get('/b')])).toEqual([outcome, outcome]);
  expect(auth.refreshToken).toBe('refresh-1');
  expect(await get('/a')).toBe('served');
  expect(logOut).not.toHaveBeenCalled();
});

// The refresh request passes through the interceptor too, and its refusal triggers the logout. The
// waiting request then fails with the renewal's 401.
it('logs out when the renewal is refused', async () => {
  const { get, logOut } = setUp(() => 401);
  expect(await get('/a')).toBe(401);
  expect(logOut).toHaveBeenCalledOnce();
});

// The session is cleared before the renewal's answer arrives, so storing those tokens would revive
// it.
it('does not bring back a session that ended during its renewal', async () => {
  const { auth, get } = setUp(() => {
    auth.clearSessionDataBeforeLogout();
    return NEW_TOKENS;
  });
  await get('/a');
  expect(auth.refreshToken).toBeNull();
});
