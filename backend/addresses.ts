import type { IncomingMessage } from 'node:http';
import type { Deployment } from '@core/records';

/** Where the services lie on the main port. */
export const PATHS = {
  handlerApi: '/api',
  api: '/api/v1',
  ai: '/ai',
  control: '/control',
  mqtt: '/mqtt',
  counts: '/connection/websocket',
  webBuild: '/web',
} as const;

/** By this header the scripted devices are known where they show no token, so that no switch strikes them. */
export const SCRIPTED_AGENT = { 'user-agent': 'scripted' };

export function isScripted({ headers }: IncomingMessage): boolean {
  return headers['user-agent'] === SCRIPTED_AGENT['user-agent'];
}

export const DEEP_LINK_SCHEME = 'qvr-chat';

export function socketOrigin(origin: string): string {
  return origin.replace(/^http/, 'ws');
}

/** For addresses that stand in messages: there only a dotted host name can be clicked. */
export function namedOrigin(origin: string): string {
  return `http://app.localhost:${new URL(origin).port}`;
}

export function deploymentFor(origin: string, storageOrigin: string, callExtensionApiKey: string): Deployment {
  const { hostname, port } = new URL(origin);
  return {
    apiBaseUrl: origin + PATHS.api,
    handlerApiBaseUrl: origin + PATHS.handlerApi,
    aiServiceBaseUrl: origin + PATHS.ai,
    videoAppBaseUrl: `${namedOrigin(origin)}/meet`,
    appBaseUrl: `${namedOrigin(origin)}/join/`,
    metaVerseBaseUrl: `${namedOrigin(origin)}/world`,
    teamsBaseUrl: `${origin}/teams`,
    loginUrl: `${origin}/register?app_name=desktop`,
    remoteConfigUrl: `${origin}${PATHS.control}/remote-config`,
    pushUrl: `${socketOrigin(origin)}${PATHS.control}/push`,
    fcmSenderId: 'local',
    otherOrigins: [storageOrigin, socketOrigin(origin)],
    callExtensionApiKey,
    mqtt: { protocol: 'ws', host: hostname, port: Number(port), path: PATHS.mqtt, clean: false },
  };
}
