import { environment } from '@core/environment';

export type MakerPage = '/terms-use' | '/privacy-policy' | '/dl';

/** A page of the maker's site, which is also that of the invitations. */
export function addressOf(page: MakerPage): string {
  return environment.appBaseUrl ? new URL(page, environment.appBaseUrl).href : page;
}
