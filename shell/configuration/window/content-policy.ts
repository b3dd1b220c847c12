/*
 * Turns an environment into the text of the policy and the list of origins it allows for
 * connections. Addresses are reduced to distinct origins first.
 */
import type { Environment } from '@core/records';

/**
 * The slash at the end makes the source match everything below this folder; without it only that
 * exact path would match.
 */
const PLAYER_PATH = '/assets/youtube-embed/';

/** The page's content security policy: its own files, the endpoints of its environment, and secure pictures. */
export function contentPolicy(environment: Environment): string {
  const endpoints = endpointsOf(environment);
  // The https: source already admits every secure picture, so only plain http endpoints need
  // naming.
  const pictures = ["'self'", 'data:', 'blob:', 'https:', ...endpoints.filter((origin) => origin.startsWith('http:'))];

  return Object.entries({
    'default-src': ["'self'"],
    'script-src': ["'self'"],
    'style-src': ["'self'", "'unsafe-inline'"],
    'font-src': ["'self'", 'data:'],
    'img-src': pictures,
    'media-src': pictures,
    'connect-src': ["'self'", ...endpoints],
    'worker-src': ["'self'", 'blob:'],
    'frame-src': ["'self'", ...originsOf([environment.appBaseUrl]).map((origin) => origin + PLAYER_PATH)],
    'frame-ancestors': ["'self'"],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
    'form-action': ["'none'"],
  })
    .map(([directive, sources]) => `${directive} ${sources.join(' ')}`)
    .join('; ');
}

/** The origins that the page may connect to. */
export function endpointsOf(environment: Environment): string[] {
  const { apiBaseUrl, handlerApiBaseUrl, aiServiceBaseUrl, remoteConfigUrl, otherOrigins, mqtt } = environment;
  // Without a host this is empty, and originsOf drops it.
  const relay = mqtt.host && `${mqtt.protocol}://${mqtt.host}:${mqtt.port}`;
  return originsOf([apiBaseUrl, handlerApiBaseUrl, aiServiceBaseUrl, remoteConfigUrl, relay, ...otherOrigins]);
}

/**
 * Addresses that differ only in path or in a written default port, such as 443 for https, give one
 * origin. One that cannot be parsed throws.
 */
function originsOf(addresses: string[]): string[] {
  return [...new Set(addresses.filter(Boolean).map((address) => new URL(address).origin))];
}
