import type { UpdateDescriptor } from './rest';

/** Negative when `a` is the older of two dotted versions. Missing parts count as 0. */
export function compareVersions(a: string, b: string): number {
  const [first, second] = [a, b].map((version) => version.split('.').map((part) => parseInt(part, 10) || 0));
  for (let index = 0; index < Math.max(first.length, second.length); index++) {
    const difference = (first[index] ?? 0) - (second[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

export function isUpdateAvailable(runningVersion: string, latestVersion: string | undefined): boolean {
  return !!latestVersion && compareVersions(runningVersion, latestVersion) < 0;
}

/** Takes the version as the phone reports it, such as "android_9.0.0". While no minimum is known, every version serves. */
export function isPhoneVersionCompatible(mobileAppVersion: unknown, descriptor: Partial<UpdateDescriptor>): boolean {
  if (typeof mobileAppVersion !== 'string') return false;
  const [platform, version] = mobileAppVersion.split('_');
  if (!version) return false;
  const minimum = platform === 'android' ? descriptor.android_min_version : descriptor.ios_min_version;
  return !minimum || compareVersions(version, minimum) >= 0;
}
