import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { AppInfo } from '@core/shell/app-info';
import { DbOperationService } from '@db/db-operation.service';
import { AuthService } from '../auth/auth.service';

/** These describe the running window, not the account, and nobody would report them again. */
const WINDOW_KEYS = ['browser_window', 'platform_theme'];

/** Removes whatever a session, whole or half made, has left on this device. */
@Injectable({ providedIn: 'root' })
export class SessionWipe {
  private readonly auth = inject(AuthService);
  private readonly appInfo = inject(AppInfo);
  private readonly db = inject(DbOperationService);
  private readonly logger = inject(LoggerService);

  /** Settles when the last wipe is through: the database is empty and the program's information stored again. */
  finished: Promise<unknown> = Promise.resolve();

  /** The stored keys are gone when this returns, the database when its promise settles. Never rejects. */
  async wipe(): Promise<void> {
    const kept = WINDOW_KEYS.map((key) => [key, localStorage.getItem(key)] as const);
    this.auth.clearSessionDataBeforeLogout();
    for (const [key, value] of kept) if (value !== null) localStorage.setItem(key, value);
    this.logger.log('SessionWipe: Storage Removed successful');

    this.finished = Promise.allSettled([this.appInfo.requestAppInfoFromShell(), this.finished.then(() => this.clearDatabase())]);
    await this.finished;
  }

  private async clearDatabase(): Promise<void> {
    if (await this.db.clearAllTables()) this.logger.log('SessionWipe: DB deleted successful');
    else this.logger.error('SessionWipe: error during deleting db');
  }
}
