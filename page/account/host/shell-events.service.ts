import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { NOTIFICATION_RECEIVED, NOTIFICATION_SERVICE_STARTED, START_NOTIFICATION_SERVICE, TOKEN_UPDATED } from '@core/records';
import { ShellBridge } from '@core/shell/shell-bridge';
import { ClosingWork } from '@core/state/closing-work';
import { setAppVersion, setPlatformName } from '@core/device/stored-keys';
import { Subject } from 'rxjs';
import { WindowEvents } from './window-events.service';

/** Turns what the shell reports about window, computer and push messages into the page's state. */
@Injectable({ providedIn: 'root' })
export class ShellEvents {
  private readonly bridge = inject(ShellBridge).bridge;
  private readonly closingWork = inject(ClosingWork);
  private readonly windowEvents = inject(WindowEvents);
  private readonly logger = inject(LoggerService);

  /** The JSON text inside a "session_expire" push. */
  readonly sessionExpireFcmPushObserver = new Subject<string>();

  /** The back end knows this device by it. The shell keeps it, and reports it after every load of the page. */
  pushToken = '';

  listen(): void {
    this.bridge.on('browser-window', (_, state) => this.windowEvents.setFocus(state));
    this.bridge.on('window-shown', (_, isShown) => this.windowEvents.isShown.set(isShown));
    this.bridge.on('current-platform', (_, platform) => setPlatformName(platform));
    this.bridge.on('app-version', (_, { version }) => setAppVersion(version));
    this.bridge.on('print-log', (_, { isError, msg, data }) => this.logger[isError ? 'error' : 'log'](`Shell: ${msg}`, data));
    this.bridge.on('update-browser-theme', (_, isDark) => this.windowEvents.setSystemTheme(isDark));
    void this.bridge.invoke('get-browser-theme').then((isDark) => this.windowEvents.setSystemTheme(!!isDark));
    this.bridge.on('app-closing', (reply) => {
      this.windowEvents.noteClosing();
      reply.send('all-interval-cleared', { cleared: false });
      void this.closingWork.done().then(() => reply.send('all-interval-cleared', { cleared: true }));
    });
    this.startPushReceiver();
  }

  private startPushReceiver(): void {
    this.bridge.on(NOTIFICATION_SERVICE_STARTED, (_, token) => (this.pushToken = token));
    this.bridge.on(TOKEN_UPDATED, (_, token) => (this.pushToken = token));
    this.bridge.on(NOTIFICATION_RECEIVED, (_, { data: push }) => {
      if (push?.type === 'session_expire' && push.data) this.sessionExpireFcmPushObserver.next(push.data);
    });
    this.bridge.send(START_NOTIFICATION_SERVICE, environment.fcmSenderId);
  }
}
