import assert from 'node:assert/strict'
import { test } from 'node:test'
import { knownValues } from './templateValues.ts'

test('a template greets people by their names, without what stands around those', () => {
  const cases = [
    ['Jane Doe', 'Jane', 'Doe'],
    ['Doe, Jane (Sales)', 'Jane', 'Doe'],
    ['HUBER, ANNA', 'ANNA', 'HUBER'],
    ['García López, Ana María', 'Ana', 'López'],
    ['Prof. Dr. Max von Muster', 'Max', 'Muster'],
    ['Dipl.-Ing. Karl Maier', 'Karl', 'Maier'],
    ['Jane Doe, PhD', 'Jane', 'Doe'],
    ['J. R. Miller', 'J.', 'Miller'],
    ['Ada', 'Ada', ''],
    ["'Jane Doe'", 'Jane', 'Doe'],
    ['jane@example.org', '', ''],
    ['Dr.', '', ''],
    ['', '', ''],
  ]
  for (const [name = '', firstName, lastName] of cases) {
    const recipient = { name, address: 'jane@example.org' }
    const sender = { name: 'Alice', address: 'alice@example.org' }
    const values = knownValues({ recipient, sender, subject: '', locale: 'en' })
    assert.deepEqual([values.get('first_name'), values.get('last_name')], [firstName, lastName], name)
  }
})
