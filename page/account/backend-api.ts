import { HttpClient, HttpErrorResponse } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { ClosingWork } from '@core/state/closing-work';
import { defer, finalize, firstValueFrom, type Observable } from 'rxjs';

/** A request that takes longer fails like one without a connection, so that no screen waits for ever. */
const TIMEOUT_MS = 30_000;

interface RequestOptions {
  body?: unknown;
  /** In place of the session's access token. */
  bearer?: string | null;
}

/** JSON requests to paths under the API base. Failures are `HttpErrorResponse`s. */
@Injectable({ providedIn: 'root' })
export class BackendApi {
  private readonly http = inject(HttpClient);
  private readonly closingWork = inject(ClosingWork);

  get<Answer>(path: string): Promise<Answer> {
    return firstValueFrom(this.request<Answer>('GET', path));
  }

  post<Answer>(path: string, body: unknown, bearer?: string | null): Promise<Answer> {
    return firstValueFrom(this.request<Answer>('POST', path, { body, bearer }));
  }

  delete<Answer>(path: string, body?: unknown): Promise<Answer> {
    return firstValueFrom(this.request<Answer>('DELETE', path, { body }));
  }

  /** Goes out only when subscribed to. What changes something is not cut off by a quit right after the press. */
  request<Answer>(method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, options: RequestOptions = {}): Observable<Answer> {
    const headers: Record<string, string> = options.bearer ? { Authorization: `Bearer ${options.bearer}` } : {};
    const url = environment.apiBaseUrl + path;
    const answer$ = this.http.request<Answer>(method, url, { body: options.body, headers, timeout: TIMEOUT_MS });
    if (method === 'GET') return answer$;
    return defer(() => {
      let end!: () => void;
      void this.closingWork.holdBriefly(new Promise<void>((resolve) => (end = resolve)));
      return answer$.pipe(finalize(end));
    });
  }
}

/** Tags a path whose values may come from others: none of them can leave its place in it. */
export function path(texts: TemplateStringsArray, ...values: (string | number | boolean)[]): string {
  return String.raw(texts, ...values.map(encodeURIComponent));
}

/** The status of a failed request, 0 when nothing answered. Undefined for every other kind of error. */
export function statusOf(error: unknown): number | undefined {
  return error instanceof HttpErrorResponse ? error.status : undefined;
}

/** The back end did not accept the token that the request carried. */
export function isTokenRefused(error: unknown): boolean {
  return [401, 403, 422].includes(statusOf(error) ?? 0);
}
