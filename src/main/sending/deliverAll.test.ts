import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deliverAll } from './deliverAll.ts'
import { HungUpError } from './deliverMessage.ts'

test('a server that takes some, and then hangs up on all others, is left alone for now, and nobody is forgotten', async () => {
  const deliveryTo = (...to: string[]) => ({
    envelope: { from: 'a@example.org', to },
    bytes: async () => Buffer.from(''),
  })
  let count = 0
  const send = async () => {
    if (count++ === 0) return []
    const refused = [{ address: 'c@example.org', response: '450 Over the limit' }]
    throw new HungUpError(new Error('421 Too many errors'), refused, false)
  }
  const deliveries = [deliveryTo('b@example.org'), deliveryTo('c@example.org', 'd@example.org')]
  assert.deepEqual(await deliverAll(send, deliveries, () => {}), [
    { address: 'c@example.org', response: '450 Over the limit' },
    { address: 'd@example.org', response: '421 Too many errors' },
  ])
  assert.equal(count, 2)
})
