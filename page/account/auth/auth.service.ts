import { inject, Injectable } from '@angular/core';
import { LoggerService } from '@core/logging/logger.service';
import type { HalyardLaunchParameters, RegisterInfoResponse, TokenAnswer } from '@core/records';
import { ProtectedStorage } from '@core/shell/protected-storage';
import { UserState } from '@core/state/user-state';
import { getDeviceType } from '@core/device/platform';
import { getDeviceId, removeAccountKeys } from '@core/device/stored-keys';
import type { RelayCredentials } from '@relay/directory';
import { matchLocalStorage } from '../local-storage-owner';
import { BackendApi } from '../backend-api';
import { CryptographyService } from './cryptography.service';
import { FirebaseRemoteConfigService } from './firebase-remote-config.service';

const SHORTEST_REGISTRATION_MS = 3_600_000;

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
  /** Holds the whole session, secret or not, so that no part of it can be another one's. */
  private readonly session = inject(ProtectedStorage);

  /** Proves, between the request for an SMS code and the registration, that this device asked for it. */
  verifyToken: string | null = null;
  private renewal?: Promise<string>;

  get isLoggedIn(): boolean {
    return !!this.refreshToken;
  }

  get isVerifying(): boolean {
    return !!this.verifyToken;
  }

  get authToken(): string | null {
    return this.session.getItem('access_token');
  }

  get refreshToken(): string | null {
    return this.session.getItem('refresh_token');
  }

  readonly getUserId = () => this.session.getItem('user_id');
  readonly getMqttPersistentClient = () => this.session.getItem('mqtt_p_c');
  readonly getMqttNonPersistentClient = () => this.session.getItem('mqtt_n_p_c');
  readonly getMqttUserName = () => this.session.getItem('mqtt_u');
  readonly getMqttPassword = () => this.session.getItem('mqtt_c');
  readonly getMqttClusterId = () => this.session.getItem('mqtt_cl');
  readonly getWebsocketToken = () => this.session.getItem('ws_t');
  readonly getWebsocketAcknowledgementUrl = () => this.session.getItem('ws_u');

  readonly setWebsocketToken = (token: string) => this.session.setItem('ws_t', token);
  readonly setWebsocketAcknowledgementUrl = (url: string) => this.session.setItem('ws_u', url);

  /** False between the sign-in and the registration, which gives the device its access to the relay. */
  isAllMqttFieldsAvailable(): boolean {
    return ['mqtt_p_c', 'mqtt_n_p_c', 'mqtt_u', 'mqtt_c', 'mqtt_cl'].every((key) => this.session.getItem(key));
  }

  /** Follows a wipe. */
  beginSession(tokens: TokenAnswer): void {
    this.storeTokens(tokens, { session_id: crypto.randomUUID() });
    matchLocalStorage(this.session);
  }

  /** Throws when the answer gives no access to the relay. */
  storeRegistration(answer: RegisterInfoResponse, signalDeviceId: number): void {
    this.session.setItems({
      user_id: answer.user_id,
      user_link_id: answer.link_id,
      signal_device_id: String(signalDeviceId),
      registered_at: String(Date.now()),
      mqtt_p_c: answer.mqtt_persistent_client ?? '',
      mqtt_n_p_c: answer.mqtt_non_persistent_client ?? '',
      mqtt_u: answer.mqtt_username ?? '',
      mqtt_c: answer.mqtt_password ?? '',
      mqtt_cl: answer.cluster_id ?? '',
    });
    if (!this.isAllMqttFieldsAvailable()) throw new Error('The answer gives no access to the relay');
    this.users.setCurrentUserId(answer.user_id);
    this.users.setCurrentUserLinkId(answer.link_id);
  }

  /** The next start then registers the device anew. False soon after a registration: a relay that refuses that is at fault itself. */
  dropRegistration(): boolean {
    if (Math.abs(Date.now() - Number(this.session.getItem('registered_at'))) < SHORTEST_REGISTRATION_MS) return false;
    this.session.removeItem('mqtt_c');
    return true;
  }

  /** Of all stored keys only those of the computer and its window remain. */
  clearSessionDataBeforeLogout(): void {
    this.session.clear();
    sessionStorage.clear();
    removeAccountKeys();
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

  async verifySms(form: VerifySmsForm): Promise<TokenAnswer> {
    return this.api.post('/auth/verify-sms', await this.withEncryptedDeviceId(form), this.verifyToken);
  }

  async resendOtp(voice = false): Promise<void> {
    await this.api.post('/auth/resend-otp', { voice }, this.verifyToken);
  }

  async getNewAccessTokenFromGrantToken(grantToken: string): Promise<TokenAnswer> {
    const body = {
      device_id: await this.deviceIdEncryption(getDeviceId() ?? ''),
      device_type: getDeviceType(),
      device_sec_version: this.fireBaseKeyVersion(),
    };
    const answer = await this.api.post<TokenAnswer>('/auth/token', body, grantToken);
    this.logger.log('AuthService: auth-service-got-new-token from grantToken');
    return answer;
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

  private storeTokens(answer: TokenAnswer | null, more: Record<string, string> = {}): string {
    const { access_token, refresh_token, user_id } = answer ?? {};
    if (!isToken(access_token) || !isToken(refresh_token)) throw new Error('The answer holds no tokens');
    this.session.setItems({ access_token, refresh_token, ...(user_id && { user_id }), ...more });
    if (user_id) this.users.setCurrentUserId(user_id);
    return access_token;
  }

  private async withEncryptedDeviceId(form: { user_device_id: string }): Promise<object> {
    const encrypted = await this.deviceIdEncryption(form.user_device_id);
    return { ...form, user_device_id: encrypted, version: this.fireBaseKeyVersion() };
  }
}

/** Whatever else were kept in its place would end the session at the next renewal. */
function isToken(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
