import { inject, Injectable, signal } from '@angular/core';
import { isPhoneVersionCompatible, type QueryType, type RelayPayload, type UpdateDescriptor } from '@core/records';
import { DataShareService } from '@core/state/data-share.service';
import { getMobileAppVersion, setMobileAppPlatform, setMobileAppVersion } from '@core/device/stored-keys';
import { Subject } from 'rxjs';

/** Whether the phone's app is new enough for this program. */
@Injectable({ providedIn: 'root' })
export class PhoneVersion {
  /** The latest update descriptor from the back end, which names the oldest versions that fit. */
  readonly velmoraJson = signal<Partial<UpdateDescriptor>>({});
  /** A payload of the phone was refused because of its version. */
  readonly versionIncompatible$ = new Subject<{ isCompatible: false; queryType?: QueryType }>();
  /** After each check: true when the phone's app is too old. */
  readonly mobileAppRequiredVersionEvent$ = new Subject<boolean>();

  constructor() {
    inject(DataShareService).signedOut$.subscribe(() => this.velmoraJson.set({}));
  }

  /** Whether the phone that sent the payload is new enough. Notes its version and tells the sidebar's notice. */
  callVersionCompatibilityCheck({ mobileAppVersion }: Pick<RelayPayload, 'mobileAppVersion'>): boolean {
    const version = typeof mobileAppVersion === 'string' ? mobileAppVersion : '';
    setMobileAppVersion(version || 'old');
    setMobileAppPlatform(version.split('_')[0] || 'unknown');
    const isCompatible = this.checkMobileBuildCompatibility();
    this.mobileAppRequiredVersionEvent$.next(!isCompatible);
    return isCompatible;
  }

  /** The same for the version that was noted last. */
  checkMobileBuildCompatibility(): boolean {
    return isPhoneVersionCompatible(getMobileAppVersion(), this.velmoraJson());
  }
}
