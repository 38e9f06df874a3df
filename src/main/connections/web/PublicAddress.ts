import { BlockList, isIPv4, isIPv6 } from 'node:net'

/** Loopback, private, link-local, shared, reserved, documentation and multicast space (RFC 6890). */
const BLOCKED_IPV4: [network: string, prefix: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.88.99.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 4],
  ['240.0.0.0', 4],
]

/**
 * IPv4-mapped and IPv4-translated addresses are blocked whatever they carry: no DNS
 * answer needs them, and they are how a loopback target is smuggled past an IPv4 list.
 */
const BLOCKED_IPV6: [network: string, prefix: number][] = [
  ['::', 96],
  ['::ffff:0:0', 96],
  ['::ffff:0:0:0', 96],
  ['64:ff9b:1::', 48],
  ['100::', 64],
  ['2001::', 23],
  ['2001:db8::', 32],
  ['fc00::', 7],
  ['fe80::', 10],
  ['fec0::', 10],
  ['ff00::', 8],
]

// One list for both would take every IPv4 address for its IPv4-mapped form.
const blocked = { ipv4: new BlockList(), ipv6: new BlockList() }
for (const [network, prefix] of BLOCKED_IPV6) blocked.ipv6.addSubnet(network, prefix, 'ipv6')
for (const [network, prefix] of BLOCKED_IPV4) {
  blocked.ipv4.addSubnet(network, prefix, 'ipv4')
  // The same by NAT64, through which every ordinary host comes on an IPv6-only network, and by 6to4.
  blocked.ipv6.addSubnet(`64:ff9b::${network}`, 96 + prefix, 'ipv6')
  const hex = Buffer.from(network.split('.').map(Number)).toString('hex')
  blocked.ipv6.addSubnet(`2002:${hex.slice(0, 4)}:${hex.slice(4)}::`, 16 + prefix, 'ipv6')
}

/** Whether an IP address lies on the public internet. Names and anything else that is no address do not. */
export function isPublicAddress(address: unknown): boolean {
  if (typeof address !== 'string') return false
  if (isIPv4(address)) return !blocked.ipv4.check(address, 'ipv4')
  return isIPv6(address) && !blocked.ipv6.check(address.replace(/%.*$/s, ''), 'ipv6')
}
