/*
 * Checks, without a database, what a `Mail` makes of the columns it is given and how it is linked
 * to its folder and account. Literal rows go through the constructors, and the states derived from
 * them are compared with the expected ones. The last test joins the records by their setters, then
 * sends them through JSON and back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bodyStateOf, mailBodyStateOf } from '../mails/MailBodyPlaceholders.ts'
import { Mail } from './Mail.ts'
import { MailAccount } from './MailAccount.ts'
import { MailAccountCredentials } from './MailAccountCredentials.ts'
import { Mailbox } from './Mailbox.ts'

test('no reader of a record ever sees a body marker', () => {
  const cases: [stored: unknown, body: unknown, bodyState: string | null, state: string][] = [
    ['__ZV_METADATA__', '', 'pending', 'pending'],
    ['__ZV_TOO_LARGE__', '', 'too-large', 'too-large'],
    ['__ZV_PARSE_FAILED__', '', 'parse-failed', 'parse-failed'],
    [' ', ' ', null, 'unavailable'],
    ['', '', null, 'pending'],
    [undefined, undefined, null, 'pending'],
    ['<p>Hi</p>', '<p>Hi</p>', null, 'present'],
  ]
  for (const [stored, body, bodyState, state] of cases) {
    const mail = new Mail({ mail_body: stored })
    // The record empties `mail_body` where a marker stood, and an empty body by itself counts as
    // pending. So `too-large` can reach `mailBodyStateOf` through `bodyState` alone.
    assert.deepEqual(
      [mail.mail_body, mail.bodyState, mailBodyStateOf(mail)],
      [body, bodyState, state],
      String(stored),
    )
    assert.equal(mail.metadataPending, stored === '__ZV_METADATA__')
    assert.equal(bodyStateOf(stored), state)
  }
  // A body loaded later outranks the state kept from the marker.
  assert.equal(mailBodyStateOf({ mail_body: 'refreshed', bodyState: 'too-large' }), 'present')
})

test('raw and shaped rows give the same record, and a damaged column reads as empty', () => {
  const columns = {
    flags: ['seen', '$forwarded'],
    mail_from: [{ name: 'Ann', address: 'ann@example.org' }],
    tags: [{ id: 1, name: 'Work', color_hex: null }],
    attachments: [{ id: 2, mail_pid: 1, filename: 'a.pdf', cid: '' }],
  }
  const raw = new Mail(
    Object.fromEntries(Object.entries(columns).map(([name, value]) => [name, JSON.stringify(value)])),
  )
  assert.deepEqual(raw.flags, new Set(columns.flags))
  assert.deepEqual(raw.mail_from, new Mail(columns).mail_from)
  // Asked of the record made from JSON texts, because `recordsOf` passes an array through without
  // building its entries, so these defaults would not apply.
  assert.equal(raw.tags[0]?.color_hex, '000000')
  assert.equal(raw.attachments[0]?.cid, null)
  assert.ok(raw.isSeen && raw.isForwarded && !raw.isAnswered && !raw.isFlagged)

  const broken = new Mail({
    flags: '["seen',
    mail_from: '[{',
    mail_sender: '{',
    mail_to: '{}',
    tags: 'x',
    attachments: '[1',
  })
  // `{}` is sound JSON but no list, so `mail_to` is empty as well. `mail_sender` falls back to an
  // empty text, not to a list.
  assert.deepEqual(
    [broken.flags, broken.mail_from, broken.mail_sender, broken.mail_to, broken.tags, broken.attachments],
    [new Set(), [], '', [], [], []],
  )
})

test('authentication: a failed check outranks a passed one, and nothing counts before the check', () => {
  const status = (spf: string | null, dkim: string | null, dmarc: string | null, checked = 1) =>
    new Mail({
      auth_spf_result: spf,
      auth_dkim_result: dkim,
      auth_dmarc_result: dmarc,
      auth_checked: checked,
    }).authStatus
  // The third case holds both a pass and a fail: `authStatus` asks for the failure before the
  // partial pass.
  assert.deepEqual(
    [
      status('pass', 'pass', 'pass'),
      status('pass', 'pass', 'pass', 0),
      status('pass', 'fail', 'pass'),
      status('pass', null, null),
      status(null, null, null),
    ],
    ['verified', 'unknown', 'failed', 'partial', 'unknown'],
  )
})

test('an account, its folders and their mails know each other, and cross to a page without cycles or secrets', () => {
  const account = MailAccount.fromDbRow({
    id: 7,
    name: 'Ann',
    email_address: 'ann@example.org',
    account_type: null,
  })
  const inbox = Mailbox.fromDatabase({
    path: 'INBOX',
    mail_account_id: 7,
    special_use: '\\Inbox',
    mails: [{ pid: 1 }],
  })
  account.mailboxes = [inbox]
  account.credentials = MailAccountCredentials.fromDbRow({ mail_account_id: 7, incoming_password: 'hunter2' })
  const mail = inbox.mails[0]
  assert.ok(mail)
  // The row of this mail held no `mail_account_id`; linking an account copies its id, 7.
  mail.mailAccount = account
  assert.deepEqual([mail.mailbox, mail.mail_account_id, inbox.mailAccount], [inbox, 7, account])
  assert.equal(account.credentials.mailAccount, account)

  // Stringify throws on a cycle. The links of a mail live in weak maps outside the record, so they
  // are not written.
  const sent = JSON.stringify(account)
  assert.doesNotMatch(sent, /hunter2/)
  const back = MailAccount.fromObject(JSON.parse(sent))
  // No id was given for the folder; it is made of the account's id and the path.
  assert.equal(back.mailboxes[0]?.id, '7-INBOX')
  assert.equal(back.mailboxes[0]?.mailAccount, back)
})
