import { DOCUMENT, inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { UnreadBadge } from '@core/conversations/unread-badge';
import { setSessionTimedOut } from '@core/device/stored-keys';
import { LoggerService } from '@core/logging/logger.service';
import { ShellBridge } from '@core/shell/shell-bridge';
import { PendingTaskQuery } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { DbOperationService } from '@db/db-operation.service';
import { MqttConnectorService } from '@relay/connection/mqtt-connector.service';
import { isDeparture } from '@relay/connection/publication-rules';
import { SignalManagerService } from '@relay/encryption/signal-manager.service';
import { Overlays } from '@ui/overlays';
import { firstValueFrom, from, timeout } from 'rxjs';
import { AuthService } from '../auth/auth.service';
import { LiveConnections } from './live-connections.service';
import { LogoutConfirmationComponent, LogoutModalType, LogoutType } from '../dialogs/logout-confirmation.component';
import { SessionWipe } from '../session/session-wipe.service';

const DIALOG_ID = 'logout-confirmation';
/** A step that hangs must not keep the account's data on the device. */
const STEP_TIMEOUT_MS = 5000;

/**
 * Ends the session. The page restarts afterwards and finds itself signed out: so nothing of the account stays in any
 * service's memory, and the shell gets to remove the database's files, in which deleted texts would linger.
 */
@Injectable({ providedIn: 'root' })
export class LogoutService {
  private readonly auth = inject(AuthService);
  private readonly db = inject(DbOperationService);
  private readonly sessionWipe = inject(SessionWipe);
  private readonly liveConnections = inject(LiveConnections);
  private readonly signalManager = inject(SignalManagerService);
  private readonly mqttConnector = inject(MqttConnectorService);
  private readonly dataShare = inject(DataShareService);
  private readonly unreadBadge = inject(UnreadBadge);
  private readonly overlays = inject(Overlays);
  private readonly router = inject(Router);
  private readonly shellBridge = inject(ShellBridge);
  private readonly document = inject(DOCUMENT);
  private readonly logger = inject(LoggerService);

  /** Set for the rest of the page's life: whatever else asks for a logout meanwhile joins this one. */
  private ending?: Promise<void>;

  get isLoggingOut(): boolean {
    return !!this.ending;
  }

  /** Asks first: the generic form which devices, the others whether at all. */
  async askAndLogOut(logoutModalType = LogoutModalType.generic): Promise<void> {
    if (this.overlays.isModalOpen(DIALOG_ID)) return;
    const options = { id: DIALOG_ID, inputs: { logoutModalType }, backdropDismiss: logoutModalType === LogoutModalType.generic };
    const question = this.overlays.open(LogoutConfirmationComponent, options);
    void this.hasUnsent().then((hasUnsent) => question.setInput('hasUnsent', hasUnsent));
    const { role } = await question.didDismiss;
    if (role === LogoutType.allDevices || role === LogoutType.currentDevice) await this.logOut(role);
  }

  /**
   * Never rejects: the device is signed out even when the back end cannot be told. Whoever has not wished for it is told on the
   * welcome screen.
   */
  async logOut(wish?: LogoutType): Promise<void> {
    if (this.ending || this.auth.isLoggedIn) return (this.ending ??= this.end(wish));
    // A refused sign-in. Without a restart its alert stays to be read.
    await this.router.navigateByUrl('/auth/welcome', { replaceUrl: true });
  }

  /** The shell clears the database's files on the way. */
  restartPage(): void {
    if (this.shellBridge.isInShell) this.shellBridge.bridge.send('restart-for-logout', {});
    else this.restart();
  }

  /** Starts the page anew, with all that is stored. */
  restart(): void {
    this.document.location.replace(this.document.baseURI);
  }

  /** A message that waits for the relay, a file that has not gone up, or what was ordered for a group. */
  private async hasUnsent(): Promise<boolean> {
    const { newGroup, newMembers } = PendingTaskQuery;
    const tasks = await this.db.pendingTaskTable.getAllPendingTask().catch(() => []);
    const uploads = await this.db.messageTable.getUnfinishedUploads().catch(() => []);
    return uploads.length > 0 || tasks.some((task) => isDeparture(task) || [newGroup, newMembers].includes(task.query));
  }

  private async end(wish?: LogoutType): Promise<void> {
    this.overlays.closeAllModal();
    await this.attempt('leaving the screen', () => this.router.navigateByUrl('/loading', { skipLocationChange: true }));
    await this.attempt('calling logout', () => this.tellBackEnd(wish === LogoutType.allDevices));
    await this.attempt('stopping the services', () => this.liveConnections.stop());
    await this.attempt('removing the sessions', () => this.signalManager.removeAllSingalSession());
    this.shellBridge.bridge.send('close-halyard', {});
    this.unreadBadge.resetBadgeCount();
    this.dataShare.init();
    this.db.close();
    await this.attempt('clearing the device', () => this.sessionWipe.wipe());
    setSessionTimedOut(!wish);
    this.logger.log('LogoutService: Restarting app.');
    this.restartPage();
  }

  private async tellBackEnd(allDevices: boolean): Promise<void> {
    this.mqttConnector.publishActiveStatus();
    const token = this.auth.authToken ?? '';
    await (allDevices ? this.auth.logOutAll(token) : this.auth.logout(token));
  }

  private async attempt(what: string, step: () => unknown): Promise<void> {
    try {
      await firstValueFrom(from(Promise.resolve(step())).pipe(timeout(STEP_TIMEOUT_MS)));
    } catch (error) {
      this.logger.error(`LogoutService: Error during ${what}`, error);
    }
  }
}
