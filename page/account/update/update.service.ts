import { inject, Injectable } from '@angular/core';
import { isUpdateAvailable, type Success, type UpdateDescriptor } from '@core/records';
import { getPlatformNameForUpdate } from '@core/device/platform';
import { getAppName, getAppVersion } from '@core/device/stored-keys';
import { PhoneVersion } from '@relay/phone/phone-version';
import { BackendApi, path } from '../backend-api';

export interface AppUpdateInfo {
  isUpdateAvailable: boolean;
  isUpdateMandatory: boolean;
  latestVersion: string;
  minimumRequiredVersion: string;
  latestAppDownloadUrl: string;
}

/** Asks the back end which versions of the desktop program and of the phone's app are current. */
@Injectable({ providedIn: 'root' })
export class UpdateService {
  private readonly api = inject(BackendApi);
  private readonly phoneVersion = inject(PhoneVersion);

  /** Also keeps the descriptor in `velmoraJson`, by which the phone's version is judged. */
  async checkUpdateAvailability(): Promise<Partial<Success<UpdateDescriptor>>> {
    const build = getAppName() === 'velmora-agent' ? 'desktop-agent' : 'desktop';
    const platform = getPlatformNameForUpdate();
    const answer = await this.api.get<Partial<Success<UpdateDescriptor>>>(
      path`/v2/pub/latest?version=latest&platform=${platform}&build=${build}`,
    );
    if (answer.success) this.phoneVersion.velmoraJson.set(answer.success);
    return answer;
  }

  /** Fails when the check does. */
  async appUpdateInfo(): Promise<AppUpdateInfo> {
    const { success: latest } = await this.checkUpdateAvailability();
    if (!latest) throw new Error('The answer holds no update descriptor');
    const isUpdateMandatory = isUpdateAvailable(getAppVersion(), latest.minversion_code);
    return {
      isUpdateAvailable: isUpdateMandatory || isUpdateAvailable(getAppVersion(), latest.version_name),
      isUpdateMandatory,
      latestVersion: latest.version_name,
      minimumRequiredVersion: latest.minversion_code,
      latestAppDownloadUrl: latest.store,
    };
  }
}
