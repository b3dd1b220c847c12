/*
 * Starts the synchronisation as soon as the page is created, then replaces the page with the chat
 * and launches the calls part. After a sign-in by one-time password, the profile dialog comes in
 * between and must be dismissed first. The run is provided by the component, so leaving the page
 * destroys it and makes it end early; each later wait is followed by a check of its own.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { PhoneVersion } from '@relay/phone/phone-version';
import { Overlays } from '@ui/overlays';
import { AccountDialogs } from '../dialogs/account-dialogs.service';
import { ignoreHistoryButtons } from '../host/history-buttons';
import { ProfilePage } from '../sign-in/profile.page';
import { CompatibilityDialogs } from '../update/compatibility-dialogs.service';
import { CallsLauncher } from '../sync/calls-launcher.service';
import { StartUpFailures } from '../sync/start-up-failures.service';
import { StartUpRun } from './start-up-run.service';
import { SyncProgress } from '../sync-progress';

/** Shows the start-up run, and leads on to the chat page: after a sign-in by way of the profile dialog. */
@Component({
  selector: 'app-data-sync',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [StartUpRun, StartUpFailures],
  host: { class: 'vm-page' },
  templateUrl: './data-sync.page.html',
  styleUrl: './data-sync.page.css',
})
export class DataSyncPage {
  private readonly startUp = inject(StartUpRun);
  private readonly callsLauncher = inject(CallsLauncher);
  private readonly compatibility = inject(CompatibilityDialogs);
  private readonly overlays = inject(Overlays);
  private readonly router = inject(Router);
  private readonly destroyRef = inject(DestroyRef);
  private readonly redirectedFromOtpPage = inject(ActivatedRoute).snapshot.queryParamMap.get('from') === 'otp';
  protected readonly progress = inject(SyncProgress);
  private readonly phoneVersion = inject(PhoneVersion);

  protected readonly hideDataSyncComponent = signal(false);

  constructor() {
    // All of the constructor's calls stay synchronous here because `inject` works only while the
    // page is being constructed.
    ignoreHistoryButtons();
    inject(AccountDialogs).coverWhileOffline();
    this.watchPhoneVersion();
    void this.init();
  }

  private async init(): Promise<void> {
    if (!(await this.startUp.run())) return;
    if (this.redirectedFromOtpPage) await this.openProfileModal();
    // Also catches the early return of `openProfileModal`. Without it, a page left during the
    // dialog would still navigate to the chat.
    if (this.destroyRef.destroyed) return;
    // `replaceUrl` keeps this page out of the history. The calls part starts only if the
    // navigation succeeded.
    if (await this.router.navigateByUrl('/velmora', { replaceUrl: true })) void this.callsLauncher.launch();
  }

  private async openProfileModal(): Promise<void> {
    // Waits so that the profile does not open over a version dialog.
    await this.compatibility.versionDialogClosed();
    if (this.destroyRef.destroyed) return;
    this.hideDataSyncComponent.set(true);
    await this.overlays.open(ProfilePage, { id: 'profile-modal' }).didDismiss;
  }

  /** Until the chat page takes the watch over. */
  private watchPhoneVersion(): void {
    // `takeUntilDestroyed` gets no `DestroyRef`, so this must be called from the constructor.
    this.phoneVersion.versionIncompatible$
      .pipe(takeUntilDestroyed())
      .subscribe(({ queryType }) => void this.compatibility.presentVersionIncompatibilityModal(queryType));
  }
}
