import { inject, Injectable } from '@angular/core';
import { inferPlatformFromNavigator } from '../device/platform';
import { getDeviceId, setAppName, setAppVersion, setDeviceId, setDeviceName, setPlatformName } from '../device/stored-keys';
import { ShellBridge } from './shell-bridge';

/** What program and which computer this is. */
@Injectable({ providedIn: 'root' })
export class AppInfo {
  private readonly shellBridge = inject(ShellBridge);

  /** Stores the platform and the names and ids of program and computer. A browser is given an id once. */
  async requestAppInfoFromShell(): Promise<void> {
    const info = await this.shellBridge.bridge.invoke('app-info-request');
    setPlatformName(info?.platform ?? inferPlatformFromNavigator());
    setDeviceId(info?.deviceId ?? (getDeviceId() || crypto.randomUUID()));
    setDeviceName(info?.deviceName ?? 'browser');
    if (!info) return;
    setAppVersion(info.appVersion);
    setAppName(info.appName);
  }
}
