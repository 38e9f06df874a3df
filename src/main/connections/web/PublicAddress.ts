import { BlockList, isIPv4, isIPv6 } from 'node:net'

/** Loopback, private, link-local, shared, reserved, documentation and multicast space (RFC 6890). */
const BLOCKED_IPV4 = blockList('ipv4', [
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
])

/**
 * IPv4-mapped and IPv4-translated addresses are blocked whatever they carry: no DNS
 * answer needs them, and they are how a loopback target is smuggled past an IPv4 list.
 * The rest of ::/8 stays open for NAT64, whose prefix lies in it.
 */
const BLOCKED_IPV6 = blockList('ipv6', [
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
])

function blockList(family: 'ipv4' | 'ipv6', ranges: [network: string, prefix: number][]): BlockList {
  const list = new BlockList()
  for (const [network, prefix] of ranges) list.addSubnet(network, prefix, family)
  return list
}

/** Whether an IP address lies on the public internet. Names and anything else that is no address do not. */
export function isPublicAddress(address: unknown): boolean {
  if (typeof address !== 'string') return false
  if (isIPv4(address)) return !BLOCKED_IPV4.check(address, 'ipv4')
  if (!isIPv6(address)) return false
  const bare = address.replace(/%.*$/s, '')
  if (BLOCKED_IPV6.check(bare, 'ipv6')) return false
  const embedded = embeddedIpv4(bare)
  return embedded === null || isPublicAddress(embedded)
}

/**
 * The IPv4 address that a NAT64 (64:ff9b::/96) or 6to4 (2002::/16) address leads to.
 * On an IPv6-only network every ordinary host comes back in the first form.
 */
function embeddedIpv4(address: string): string | null {
  const bytes = ipv6Bytes(address)
  if (!bytes) return null
  const isNat64 =
    bytes[0] === 0 &&
    bytes[1] === 0x64 &&
    bytes[2] === 0xff &&
    bytes[3] === 0x9b &&
    bytes.slice(4, 12).every(byte => byte === 0)
  if (isNat64) return bytes.slice(12, 16).join('.')
  if (bytes[0] === 0x20 && bytes[1] === 0x02) return bytes.slice(2, 6).join('.')
  return null
}

/** The 16 bytes of a valid IPv6 address without a zone id. */
export function ipv6Bytes(address: string): number[] | null {
  const tail = address.slice(address.lastIndexOf(':') + 1)
  let ipv4: number[] | null = null
  if (tail.includes('.')) {
    if (!isIPv4(tail)) return null
    ipv4 = tail.split('.').map(Number)
    address = `${address.slice(0, -tail.length)}0:0`
  }

  const halves = address.split('::')
  if (halves.length > 2) return null
  const [head = [], rest = []] = halves.map(half => (half === '' ? [] : half.split(':')))
  const gap = 8 - head.length - rest.length
  if (halves.length === 2 ? gap < 0 : gap !== 0) return null

  const bytes: number[] = []
  for (const group of [...head, ...Array<string>(gap).fill('0'), ...rest]) {
    if (!/^[0-9a-f]{1,4}$/i.test(group)) return null
    const value = Number.parseInt(group, 16)
    bytes.push(value >> 8, value & 0xff)
  }
  if (ipv4) bytes.splice(12, 4, ...ipv4)
  return bytes
}
