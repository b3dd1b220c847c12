import { environment } from '@core/environment';
import { isTokenRefused } from '../backend-api';

/** Which requests carry the session's tokens, and what their failures mean for the session. */
export const TokenUrlRules = {
  /** Addresses of files come from other people, so a host that merely begins like ours must not count. */
  isOwnApiUrl(url: string): boolean {
    const isUnder = (base: string) => !!base && url.startsWith(base) && /^([/?]|$)/.test(url.slice(base.length));
    return isUnder(environment.apiBaseUrl) || isUnder(environment.handlerApiBaseUrl);
  },

  isRefreshUrl(url: string): boolean {
    return url === `${environment.apiBaseUrl}/auth/refresh`;
  },

  shouldAddToken(url: string): boolean {
    return this.isOwnApiUrl(url) && url !== `${environment.apiBaseUrl}/auth/login-sms`;
  },

  shouldLogout(url: string, error: unknown): boolean {
    return this.isRefreshUrl(url) && isTokenRefused(error);
  },

  shouldUpdateToken(url: string, error: unknown): boolean {
    const isLogoutUrl = url === `${environment.apiBaseUrl}/auth/logout`;
    return this.shouldAddToken(url) && !this.isRefreshUrl(url) && !isLogoutUrl && isTokenRefused(error);
  },
};
