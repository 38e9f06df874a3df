/*
 * Passes small handwritten headers, texts and report parts through the detection of bounces, read
 * receipts and newsletters and compares what comes out. The settings live in memory and are shared
 * by the tests, so the bounce settings are removed before each one; otherwise the strict mode set
 * in one would change the verdicts of the next.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { provideSettings } from '#main/foundation/settings.ts'
import { parseHeadersBuffer } from '#main/mime/content/headerValues.ts'
import { createMemorySettings } from '#test/profile.ts'
import { detectDeliveryReport, detectNewsletter } from './MailKindColumns.ts'

const stored = createMemorySettings()
provideSettings(stored)
beforeEach(() => stored.delete('appSettings.bounce'))

const REPORT = 'Content-Type: multipart/report; report-type="delivery-status"'
const headersOf = (text: string) => parseHeadersBuffer(Buffer.from(text))

/**
 * The report part is there in each call, though empty by default: a part alone makes no bounce, as
 * the structure is read from the message headers. The header `A: 1` only fills the place.
 */
function kindOf({ headers = 'A: 1', from = 'bob@x.test', subject = 'Hello', text = '', report = '' }) {
  const reportParts = [{ contentType: 'message/delivery-status', content: Buffer.from(report) }]
  return detectDeliveryReport(
    { headers: headersOf(headers), text, reportParts },
    { from: [{ address: from }], subject },
  )
}

test('a delivery report gives its code, recipient and reason', () => {
  const report =
    'Final-Recipient: rfc822; b@x.test\r\nOriginal-Recipient: rfc822;A@x.test\r\nAction: failed\r\nStatus: 4.2.2'
  // The IP address contains 5.1.20, which has the shape of a permanent status code. The code must
  // come from the Status field, and its leading 4 makes the bounce soft even though the action is
  // `failed`.
  const { columns, structuralBounce } = kindOf({ headers: REPORT, text: 'host [10.5.1.20] said no', report })
  assert.ok(structuralBounce)
  assert.deepEqual(columns, {
    is_bounce: 1,
    bounce_type: 'soft',
    dsn_status: 'failed',
    dsn_code: '4.2.2',
    original_recipient: 'a@x.test',
    bounce_reason: 'Temporary mailbox issue (may be full)',
    bounce_checked: 1,
    is_read_receipt: 0,
  })
  // Without recipient fields in the report, the header supplies the recipient, and the first of
  // several addresses is taken.
  assert.equal(
    kindOf({ headers: 'X-Failed-Recipients: a@x.test,b@x.test' }).columns.original_recipient,
    'a@x.test',
  )
})

test('a report of a mail that arrived is no bounce', () => {
  // A blank line separates the blocks, one for each recipient. A single `failed` after a
  // `delivered` still makes the mail a bounce.
  const report = (...actions: string[]) => actions.map(action => `Action: ${action}\r\n`).join('\r\n')
  const isBounce = (text: string) => kindOf({ headers: REPORT, report: text }).columns.is_bounce
  assert.deepEqual(
    [report('delivered'), report('relayed', 'expanded'), report('delivered', 'failed')].map(isBounce),
    [0, 0, 1],
  )
})

test('without the structure it takes the mailer daemon or two signs, and strict mode takes neither', () => {
  // In order: the daemon's address is enough alone, and `Mailbox full` makes it soft; postmaster
  // and subject are two signs, hard for lack of a soft keyword; a subject that starts as a reply
  // leaves only one sign; the report structure wins over a subject like that of a read receipt.
  const mails = [
    { from: 'MAILER-DAEMON@x.test', text: 'Mailbox full' },
    { from: 'postmaster@x.test', subject: 'Unzustellbar: AW: Termin' },
    { from: 'postmaster@x.test', subject: 'AW: Unzustellbar: Termin' },
    { headers: REPORT, subject: 'Read: Hello' },
  ]
  const types = () => mails.map(mail => kindOf(mail).columns.bounce_type)
  assert.deepEqual(types(), ['soft', 'hard', null, 'hard'])
  stored.set('appSettings.bounce.detectionMode', 'strict')
  assert.deepEqual(types(), [null, null, null, 'hard'])
  // Switched off, the detection drops even the structural bounce that strict mode still accepted.
  stored.set('appSettings.bounce.enabled', false)
  assert.deepEqual(types(), [null, null, null, null])
})

test('a read receipt names the mail and its reader', () => {
  // No Disposition field is given, so the subject decides that the mail was read, and the
  // Original-Message-ID line shows that a program wrote this. The id is expected without its angle
  // brackets.
  const text = 'Original-Message-ID: <sent@x.test>\nFinal-Recipient: rfc822; Bob@x.test'
  assert.deepEqual(kindOf({ subject: 'Gelesen: Hello', text }).receiptFor, {
    originalMessageId: 'sent@x.test',
    originalRecipient: 'bob@x.test',
  })
})

test('a receipt is requested only for exactly one plain address', () => {
  const name = 'Disposition-Notification-To:'
  // Refused are two addresses, two headers even with the same address, and a display name that
  // itself looks like a different address.
  const requests = [
    `${name} Bob <Bob@x.test>`,
    `${name} a@x.test, b@x.test`,
    `${name} a@x.test\n${name} a@x.test`,
    `${name} "a@x.test" <b@x.test>`,
  ]
  assert.deepEqual(
    requests.map(headers => kindOf({ headers }).receiptRequestedBy),
    ['bob@x.test', null, null, null],
  )
})

test('newsletters are told by headers first, then by sender and body', () => {
  const detect = (headers: string, html = '', address = 'bob@x.test') =>
    detectNewsletter({ headers: headersOf(headers), html }, { from: [{ address }] })?.newsletter
  assert.deepEqual(
    detect(
      'List-Id: N <n.x.test>\nList-Unsubscribe: <mailto:u@x.test>, <https://x.test/\n a>\nList-Unsubscribe-Post: List-Unsubscribe=One-Click',
    ),
    {
      confidence: 'high',
      listId: 'n.x.test',
      listUnsubscribeUrl: 'https://x.test/a',
      listUnsubscribeMailto: 'mailto:u@x.test',
      hasOneClickUnsubscribe: true,
    },
  )
  // The whole value is split over two encoded words. The line break and space between them must
  // vanish, or the link would be torn apart.
  const encoded =
    'List-Unsubscribe: =?us-ascii?Q?=3Chttps=3A=2F=2Fx=2Etest?=\n =?us-ascii?Q?=2Fa=3Fb=3D1=3E?='
  assert.equal(detect(encoded)?.listUnsubscribeUrl, 'https://x.test/a?b=1')
  // One case for each weaker sign: bulk precedence, a sender called news, and a link with the
  // Russian word for unsubscribing. The last has only plain text without a link, and a precedence
  // that does not count.
  const others = [
    detect('Precedence: Bulk'),
    detect('A: 1', '', 'News@x.test'),
    detect('A: 1', '<a href="x">ОТПИСАТЬСЯ</a>'),
    detect('Precedence: junk', 'unsubscribe me'),
  ]
  assert.deepEqual(
    others.map(verdict => verdict?.confidence),
    ['medium', 'low', 'low', undefined],
  )
  assert.equal(detectNewsletter({ headers: headersOf('List-Id: x') }, { isBounce: true }), null)
})
