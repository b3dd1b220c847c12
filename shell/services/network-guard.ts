import { lookup } from 'node:dns';
import type { IncomingMessage, RequestOptions } from 'node:http';
import { BlockList, isIP, isIPv6, type LookupFunction } from 'node:net';
import type { RequestGuard } from './http-client';

const PRIVATE_NETWORKS = [
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.168.0.0/16'],
  ...['::/127', 'fc00::/7', 'fe80::/10'],
];

/** A connection kept from another request would go round the look-up. */
const OWN_CONNECTION = { agent: false };

const familyOf = (address: string) => (isIPv6(address) ? 'ipv6' : 'ipv4');

const privateNetworks = new BlockList();
for (const [address, bits] of PRIVATE_NETWORKS.map((network) => network.split('/')))
  privateNetworks.addSubnet(address, Number(bits), familyOf(address));

/** Whether an IP address belongs to this machine or to a private network. */
export function isPrivateAddress(address: string): boolean {
  return privateNetworks.check(address, familyOf(address));
}

/**
 * Watches the requests of one preview. The user may name a private address; but once a public server has answered,
 * it must not lead on to one, by a redirect or by a picture.
 */
export class NetworkGuard implements RequestGuard {
  private hasBeenOutside = false;

  constructor(private readonly isPrivate: (address: string) => boolean) {}

  before(url: URL): RequestOptions {
    return this.hasBeenOutside ? publicOnly(url, this.isPrivate) : OWN_CONNECTION;
  }

  after({ socket }: IncomingMessage): void {
    this.hasBeenOutside ||= !socket.remoteAddress || !this.isPrivate(socket.remoteAddress);
  }
}

/** For an address that somebody else has chosen: of all that is private, it reaches the given origins alone. */
export function guardAdmitting(origins: readonly string[]): RequestGuard {
  return { before: (url) => (origins.includes(url.origin) ? {} : publicOnly(url, isPrivateAddress)) };
}

/** The address judged is the one that is connected to. */
function publicOnly(url: URL, isPrivate: (address: string) => boolean): RequestOptions {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (isIP(host) && isPrivate(host)) throw refusal();
  const lookUpPublic: LookupFunction = (hostname, options, answer) => {
    lookup(hostname, { ...options, all: true }, (error, found) => {
      if (error || found.some(({ address }) => isPrivate(address))) answer(error ?? refusal(), '');
      else if (options.all) answer(null, found);
      else answer(null, found[0].address, found[0].family);
    });
  };
  return { ...OWN_CONNECTION, lookup: lookUpPublic };
}

const refusal = () => new Error('An address from outside must not lead to a private one');
