import { ChangeDetectionStrategy, Component, DestroyRef, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AppInfo } from '@core/shell/app-info';
import { ShellBridge } from '@core/shell/shell-bridge';
import { getDeviceName, hasSessionTimedOut, setSessionTimedOut } from '@core/device/stored-keys';
import { DbOperationService } from '@db/db-operation.service';
import { Overlays } from '@ui/overlays';
import { timer } from 'rxjs';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { AlertType } from '../dialogs/alert-type';
import { ignoreHistoryButtons } from '../host/history-buttons';
import { addressOf, type MakerPage } from '../links/maker-pages';
import { UpdateOffer } from '../update/update-offer.service';
import { WebSignIn } from './web-sign-in.service';

const TO_PHONE_SCREEN_MS = 1600;

/** Where every signed-out start and every logout ends. */
@Component({
  selector: 'app-welcome',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'vm-page', '(document:keydown.enter)': 'onEnter($event)' },
  template: `
    <section>
      <h1>Welcome</h1>
      <p class="lead">Velmora encrypts every message from end to end. Only you and the people you write to can read them.</p>
      <img src="assets/appIcon_splash.png" alt="" width="128" height="128" draggable="false" />
      @if (hasLockedMessages()) {
        <p role="alert">
          The keys of this computer's messages are missing, so you have to sign in again. That removes the messages here; your
          phone keeps its own.
        </p>
      }
      <footer>
        <span>
          <button type="button" class="vm-link" role="link" (click)="openPage('/terms-use')">Terms of Use</button> and
          <button type="button" class="vm-link" role="link" (click)="openPage('/privacy-policy')">Privacy Policy</button>
        </span>
        <div class="action">
          @if (showProgress()) {
            <div class="vm-spin" role="progressbar" aria-label="Signing in"></div>
          } @else {
            <button type="button" class="vm-button vm-button--primary vm-button--large" (click)="signIn()">
              Agree and Continue
            </button>
          }
        </div>
      </footer>
    </section>
  `,
  styleUrl: './sign-in-screen.css',
  styles: `
    img {
      margin-bottom: 52px;
      filter: drop-shadow(0 18px 32px color-mix(in srgb, var(--accent) 34%, transparent));
    }
    span {
      font: var(--vm-type-small);
      color: var(--vm-text-2);
    }
  `,
})
export class WelcomePage {
  private readonly webSignIn = inject(WebSignIn);
  private readonly shellBridge = inject(ShellBridge);
  private readonly overlays = inject(Overlays);
  private readonly router = inject(Router);
  private readonly destroyRef = inject(DestroyRef);
  protected readonly showProgress = this.webSignIn.showProgress;
  /** A logout leaves no database. One that is there belongs to a session whose keys were lost. */
  protected readonly hasLockedMessages = signal(false);

  constructor() {
    const updateOffer = inject(UpdateOffer);
    ignoreHistoryButtons();
    this.showProgress.set(false);
    if (hasSessionTimedOut()) {
      const alert = inject(AccountDialogs).alert(AlertType.sessionTimeout);
      void alert.then(() => setSessionTimedOut(false));
    }
    void inject(AppInfo)
      .requestAppInfoFromShell()
      .then(() => updateOffer.processAppUpdateAvailability());
    void inject(DbOperationService)
      .versionTable.getInstalledDbVersion()
      .then((version) => this.hasLockedMessages.set(version > 0));
  }

  protected async signIn(): Promise<void> {
    // No link finds its way back to a tab of a browser.
    if (getDeviceName() !== 'browser') return this.webSignIn.begin();
    this.showProgress.set(true);
    timer(TO_PHONE_SCREEN_MS)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe(() => {
        this.showProgress.set(false);
        void this.router.navigateByUrl('/auth/register', { replaceUrl: true });
      });
  }

  protected onEnter(event: Event): void {
    const isForOthers = event.defaultPrevented || event.target instanceof HTMLButtonElement || this.overlays.isAnyModalOpen();
    if (!isForOthers && !(event as KeyboardEvent).repeat && !this.showProgress()) void this.signIn();
  }

  protected openPage(page: MakerPage): void {
    this.shellBridge.openInBrowser(addressOf(page));
  }
}
