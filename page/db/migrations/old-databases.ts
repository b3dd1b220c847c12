/*
 * Finds and deletes the IndexedDB databases of an older storage format, told by a mark in their
 * names. Both public methods start from the same listing. A failed listing or a failed delete
 * request is logged, not thrown.
 */
import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import { DbPlatform } from '../channel/db-platform';

const OLD_FORMAT_MARK = '_pouch_velm_desktop_';

/** The databases of the storage format before `VelmoraDB`. Nothing of them is taken over, and nothing here fails. */
@Injectable({ providedIn: 'root' })
export class OldDatabases {
  private readonly loggerService = inject(LoggerService);
  private readonly platform = inject(DbPlatform);

  async exist(): Promise<boolean> {
    return (await this.list()).length > 0;
  }

  async deleteAll(): Promise<void> {
    this.loggerService.log('All old db delete started');
    await Promise.all((await this.list()).map((name) => this.delete(name)));
  }

  private async list(): Promise<string[]> {
    try {
      const databases = await this.platform.indexedDB.databases();
      return databases.map(({ name }) => name ?? '').filter((name) => name.includes(OLD_FORMAT_MARK));
    } catch (error) {
      this.loggerService.error('Error getting db keys', error);
      // With an empty list `exist` answers false, and `DataMigrations.perform` then goes by the
      // installed version.
      return [];
    }
  }

  private delete(name: string): Promise<void> {
    return new Promise((resolve) => {
      const request = this.platform.indexedDB.deleteDatabase(name);
      request.onsuccess = () => resolve(this.loggerService.log('DB delete success for', name));
      // Resolves too, so that `Promise.all` in `deleteAll` still waits for the other databases.
      request.onerror = () => resolve(this.loggerService.error('DB delete error for', name));
    });
  }
}
