import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type { HalyardLaunchParameters, TokenAnswer } from '@core/records';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { ShellBridge } from '@core/shell/shell-bridge';
import { UserState } from '@core/state/user-state';
import { getDeviceType } from '@core/device/platform';
import { getAppName, getDeviceId, isLastLoginOld, setAppName, setDeviceId } from '@core/device/stored-keys';
import type { RelayCredentials } from '@relay/directory';
import { BackendApi } from './backend-api';
import { CryptographyService } from './cryptography.service';
import { FirebaseRemoteConfigService } from './firebase-remote-config.service';

/** The device ids in these forms are the plain ones. */
export interface LoginSmsForm {
  phone: string;
  user_device_id: string;
  device_type: string | null;
  device_name: string | null;
}

export interface VerifySmsForm {
  otp: string;
  user_device_id: string;
}

/** The calls program's own session. */
export interface ApiAccessAnswer extends TokenAnswer {
  mqtt_client: string;
  mqtt_ce_client: string;
  mqtt_username: string;
  mqtt_password: string;
}

/** Keeps the device's session and speaks to the back end about it. Failed requests reach the caller unchanged. */
@Injectable({ providedIn: 'root' })
export class AuthService implements RelayCredentials {
  private readonly api = inject(BackendApi);
  private readonly cryptography = inject(CryptographyService);
  private readonly remoteConfig = inject(FirebaseRemoteConfigService);
  private readonly users = inject(UserState);
  private readonly logger = inject(LoggerService);
  private readonly secrets = inject(ProtectedStorage);
  /** In a browser the whole session lies in cookies, so that it expires as one. */
  private readonly plain = inject(ShellBridge).isInShell ? localStorage : this.secrets;

  /** Proves, between the request for an SMS code and the registration, that this device asked for it. */
  verifyToken: string | null = null;
  private renewal?: Promise<string>;

  get isLoggedIn(): boolean {
    return !!this.refreshToken && !!this.getUserId();
  }

  get isVerifying(): boolean {
    return !!this.verifyToken;
  }

  get authToken(): string | null {
    return this.secrets.getItem('access_token');
  }

  get refreshToken(): string | null {
    return this.secrets.getItem('refresh_token');
  }

  readonly getUserId = () => this.plain.getItem('user_id');
  readonly getMqttPersistentClient = () => this.plain.getItem('mqtt_p_c');
  readonly getMqttNonPersistentClient = () => this.plain.getItem('mqtt_n_p_c');
  readonly getMqttUserName = () => this.plain.getItem('mqtt_u');
  readonly getMqttPassword = () => this.secrets.getItem('mqtt_c');
  readonly getMqttClusterId = () => this.plain.getItem('mqtt_cl');
  readonly getWebsocketToken = () => this.secrets.getItem('ws_t');
  readonly getWebsocketAcknowledgementUrl = () => this.plain.getItem('ws_u');

  readonly setUserId = (id: string) => this.plain.setItem('user_id', id);
  readonly setAuthToken = (token: string) => this.secrets.setItem('access_token', token);
  readonly setRefreshToken = (token: string) => this.secrets.setItem('refresh_token', token);
  readonly setMqttPersistentClient = (id: string) => this.plain.setItem('mqtt_p_c', id);
  readonly setMqttNonPersistentClient = (id: string) => this.plain.setItem('mqtt_n_p_c', id);
  readonly setMqttUserName = (name: string) => this.plain.setItem('mqtt_u', name);
  readonly setMqttPassword = (password: string) => this.secrets.setItem('mqtt_c', password);
  readonly setMqttClusterId = (id: string) => this.plain.setItem('mqtt_cl', id);
  readonly setWebsocketToken = (token: string) => this.secrets.setItem('ws_t', token);
  readonly setWebsocketAcknowledgementUrl = (url: string) => this.plain.setItem('ws_u', url);

  isAllMqttFieldsAvailable(): boolean {
    return [
      this.getMqttPersistentClient(),
      this.getMqttNonPersistentClient(),
      this.getMqttUserName(),
      this.getMqttPassword(),
      this.getMqttClusterId(),
    ].every(Boolean);
  }

  /** The stored session is incomplete, or older than the relay keeps messages for an absent device. */
  shouldLogOut(): boolean {
    const findings = { isLoggedIn: this.isLoggedIn, hasMqtt: this.isAllMqttFieldsAvailable(), isOld: isLastLoginOld() };
    this.logger.log('AuthService: shouldLogOut:: isLoggedIn', findings);
    return !findings.isLoggedIn || !findings.hasMqtt || findings.isOld;
  }

  /** Of all stored keys only the edition's name and the computer's id remain. */
  clearSessionDataBeforeLogout(): void {
    const appName = getAppName();
    const deviceId = getDeviceId();
    this.secrets.clear();
    sessionStorage.clear();
    localStorage.clear();
    if (appName) setAppName(appName);
    if (deviceId) setDeviceId(deviceId);
  }

  async deviceIdEncryption(deviceId: string): Promise<string> {
    return this.cryptography.aes256Encrypt(deviceId, await this.remoteConfig.require('device_aes_password'));
  }

  /** Names the password of `deviceIdEncryption`; read it after that has answered. */
  fireBaseKeyVersion(): string {
    return this.remoteConfig.getValues('device_aes_version');
  }

  async loginSms(form: LoginSmsForm): Promise<void> {
    const answer = await this.api.post<{ verify_token: string }>('/auth/login-sms', await this.withEncryptedDeviceId(form));
    this.verifyToken = answer.verify_token;
  }

  async verifySms(form: VerifySmsForm): Promise<void> {
    this.storeTokens(await this.api.post('/auth/verify-sms', await this.withEncryptedDeviceId(form), this.verifyToken));
  }

  async resendOtp(voice = false): Promise<void> {
    await this.api.post('/auth/resend-otp', { voice }, this.verifyToken);
  }

  async getNewAccessTokenFromGrantToken(grantToken: string): Promise<void> {
    const body = {
      device_id: await this.deviceIdEncryption(getDeviceId() ?? ''),
      device_type: getDeviceType(),
      device_sec_version: this.fireBaseKeyVersion(),
    };
    this.storeTokens(await this.api.post('/auth/token', body, grantToken));
    this.logger.log('AuthService: auth-service-got-new-token from grantToken');
  }

  /** Renews both tokens and gives the access token. Callers share a renewal under way, as a refresh token serves once. */
  getNewAccessToken(): Promise<string> {
    return (this.renewal ??= this.renew().finally(() => (this.renewal = undefined)));
  }

  getMqttConfig(): Promise<HalyardLaunchParameters['mqtt']> {
    return this.api.get('/config/mqtt');
  }

  getApiAccessToken(appId: string, apiKey: string): Promise<ApiAccessAnswer> {
    return this.api.post('/auth/api-access-key', { app_id: appId, api_key: apiKey });
  }

  /** Opens the administration panel for teams. */
  getTeamsToken(): Promise<{ grant_token: string }> {
    return this.api.post('/auth/authorize', { app_id: 'velm_admin' });
  }

  async logout(token: string): Promise<void> {
    this.logger.log('AuthService: log out from current device');
    await this.api.post('/auth/logout', {}, token);
  }

  async logOutAll(token: string): Promise<void> {
    this.logger.log('AuthService: log out from all devices');
    await this.api.post('/auth/logout-all', {}, token);
  }

  private async renew(): Promise<string> {
    const { refreshToken } = this;
    const answer = await this.api.post<TokenAnswer | null>('/auth/refresh', {}, refreshToken);
    if (this.refreshToken !== refreshToken) throw new Error('The session ended during its renewal');
    const accessToken = this.storeTokens(answer);
    this.logger.log('AuthService: auth-service-got-new-token');
    return accessToken;
  }

  private storeTokens(answer: TokenAnswer | null): string {
    if (!answer?.access_token || !answer.refresh_token) throw new Error('The answer holds no tokens');
    this.setRefreshToken(answer.refresh_token);
    this.setAuthToken(answer.access_token);
    if (answer.user_id) {
      this.setUserId(answer.user_id);
      this.users.setCurrentUserId(answer.user_id);
    }
    return answer.access_token;
  }

  private async withEncryptedDeviceId(form: { user_device_id: string }): Promise<object> {
    const encrypted = await this.deviceIdEncryption(form.user_device_id);
    return { ...form, user_device_id: encrypted, version: this.fireBaseKeyVersion() };
  }
}
