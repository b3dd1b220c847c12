import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { AppInfo } from '@core/shell/app-info';
import { DbOperationService } from '@db/db-operation.service';
import { AuthService } from '../auth/auth.service';

/**
 * Removes whatever a session, whole or half made, has left on this device. Only three things may do that: the person logs out,
 * the back end ends the session, or somebody signs in.
 */
@Injectable({ providedIn: 'root' })
export class SessionWipe {
  private readonly auth = inject(AuthService);
  private readonly appInfo = inject(AppInfo);
  private readonly db = inject(DbOperationService);
  private readonly logger = inject(LoggerService);

  /** The stored keys are gone when this returns, the database when its promise settles. Never rejects. */
  async wipe(): Promise<void> {
    this.auth.clearSessionDataBeforeLogout();
    this.logger.log('SessionWipe: Storage Removed successful');
    await Promise.allSettled([this.appInfo.requestAppInfoFromShell(), this.clearDatabase()]);
  }

  private async clearDatabase(): Promise<void> {
    if (await this.db.clearAllTables()) this.logger.log('SessionWipe: DB deleted successful');
    else this.logger.error('SessionWipe: error during deleting db');
  }
}
