import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { environment } from '@core/environment';
import { firstValueFrom } from 'rxjs';

type RemoteKey = 'device_aes_password' | 'device_aes_version';
type RemoteValues = Partial<Record<RemoteKey, string>>;

const TIMEOUT_MS = 15_000;

/** Values that the maker can change without a new build. They are fetched when first needed, and held in memory only. */
@Injectable({ providedIn: 'root' })
export class FirebaseRemoteConfigService {
  private readonly http = inject(HttpClient);
  private values: RemoteValues = {};

  /** The empty text while the value is unknown. */
  getValues(key: RemoteKey): string {
    return this.values[key] ?? '';
  }

  /** Fails when the value stays unknown. */
  async require(key: RemoteKey): Promise<string> {
    if (!this.getValues(key)) await this.fetch();
    if (!this.getValues(key)) throw new Error(`The remote configuration lacks ${key}`);
    return this.getValues(key);
  }

  private async fetch(): Promise<void> {
    this.values =
      (await firstValueFrom(this.http.get<RemoteValues | null>(environment.remoteConfigUrl, { timeout: TIMEOUT_MS }))) ?? {};
  }
}
