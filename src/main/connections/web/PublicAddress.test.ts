/*
 * Checks `isPublicAddress` on both sides of its block lists, including IPv4 addresses embedded in
 * IPv6 ones and input that is no address.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isPublicAddress } from './PublicAddress.ts'

test('only addresses of the public internet are public', () => {
  const isPublic = ['8.8.8.8', '100.128.0.1', '172.32.0.1', '192.0.1.1', '2a00::1', '2001:200::1']
  // The last two lead to 8.8.8.8, by NAT64 and 6to4.
  isPublic.push('2606:4700::1111', '64:ff9b::808:808', '64:ff9b::8.8.8.8', '2002:808:808::1')
  const isNot = ['0.0.0.0', '10.1.2.3', '100.64.0.1', '127.0.0.1', '127.255.0.1', '169.254.169.254']
  isNot.push('172.31.255.255', '192.0.0.1', '192.168.1.1', '198.19.0.1', '224.0.0.1', '255.255.255.255')
  isNot.push('::', '::1', '::127.0.0.1', 'fe80::1', 'fe80::1%eth0', 'fec0::1', 'fd00::1', 'ff02::1')
  isNot.push('2001::1', '2001:db8::1', '100::1', '64:ff9b:1::808:808')
  isNot.push('::ffff:8.8.8.8', '::ffff:7f00:1', '::ffff:0:8.8.8.8', '0:0:0:0:0:ffff:0808:0808')
  isNot.push('64:ff9b::7f00:1', '64:FF9B::10.0.0.1', '2002:c0a8:101::1', '2002:7f00:1::')
  isNot.push('', 'localhost', '8.8.8', '8.8.8.8.', '08.8.8.8', '[2a00::1]', ' 8.8.8.8')
  for (const address of isPublic) assert.equal(isPublicAddress(address), true, address)
  for (const address of [...isNot, null, 134_744_072])
    assert.equal(isPublicAddress(address), false, `${address}`)
})
