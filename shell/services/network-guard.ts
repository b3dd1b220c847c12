import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import { BlockList, isIP, isIPv6, type LookupFunction } from 'node:net';

const PRIVATE_IPV4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.168.0.0/16',
];
/** The first and the last hold an IPv4 address in a way that no public server uses any more. */
const PRIVATE_IPV6 = ['::/96', 'fc00::/7', 'fe80::/10', 'fec0::/10', '2002::/16'];
/** Where only IPv6 is spoken, every other server gets an address that begins so and ends with its own. */
const TRANSLATED = '64:ff9b::';

const privateNetworks = new BlockList();
for (const [address, bits] of PRIVATE_IPV4.map((network) => network.split('/'))) {
  privateNetworks.addSubnet(address, Number(bits));
  privateNetworks.addSubnet(TRANSLATED + address, 96 + Number(bits), 'ipv6');
}
for (const [address, bits] of PRIVATE_IPV6.map((network) => network.split('/')))
  privateNetworks.addSubnet(address, Number(bits), 'ipv6');

/** Whether an IP address belongs to this machine or to a private network. */
export function isPrivateAddress(address: string): boolean {
  return privateNetworks.check(address, isIPv6(address) ? 'ipv6' : 'ipv4');
}

/** Whether a host's number or name says openly that it is private. Any other name can be made to lead to a private one. */
export function isNamedPrivate({ hostname }: URL): boolean {
  const host = hostname.replace(/^\[|[\].]$/g, '');
  return isIP(host) ? isPrivateAddress(host) : !host.includes('.') || /\.local(host)?$/.test(host);
}

/** Fails for what leads to a private network. A name that only a proxy can look up leads outside. */
export async function refusePrivate(url: URL): Promise<void> {
  if (isNamedPrivate(url)) throw refusal();
  allPublic(await lookup(url.hostname, { all: true }).catch(() => []));
}

/** Takes the place of a connection's own look-up, so that the address judged is the one that is connected to. */
export const lookUpPublic: LookupFunction = (hostname, options, answer) => {
  lookup(hostname, { ...options, all: true })
    .then(allPublic)
    .then(
      (found) => (options.all ? answer(null, found) : answer(null, found[0].address, found[0].family)),
      (error: Error) => answer(error, ''),
    );
};

function allPublic(found: LookupAddress[]): LookupAddress[] {
  if (found.some(({ address }) => isPrivateAddress(address))) throw refusal();
  return found;
}

const refusal = () => new Error('An address from outside must not lead to a private one');
