import { inject } from '@angular/core';
import { Router, type UrlTree } from '@angular/router';
import { SyncProgress } from '../sync-progress';
import { AuthService } from './auth.service';

/** Admits a signed-in device; any other goes to the welcome screen. */
export function AuthGuard(): true | UrlTree {
  return inject(AuthService).isLoggedIn || inject(Router).parseUrl('/auth/welcome');
}

/** The screens that begin a sign-in wipe the device. A bookmark or a link to one must not cost a signed-in user the messages. */
export function SignedOutGuard(): true | UrlTree {
  return !inject(AuthService).isLoggedIn || inject(Router).parseUrl('/data-sync');
}

/** Admits a device that has asked for an SMS code; any other is asked for its number first. */
export function VerifyGuard(): true | UrlTree {
  return inject(AuthService).isVerifying || inject(Router).parseUrl('/auth/register');
}

/** The chat page stands on what the synchronisation has loaded, so a reload at its address goes through that first. */
export function SyncGuard(): true | UrlTree {
  return inject(SyncProgress).syncComplete() || inject(Router).parseUrl('/data-sync');
}
