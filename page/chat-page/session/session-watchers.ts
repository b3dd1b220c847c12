import { AuthService } from '@account/auth/auth.service';
import { isTokenRefused } from '@account/backend-api';
import { ShellEvents } from '@account/host/shell-events.service';
import { WindowEvents } from '@account/host/window-events.service';
import { DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { LogoutService } from '@account/sync/logout.service';
import { Resynchronisation } from '@account/sync/resynchronisation.service';
import { CompatibilityDialogs } from '@account/update/compatibility-dialogs.service';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { EventType, isJson, tryParse } from '@core/records';
import { UserState } from '@core/state/user-state';
import { getDeviceId, getLastOfflineTime, setLastAppCloseTime, setLastOfflineTime } from '@core/device/stored-keys';
import { ConnectionState } from '@relay/connection/connection-state';
import { PayloadProcessorService } from '@relay/dispatch/payload-processor.service';
import { PhoneVersion } from '@relay/phone/phone-version';
import { retry } from '@relay/retry';
import { type Observable, exhaustMap, filter, from, map, merge, take, takeUntil } from 'rxjs';

const HOUR_MS = 3_600_000;

/** Watches whether this device may stay signed in, and whether the phone's app still fits. */
@Injectable()
export class SessionWatchers {
  private readonly auth = inject(AuthService);
  private readonly compatibilityDialogs = inject(CompatibilityDialogs);
  private readonly windowEvents = inject(WindowEvents);
  private readonly phoneVersion = inject(PhoneVersion);
  private readonly shellEvents = inject(ShellEvents);
  private readonly connections = inject(ConnectionState);
  private readonly users = inject(UserState);
  private readonly loggerService = inject(LoggerService);
  private readonly logoutService = inject(LogoutService);
  private readonly resynchronisation = inject(Resynchronisation);
  private readonly payloadProcessorService = inject(PayloadProcessorService);
  private readonly destroyRef = inject(DestroyRef);

  private lastOfflineTime = Date.now();
  private previousConnectionStatus: boolean | null = null;

  start(): void {
    merge(this.expiryEvents(), this.logoutPushes())
      .pipe(take(1), takeUntil(this.windowEvents.appClosedCall), takeUntilDestroyed(this.destroyRef))
      .subscribe((reason) => {
        this.loggerService.info('SessionWatchers: logging out', reason);
        void this.logoutService.logOut();
      });

    // A device that was signed out elsewhere while its line was down hears of it in no other way.
    this.connections.relayRefusal$
      .pipe(
        filter((isLasting) => !isLasting),
        exhaustMap(() => this.askWhetherSignedIn()),
        takeUntilDestroyed(this.destroyRef),
      )
      .subscribe();

    merge(this.returnsAfterTooLong(), this.refusals(), this.wishForHistory())
      .pipe(take(1), takeUntil(this.windowEvents.appClosedCall), takeUntilDestroyed(this.destroyRef))
      .subscribe((reason) => {
        this.loggerService.info('SessionWatchers: starting anew', reason);
        const restart = () => this.logoutService.restart();
        this.resynchronisation.noteMissedMessages().then(restart, restart);
      });

    this.phoneVersion.versionIncompatible$
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe(({ queryType }) => void this.compatibilityDialogs.presentVersionIncompatibilityModal(queryType));
  }

  private expiryEvents(): Observable<string> {
    return this.payloadProcessorService.userEvents$.pipe(
      filter(({ type, data }) => type === EventType.sessionExpired && data?.device_id === getDeviceId()),
      map(() => 'the session expired'),
    );
  }

  private logoutPushes(): Observable<string> {
    return this.shellEvents.sessionExpireFcmPushObserver.pipe(
      map((text) => tryParse(text).value),
      filter(
        (push) => isJson(push) && push['action_type'] === 'device_logout' && push['user_id'] === this.users.getCurrentUserId(),
      ),
      map(() => 'the device was logged out elsewhere'),
    );
  }

  /** A refusal ends the session. On a line that is just back, the first questions may get no answer. */
  private askWhetherSignedIn(): Promise<unknown> {
    const unlessRefused = (error: unknown) => {
      if (isTokenRefused(error)) throw error;
    };
    return retry(() => this.auth.getNewAccessToken(), unlessRefused).catch(() => undefined);
  }

  /** The start then asks the back end, which ends the session or gives new access. */
  private refusals(): Observable<string> {
    return this.connections.relayRefusal$.pipe(
      filter((isLasting) => isLasting && this.auth.dropRegistration()),
      map(() => 'the relay refuses this device'),
    );
  }

  private wishForHistory(): Observable<string> {
    return from(this.resynchronisation.offer()).pipe(
      filter(Boolean),
      map(() => 'the history is wanted from the phone'),
    );
  }

  /** After so long the relay no longer holds what the device has missed; the start offers to fetch it from the phone. */
  private returnsAfterTooLong(): Observable<string> {
    return this.connections.mqttConnectionStatus$.pipe(
      map((isConnected) => this.noteConnection(isConnected)),
      filter((hoursAway) => hoursAway >= environment.maxAllowedTimeDiffSinceLastAppUse),
      map(() => 'offline for too long'),
    );
  }

  /** Stores when the relay was last reached or lost. When it is back, answers for how many hours it was away; else 0. */
  private noteConnection(isConnected: boolean): number {
    const now = Date.now();
    const isBack = isConnected && this.previousConnectionStatus === false;
    this.previousConnectionStatus = isConnected;
    if (isConnected) {
      setLastOfflineTime(null);
      setLastAppCloseTime(now);
    } else if (!getLastOfflineTime()) {
      this.lastOfflineTime = this.connections.relayHeardAt;
      setLastOfflineTime(this.lastOfflineTime);
    }
    return isBack ? Math.abs(now - this.lastOfflineTime) / HOUR_MS : 0;
  }
}
