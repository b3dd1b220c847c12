import { DeviceType, PlatformName } from '../records';
import { getPlatFormName } from './stored-keys';

const DEVICE_TYPES = { win32: DeviceType.windows, linux: DeviceType.linux, darwin: DeviceType.mac };

export function inferPlatformFromNavigator(): PlatformName {
  const { userAgentData, platform, userAgent } = navigator as Navigator & { userAgentData?: { platform: string } };
  const hints = [userAgentData?.platform, platform, userAgent].join(' ').toLowerCase();
  if (hints.includes('mac')) return PlatformName.darwin;
  return hints.includes('win') ? PlatformName.win32 : PlatformName.linux;
}

export function isMacPlatform(platform: string = currentPlatform()): boolean {
  return platform === 'darwin';
}

export function isLinuxPlatform(platform: string = currentPlatform()): boolean {
  return platform === 'linux';
}

export function isWindowsPlatform(platform: string = currentPlatform()): boolean {
  return platform === 'win32';
}

/** Null until the shell has reported the platform. */
export function getDeviceType(): DeviceType | null {
  const platform = getPlatFormName();
  return (platform && DEVICE_TYPES[platform]) ?? null;
}

/** The name of the platform in update descriptors and for the calls program. */
export function getPlatformNameForUpdate(): 'linux' | 'windows' | 'macos' {
  if (isMacPlatform()) return 'macos';
  return isWindowsPlatform() ? 'windows' : 'linux';
}

function currentPlatform(): PlatformName {
  return getPlatFormName() || inferPlatformFromNavigator();
}
