// Addresses of reference pictures come from outside. They must never make this computer read from its own network.
import { BlockList, isIP } from 'node:net';

function ranges(...subnets: string[]): BlockList {
  const list = new BlockList();
  for (const subnet of subnets) {
    const [network = '', bits] = subnet.split('/');
    list.addSubnet(network, Number(bits), isIP(network) === 6 ? 'ipv6' : 'ipv4');
  }
  return list;
}

/** Behind a local proxy in TUN mode, public hosts have addresses in this range. */
const TUN_PROXY_SUBNET = '198.18.0.0/15';
const virtualV4 = ranges(TUN_PROXY_SUBNET);
const reservedV4 = ranges(
  ...['0.0.0.0/8', '10.0.0.0/8', '127.0.0.0/8', '224.0.0.0/3', '100.64.0.0/10', '169.254.0.0/16', '172.16.0.0/12'],
  ...['192.168.0.0/16', '192.0.0.0/24', '192.0.2.0/24', '192.88.99.0/24', TUN_PROXY_SUBNET, '198.51.100.0/24', '203.0.113.0/24'],
);
const globalV6 = ranges('2000::/3');
const reservedV6 = ranges('2001::/23', '2001:db8::/32', '2002::/16', '3fff::/16');

export function publicAddress(address: string): boolean {
  if (isIP(address) === 4) return !reservedV4.check(address);
  return isIP(address) === 6 && globalV6.check(address, 'ipv6') && !reservedV6.check(address, 'ipv6');
}

const proxyVirtualAddress = (address: string): boolean => isIP(address) === 4 && virtualV4.check(address);

export const isLocalHost = (host: string): boolean => /^localhost\.?$|\.(?:local|internal|localhost)\.?$/i.test(host);

/** True if the cloud may read the picture instead, because this computer only sees its proxy's virtual address. */
export function canRelayVirtualReference(target: URL, addresses: readonly string[]): boolean {
  const host = target.hostname.toLowerCase().replace(/\.$/, '');
  const named = !isIP(host) && host.includes('.') && !host.includes(':');
  return (
    target.protocol === 'https:' &&
    !target.port &&
    named &&
    !/\.(?:localhost|local|internal|lan|home|arpa|onion)$/.test(host) &&
    addresses.some(proxyVirtualAddress) &&
    addresses.every(address => publicAddress(address) || proxyVirtualAddress(address))
  );
}

export const INVALID_ADDRESS = '参考图片地址无效';
export const NOT_PUBLIC = '参考图片必须使用公网地址';
export const isWebAddress = (url: URL): boolean => /^https?:$/.test(url.protocol) && !url.username && !url.password;
