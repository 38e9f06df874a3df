/*
 * Runs the Mailbird reader against profiles built on the spot, one test for each layout and one
 * for a damaged database. The first two write a SQLite store with just the tables they need, the
 * last a tree of JSON and signature files. The expected values are compared as short text lines
 * made by the shared helpers, so a changed default for a port, security or login shows up in a
 * readable difference.
 */
import assert from 'node:assert/strict'
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import {
  accountLine,
  actionLines,
  conditionLines,
  folderWith,
  scanUntouched,
  sqliteFile,
} from '#test/otherPrograms.ts'
import { mapRule } from '../../mapping/RuleMapper.ts'
import { mailbirdParser } from './MailbirdParser.ts'

/**
 * The fixture's column names differ only in their prefix, as in Incoming_ServerHost and
 * Outgoing_ServerHost.
 */
const serverColumns = (side: string) =>
  ['ServerHost', 'ServerPort', 'ServerProtocol', 'Username'].map(name => `${side}_${name}`)
/**
 * Serves as the key of the fixture, which names the table and its columns; the rows below must
 * follow this column order.
 */
const ACCOUNTS = `Accounts (Id, Outgoing_Email, Outgoing_Name, ${serverColumns('Incoming')}, ${serverColumns('Outgoing')})`

test('reads the store, and takes no unknown code for a known one', async t => {
  const store = sqliteFile({
    [ACCOUNTS]: [
      [1, 'ada@example.org', 'Ada', 'mail.pineapple.example', 0, 1, 'ada', 'smtp.example.org', 25, 2, null],
      [2, 'bob@gmail.com', null, 'imap.googlemail.com', 993, 1, null, null, null, null, null],
    ],
    'AccountAliases (Id, AccountId, SenderName, Email)': [
      [2, 1, null, 'AL@example.org'],
      [1, 1, 'Al', ' al@example.org '],
      [3, 1, '', 'ADA@example.org'],
    ],
    'Signatures (Id, Label, Body)': [
      [4, null, Buffer.from('<p>Grüße</p>')],
      [5, 'Empty', null],
    ],
    'Filters (Id, AccountId, Label)': [
      [1, 1, 'Bills'],
      [2, 9, null],
      [3, null, 'Odd'],
    ],
    'FilterConditions (FilterId, Type, Value)': [
      [1, 1, 'bank'],
      [3, 0, 'bill'],
      [3, 9, 'x'],
    ],
    'FilterActions (FilterId, Type, Value)': [
      [1, 0, 'Bills'],
      [1, 2, null],
      [1, 3, 0],
      [3, 8, 'Bills'],
    ],
  })
  const scan = await scanUntouched(mailbirdParser, folderWith(t, { 'Store/Store.db': store }))
  // Ada's incoming port 0 is expected to come out as 993, and her missing outgoing login as her
  // address. Bob has no outgoing server at all and still gets a line with port 587.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'mailbird-mac-1 | ada@example.org | ada at mail.pineapple.example:993 ssl | ada@example.org at smtp.example.org:25 starttls | password',
    'mailbird-mac-2 | bob@gmail.com | bob@gmail.com at imap.googlemail.com:993 ssl | bob@gmail.com at :587 none | oauth google',
  ])
  assert.deepEqual(scan.accounts[0]!.aliases, [{ email: 'al@example.org', displayName: 'Al' }])
  // Signature 5 has no body and is left out. Signature 4 has no label, so its name is made from
  // its Id, and its body is stored as bytes.
  assert.deepEqual(
    scan.signatures.map(({ name, contentHtml }) => [name, contentHtml]),
    [['Imported signature 4', '<p>Grüße</p>']],
  )
  // Filter 2 points to account 9, which does not exist, and gets an empty account, whereas a
  // filter with no AccountId gets none. Codes 9 and 8 are unknown and must appear by number
  // instead of as some known condition or action.
  assert.deepEqual(
    scan.rules.map(rule => [rule.name, rule.account, ...conditionLines(rule), ...actionLines(rule)]),
    [
      [
        'Bills',
        { address: 'ada@example.org', server: { host: 'mail.pineapple.example', username: 'ada' } },
        'all',
        'from|contains|bank',
        'move Bills',
        'mark-read',
        'flag',
      ],
      ['Filter 2', {}, 'all'],
      [
        'Odd',
        undefined,
        'all',
        'subject|contains|bill',
        'Mailbird condition 9||x',
        'Mailbird action 8 Bills',
      ],
    ],
  )
  // A rule made up of known codes maps without warnings, while one with unknown parts must arrive
  // switched off.
  assert.deepEqual(mapRule(scan.rules[0]!).warnings, [])
  assert.equal(mapRule(scan.rules[2]!).rule.enabled, false)
})

test('a missing table costs only its own part', async t => {
  const store = sqliteFile({ 'Signatures (Id, Label, Body)': [[1, 'Home', 'Hi']] })
  // Accounts and rules both fail for want of their tables, the first as an error and the second as
  // a warning, and the signature is still read.
  const scan = await mailbirdParser.parseProfile(folderWith(t, { 'Store/Store.db': store }))
  assert.deepEqual(scan.errors, ['Failed to parse accounts: no such table: Accounts'])
  assert.equal(scan.signatures.length, 1)
  assert.match(scan.warnings[0]!, /^Failed to parse rules: /)
})

test('reads the files of the Windows layout', async t => {
  // Ada's account.json is broken on purpose, so config.json has to supply her settings. The "bare"
  // folder has no settings, and "Cache" is not named like an address, so its account must not
  // appear.
  const folder = folderWith(t, {
    'private.txt': 'not for mails',
    'Mailbird/Store/ada@example.org/account.json': '{"password": hunter2',
    'Mailbird/Store/ada@example.org/config.json': JSON.stringify({
      ImapHost: 'imap.example.org',
      imapSsl: false,
      smtpHost: 'smtp.example.org',
      smtpStartTls: false,
    }),
    'Mailbird/Store/bare@example.org/mails': '',
    'Mailbird/Store/Cache/account.json': JSON.stringify({ email: 'cache@example.org' }),
    'Mailbird/settings.json': JSON.stringify({
      Accounts: [
        { email: 'ada@example.org' },
        null,
        { Email: 'bob@gmail.com', imapHost: 'imap.gmail.com', oauth: 1, smtpSsl: true, smtpPort: '465' },
      ],
      signatures: [{ html: '<p>One</p>' }],
    }),
    'Mailbird/config.json': JSON.stringify({ signatures: [{ Name: 'Two', content: '<p>Two</p>' }] }),
    'Mailbird/Signatures/Plain.TXT': 'Ada <ada@example.org>',
  })
  // The target lies in the temporary folder but outside "Mailbird", the profile that is scanned,
  // so the link must be refused.
  symlinkSync(join(folder, 'private.txt'), join(folder, 'Mailbird/Signatures/link.txt'))
  const scan = await scanUntouched(mailbirdParser, folder, 'Mailbird')
  // Ada is also in the settings list, yet comes once, with the servers from her folder. Her
  // switches set to false give "none", while the bare account, where they are absent, gets ssl and
  // starttls.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'mailbird-ada-example-org | ada@example.org | ada@example.org at imap.example.org:993 none | ada@example.org at smtp.example.org:587 none | password',
    'mailbird-bare-example-org | bare@example.org | bare@example.org at :993 ssl | bare@example.org at :587 starttls | password',
    'mailbird-bob-gmail-com | bob@gmail.com | bob@gmail.com at imap.gmail.com:993 ssl | bob@gmail.com at :465 ssl | oauth google',
  ])
  // Both settings files have a signature at index 0, so their ids collide and the second one gets
  // "_2".
  assert.deepEqual(
    scan.signatures.map(({ id, name, contentHtml }) => `${id} ${name} ${contentHtml}`),
    [
      'mailbird-sig-Plain-TXT Plain <p>Ada &lt;ada@example.org&gt;</p>',
      'mailbird-sig-settings-0 Imported signature 1 <p>One</p>',
      'mailbird-sig-settings-0_2 Two <p>Two</p>',
    ],
  )
  // The last two warnings are the standing notes about rules and tags, which are cut off here.
  assert.deepEqual(scan.warnings.slice(0, -2), [
    'Failed to read Store/ada@example.org/account.json: not valid JSON',
    'Failed to read link.txt: link out of the profile',
  ])
})
