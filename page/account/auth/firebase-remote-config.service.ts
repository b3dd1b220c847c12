import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { LoggerService } from '@core/logging/logger.service';
import { firstValueFrom } from 'rxjs';

type RemoteKey = 'device_aes_password' | 'device_aes_version';
type RemoteValues = Partial<Record<RemoteKey, string>>;

/** The window stays empty for this long at most. */
const START_TIMEOUT_MS = 2000;
const TIMEOUT_MS = 15_000;

/** Values that the maker can change without a new build. They are held in memory only. */
@Injectable({ providedIn: 'root' })
export class FirebaseRemoteConfigService {
  private readonly http = inject(HttpClient);
  private readonly logger = inject(LoggerService);
  private values: RemoteValues = {};

  /** Never fails: without a connection the program must still start, to say so. */
  async init(): Promise<void> {
    try {
      await this.fetch(START_TIMEOUT_MS);
    } catch (error) {
      this.logger.warn('FirebaseRemoteConfigService: not loaded', error);
    }
  }

  /** The empty text while the value is unknown. */
  getValues(key: RemoteKey): string {
    return this.values[key] ?? '';
  }

  /** Fetches again what the start could not get; fails when the value stays unknown. */
  async require(key: RemoteKey): Promise<string> {
    if (!this.getValues(key)) await this.fetch(TIMEOUT_MS);
    if (!this.getValues(key)) throw new Error(`The remote configuration lacks ${key}`);
    return this.getValues(key);
  }

  private async fetch(timeout: number): Promise<void> {
    this.values = (await firstValueFrom(this.http.get<RemoteValues | null>(environment.remoteConfigUrl, { timeout }))) ?? {};
  }
}
