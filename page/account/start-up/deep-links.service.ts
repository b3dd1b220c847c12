import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { LoggerService } from '@core/logging/logger.service';
import { ShellBridge } from '@core/shell/shell-bridge';
import { filter } from 'rxjs';
import { AuthService } from '../auth/auth.service';
import { WebSignIn } from '../sign-in/web-sign-in.service';
import { parseDeepLink } from '../links/deep-link';
import { Invitations } from '../links/invitations.service';

/**
 * Acts on the links that the system hands to the program, at its start or later. Each waits for its screen:
 * a sign-in for the welcome screen, which wipes what was there before; an invitation for the chat page.
 */
@Injectable({ providedIn: 'root' })
export class DeepLinks {
  private readonly bridge = inject(ShellBridge).bridge;
  private readonly router = inject(Router);
  private readonly auth = inject(AuthService);
  private readonly webSignIn = inject(WebSignIn);
  private readonly invitations = inject(Invitations);
  private readonly logger = inject(LoggerService);

  private waitingGrantToken?: string;
  private waitingShareId?: string;

  constructor() {
    this.bridge.on('share-url', (_, { data }) => this.take(data));
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd && (this.isOnSignInScreen() || this.isOnChatPage())),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.takeStartLink());
  }

  /** The shell gives the link that started the program once, and the empty text from then on. */
  private async takeStartLink(): Promise<void> {
    const link = await this.bridge.invoke('getSharedUrl');
    if (link) this.take(link);
    else this.deliver();
  }

  private take(text: string): void {
    const link = parseDeepLink(text);
    if (!link) this.logger.log('DeepLinks: Invalid deeplink url');
    else if ('shareId' in link) this.waitingShareId = link.shareId;
    // Any web page can open such a link; it must not move a signed-in user into someone else's account.
    else if (this.auth.isLoggedIn) this.logger.warn('DeepLinks: a sign-in link was ignored while signed in');
    else this.waitingGrantToken = link.grantToken;
    this.deliver();
  }

  private deliver(): void {
    if (this.waitingGrantToken && this.isOnSignInScreen()) {
      void this.webSignIn.complete(this.waitingGrantToken);
      this.waitingGrantToken = undefined;
    }
    if (this.waitingShareId && this.isOnChatPage()) {
      void this.invitations.openSharedUrlModal(this.waitingShareId);
      this.waitingShareId = undefined;
    }
  }

  private isOnSignInScreen(): boolean {
    return this.router.url.startsWith('/auth/');
  }

  private isOnChatPage(): boolean {
    return this.router.url === '/velmora';
  }
}
