/*
 * Runs tables of inputs through knownValues and through withWholePlaceholders followed by
 * fillTemplate, and compares exact strings. Date and time follow the clock and are left unchecked.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fillTemplate, knownValues, withWholePlaceholders } from './templateValues.ts'

test('a template greets people by their names, without what stands around those', () => {
  // Words before a comma move behind the later ones, so "García López, Ana María" becomes Ana
  // María García López, of which the first and the last word count. In "Jane Doe, PhD" the degree
  // is dropped, as two words stand before the comma.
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

test('a placeholder in the address of a link is filled in, however the editor has written it', () => {
  const start = 'https://portal.example'
  const values = new Map([
    ['the order', '4711'],
    ['link', `${start}/4711`],
  ])
  for (const [html, filled] of [
    [`<a href="${start}/{{the order">${start}/{{the order</a>}}.`, `${start}/4711.`],
    [`<a href="${start}/%7B%7Bthe%20order%7D%7D">here</a>`, `<a href="${start}/4711">here</a>`],
    [`<a href="${start}/{{the order}}/up">here</a>`, `<a href="${start}/4711/up">here</a>`],
    ['<a href="https://{{link}}/">here</a>', `<a href="${start}/4711">here</a>`],
  ] as const)
    assert.equal(fillTemplate(withWholePlaceholders(html), values), filled)
})
