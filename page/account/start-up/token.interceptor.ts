import type { HttpEvent, HttpHandler, HttpInterceptor, HttpRequest } from '@angular/common/http';
import { inject, Injectable, Injector } from '@angular/core';
import { catchError, from, type Observable, switchMap, throwError } from 'rxjs';
import { LogoutService } from '../sync/logout.service';
import { AuthService } from '../auth/auth.service';
import { TokenUrlRules } from '../auth/token-url-rules';

type Request = HttpRequest<unknown>;
type Events = Observable<HttpEvent<unknown>>;

/** Gives the back end's requests their token. One whose token is refused is repeated once, after a renewal. */
@Injectable()
export class TokenInterceptor implements HttpInterceptor {
  private readonly auth = inject(AuthService);
  /** The logout reaches nearly every service, so it is made only when needed. */
  private readonly injector = inject(Injector);

  intercept(original: Request, next: HttpHandler): Events {
    if (!TokenUrlRules.shouldAddToken(original.url)) return next.handle(original);

    const { authToken, refreshToken } = this.auth;
    const needsToken = !original.headers.get('Authorization') && !!authToken && !!refreshToken;
    const request = needsToken
      ? addToken(original, TokenUrlRules.isRefreshUrl(original.url) ? refreshToken : authToken)
      : original;

    return next.handle(request).pipe(
      catchError((error: unknown) => {
        if (TokenUrlRules.shouldLogout(request.url, error)) return this.handleLogout(request, next);
        if (TokenUrlRules.shouldUpdateToken(request.url, error)) return this.addUpdatedToken(request, next, authToken);
        return throwError(() => error);
      }),
    );
  }

  private handleLogout(request: Request, next: HttpHandler): Events {
    void this.injector.get(LogoutService).logOut();
    return next.handle(request);
  }

  private addUpdatedToken(request: Request, next: HttpHandler, earlierAccessToken: string | null): Events {
    const { authToken, refreshToken } = this.auth;
    if (!refreshToken) return this.handleLogout(request, next);

    // A slow request can be refused after another one has had the tokens renewed.
    if (authToken && authToken !== earlierAccessToken) return next.handle(addToken(request, authToken));
    return from(this.auth.getNewAccessToken()).pipe(switchMap((token) => next.handle(addToken(request, token))));
  }
}

function addToken(request: Request, token: string): Request {
  return request.clone({ setHeaders: { Authorization: `Bearer ${token}` } });
}
