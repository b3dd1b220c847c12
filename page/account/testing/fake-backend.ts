import {
  HttpBackend,
  HttpErrorResponse,
  type HttpEvent,
  type HttpRequest,
  HttpResponse,
  provideHttpClient,
  withInterceptorsFromDi,
} from '@angular/common/http';
import type { EnvironmentProviders, Provider } from '@angular/core';
import { environment } from '@core/environment';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { defer, type Observable } from 'rxjs';
import { onTestFinished } from 'vitest';

type Public<Type> = Pick<Type, keyof Type>;

export const HANDLER_BASE = 'https://api.test';
export const API_BASE = `${HANDLER_BASE}/desktop`;

export interface SeenRequest {
  /** Without the API base. */
  path: string;
  bearer?: string;
  body: unknown;
}

/** In place of an answer: none comes. The request fails at once if it would ever give up, and else never. */
export const NO_ANSWER = Symbol('no answer');

/** Answers the page's requests by a function of the test, and remembers them. */
export class FakeBackend implements HttpBackend {
  readonly requests: SeenRequest[] = [];
  /** Gives the body, or a promise of it; a number is the status of a failure. */
  answer: (request: SeenRequest) => unknown = () => ({ success: {} });

  get paths(): string[] {
    return this.requests.map(({ path }) => path);
  }

  handle({ url, headers, body, timeout }: HttpRequest<unknown>): Observable<HttpEvent<unknown>> {
    return defer(async () => {
      const request = { path: url.replace(API_BASE, ''), bearer: headers.get('Authorization')?.replace('Bearer ', ''), body };
      this.requests.push(request);
      let answer = await this.answer(request);
      if (answer === NO_ANSWER) answer = timeout ? 0 : await new Promise(() => undefined);
      if (typeof answer === 'number') throw new HttpErrorResponse({ status: answer, url }) as Error;
      return new HttpResponse({ body: answer });
    });
  }
}

/** Keeps the session's secrets where no other test finds them. */
export const protectedStorage: Public<ProtectedStorage> = {
  getItem: (key) => sessionStorage.getItem(key),
  setItem: (key, value) => sessionStorage.setItem(key, value),
  setItems: (items) => Object.entries(items).forEach(([key, value]) => sessionStorage.setItem(key, value)),
  removeItem: (key) => sessionStorage.removeItem(key),
  clear: () => sessionStorage.clear(),
};

/** Also points the environment at the fake, and keeps the session's secrets apart, for the length of the test. */
export function provideFakeBackend(backend: FakeBackend): (Provider | EnvironmentProviders)[] {
  const original = { ...environment };
  Object.assign(environment, { apiBaseUrl: API_BASE, handlerApiBaseUrl: HANDLER_BASE, remoteConfigUrl: '/remote-config' });
  onTestFinished(() => {
    Object.assign(environment, original);
    localStorage.clear();
    sessionStorage.clear();
  });
  return [
    provideHttpClient(withInterceptorsFromDi()),
    { provide: HttpBackend, useValue: backend },
    { provide: ProtectedStorage, useValue: protectedStorage },
  ];
}
