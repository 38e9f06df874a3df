/*
 * Checks how a mailto link is read and how links are held back during the start. A table of links
 * runs through parseMailtoUrl, where a row names only the parts that differ from an empty result.
 * The inbox test drives one inbox through parking, release and leaving, so its steps build on each
 * other and must keep their order.
 */
import assert from 'node:assert/strict'
import { afterEach, mock, test } from 'node:test'
import { parseMailtoUrl } from './MailtoLink.ts'
import { createMailtoInbox } from './MailtoLinkInbox.ts'

afterEach(() => mock.restoreAll())

const empty = { to: [], cc: [], bcc: [], subject: '', body: '' }

const links: [url: string, parts: object | null][] = [
  [
    'mailto:a@example.com,%20b@example.com?cc=c@example.com&subject=Two%20words&body=One%0D%0ATwo+3',
    {
      to: ['a@example.com', 'b@example.com'],
      cc: ['c@example.com'],
      subject: 'Two words',
      body: 'One\r\nTwo+3',
    },
  ],
  [
    ' MAILTO:a@example.com?to=a@example.com,b@example.com&To=b@example.com',
    { to: ['a@example.com', 'b@example.com'] },
  ],
  ['mailto:?subject=first&subject=second&attach=/etc/passwd&broken', { subject: 'second' }],
  ['mailto:100%,nobody', {}],
  ['mailto:?body=a%3Cscript%3Eb%3C/script%3E=c', { body: 'ab=c' }],
  ['https://example.com', null],
]

for (const [url, parts] of links) {
  test(`reads ${url.trim()}`, () => assert.deepEqual(parseMailtoUrl(url), parts && { ...empty, ...parts }))
}

// Only the first 65,536 characters of a link are read, which leaves about 9,500 of the 200,000
// addresses. CPU time is counted in microseconds, so both links together may take two seconds.
test('a link of endless brackets or addresses does not hold the app', () => {
  const before = process.cpuUsage()
  parseMailtoUrl(`mailto:?body=${'<'.repeat(2_000_000)}`)
  const { to } = parseMailtoUrl(`mailto:${Array.from({ length: 200_000 }, (_, n) => `${n}@b`)}`)!
  assert.ok(to.length < 20_000)
  assert.ok(process.cpuUsage(before).user < 2_000_000)
})

test('links wait for the start, open in their order, and end with the app', () => {
  const warnings = mock.method(console, 'warn', () => {})
  const errors = mock.method(console, 'error', () => {})
  const opened: string[] = []
  let isLeaving = false
  const inbox = createMailtoInbox({
    open(url) {
      if (url === 'mailto:1') throw new Error('no window')
      opened.push(url)
    },
    isLeaving: () => isLeaving,
  })

  // The second link differs from the first by a space only, so it counts as parked without taking
  // a place. The loop below adds nine more and fills the ten places.
  const answers = ['mailto:0', 'mailto:0 ', 'https://example.com', 1].map(inbox.receive)
  assert.deepEqual(answers, ['parked', 'parked', 'dropped', 'dropped'])
  for (let link = 1; link < 10; link++) inbox.receive(`mailto:${link}`)
  assert.equal(inbox.receive('mailto:10'), 'dropped')
  assert.equal(warnings.mock.callCount(), 1)

  inbox.release()
  inbox.release()
  // The link mailto:1 throws in open, yet those behind it still open.
  assert.deepEqual(
    opened,
    [0, 2, 3, 4, 5, 6, 7, 8, 9].map(link => `mailto:${link}`),
  )
  assert.equal(errors.mock.callCount(), 1)

  assert.equal(inbox.receive('mailto:later'), 'opened')
  isLeaving = true
  assert.equal(inbox.receive('mailto:too-late'), 'dropped')
  assert.equal(opened.length, 10)
})
