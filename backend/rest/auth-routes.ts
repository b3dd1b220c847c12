import type { RegisterInfoResponse, TokenAnswer } from '@core/records';
import { callsClientsOf } from '../directory/accounts';
import { type Body, choiceOf, integerOf, optionalTextOf, refuse, textOf, textsOf } from '../http/exchange';
import { isSameSecret } from '../secrets';
import type { Services } from '../services';
import type { Api } from './api';

/** No text message is sent here, so every sign-in by phone number takes this code. */
const SMS_CODE = process.env['VELMORA_BACKEND_SMS_CODE'] ?? '123456';
const CODE_FAULTS = { wrong: 400, expired: 404, 'too-many': 429 };

/** Signing in and out, tokens, and a device's registration. */
export function addAuthRoutes(api: Api, services: Services): void {
  const { accounts, accountActions, tokens, machineIds, switches, deployment } = services;

  function signIn(linkId: string, machineId: string, deviceType: string): TokenAnswer {
    const device = accounts.desktopOn(accounts.get(linkId).linkId, machineId, deviceType);
    tokens.revokeAllOf(device.userId);
    return { ...tokens.issuePair(device), user_id: device.userId };
  }

  api.openRoute('POST', '/auth/token', async ({ token, body }) => {
    const deviceType = choiceOf(body, 'device_type', ['windows', 'linux', 'mac']);
    const machineId = await machineIds.decrypt(textOf(body, 'device_id'));
    const grant = tokens.find('grant', token);
    if (grant?.machineId !== machineId) refuse(401, 'bad grant');
    tokens.revoke(token);
    return signIn(grant.linkId, machineId, deviceType);
  });

  api.openRoute('POST', '/auth/login-sms', async ({ body }) => {
    const digits = textOf(body, 'phone').replace(/\D/g, '');
    const { linkId } = accounts.all().find(({ phone }) => phone === digits) ?? refuse(404, 'unknown number');
    if (switches.is('wrong-code', 'wait')) refuse(400, 'time to resend: 45s');
    const machineId = await machineIds.decrypt(textOf(body, 'user_device_id'));
    return { verify_token: tokens.issue('verify', { linkId, machineId, deviceType: optionalTextOf(body, 'device_type') }) };
  });

  api.openRoute('POST', '/auth/verify-sms', async ({ token, body }) => {
    const machineId = await machineIds.decrypt(textOf(body, 'user_device_id'));
    const claims = tokens.find('verify', token);
    if (claims?.machineId !== machineId) refuse(401, 'the session is over');
    const fault = switches.take('wrong-code', '', (value) => value !== 'wait');
    if (fault && fault !== 'wait') refuse(CODE_FAULTS[fault], 'code refused');
    if (body['otp'] !== SMS_CODE) refuse(400, 'wrong code');
    tokens.revoke(token);
    return signIn(claims.linkId, machineId, claims.deviceType ?? 'browser');
  });

  api.openRoute('POST', '/auth/resend-otp', ({ token }) => {
    if (!tokens.find('verify', token)) refuse(401, 'the session is over');
    if (switches.is('wrong-code', 'too-many')) refuse(429, 'too many tries');
  });

  api.openRoute('POST', '/auth/refresh', ({ token }) => {
    const device = accounts.device(tokens.find('refresh', token)?.userId ?? '');
    return device && !switches.take('refuse-refresh') ? tokens.issuePair(device, token) : refuse(401, 'bad token');
  });

  api.route('POST', '/auth/logout', ({ device }) => accountActions.signOut(device));
  api.route('POST', '/auth/logout-all', ({ linkId }) => accountActions.signOutEverywhere(linkId));

  api.route('POST', '/auth/authorize', ({ body, linkId, device: { userId } }) => {
    choiceOf(body, 'app_id', ['velm_admin']);
    return { grant_token: tokens.issue('admin', { linkId, userId }) };
  });

  api.route('POST', '/auth/api-access-key', ({ body, device }) => {
    choiceOf(body, 'app_id', ['velm-call-extension']);
    if (!isSameSecret(textOf(body, 'api_key'), deployment.callExtensionApiKey)) refuse(403, 'wrong key');
    const registration = device.registration ?? refuse(409, 'the device is not registered');
    const [mqtt_client, mqtt_ce_client] = callsClientsOf(registration);
    const mqtt = { mqtt_client, mqtt_ce_client, mqtt_username: device.userId, mqtt_password: registration.mqttPassword };
    return { ...tokens.issuePair(device), ...mqtt };
  });

  api.route('POST', '/user/register-info', ({ body, device }): RegisterInfoResponse => {
    const signalDeviceId = integerOf(body, 'device_id');
    if (signalDeviceId < 1 || signalDeviceId >= 2 ** 31) refuse(400, 'device_id is out of range');
    const given = { signalDeviceId, bundle: bundleOf(body), pushToken: optionalTextOf(body, 'gcm_id') ?? '' };
    const registration = accountActions.register(device, given, textsOf(body, 'pre_keys'));
    return {
      mqtt_persistent_client: registration.persistentClient,
      mqtt_non_persistent_client: registration.liveClient,
      mqtt_username: device.userId,
      mqtt_password: registration.mqttPassword,
      cluster_id: 'local',
      link_id: device.linkId,
      user_id: device.userId,
    };
  });
}

function bundleOf(body: Body) {
  return {
    registration_id: integerOf(body, 'registration_id'),
    identity_public_key: textOf(body, 'identity_public_key'),
    signed_prekey_id: integerOf(body, 'signed_prekey_id'),
    signed_prekey: textOf(body, 'signed_prekey'),
    signed_prekey_signature: textOf(body, 'signed_prekey_signature'),
  };
}
