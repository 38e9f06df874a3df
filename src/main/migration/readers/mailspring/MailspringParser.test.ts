/*
 * Runs the Mailspring parser over small profile folders built for each test and compares what it
 * reads with expected lines. One settings text, CONFIG, serves the tests, so a change to it shifts
 * several expectations at once. Rules are not in that text: they go through a browser's local
 * storage, and their folder paths come from a SQLite file beside it. The last test covers settings
 * that are missing or cut short.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { runInBrowser } from '#test/localStorage.ts'
import {
  accountLine,
  actionLines,
  conditionLines,
  folderWith,
  scanUntouched,
  sqliteFile,
} from '#test/otherPrograms.ts'
import { mailspringParser } from './MailspringParser.ts'

/**
 * 'env' stands before '*' and repeats the first address, which shows that the main namespace wins
 * whatever the order. The second account uses the other spelling of the address key and exists in
 * 'env' alone.
 */
const CONFIG = JSON.stringify({
  env: {
    accounts: [{ emailAddress: 'ada@example.org' }, { email_address: 'bob@gmail.com', provider: 'gmail' }],
  },
  '*': {
    accounts: [
      {
        id: 'a1',
        emailAddress: 'ada@example.org',
        settings: {
          imap_host: 'imap.example.org',
          imap_port: 143,
          imap_username: 'ada',
          smtp_host: 'smtp.example.org',
          smtp_security: 'SSL / TLS',
        },
        aliases: ['"Al" <al@example.org>', 'Ada <ADA@example.org>', 'al@nodot'],
      },
      { name: 'No address' },
    ],
    signatures: {
      initial: {
        body: '<div><div>Sent from <a href="https://getmailspring.com/">Mailspring</a>, an app</div></div>',
      },
      own: { title: 'Work', body: '<b>Ada</b> ' },
    },
    defaultSignatures: { 'ada@example.org': 'own', 'al@example.org': 'own', 'bob@gmail.com': null },
  },
})

// Port 143 without a stated security gives starttls, while the stated 'SSL / TLS' overrides what
// the default port 587 would give. The entry with just a name yields no account.
test('reads accounts and signatures from the settings', async t => {
  const scan = await scanUntouched(mailspringParser, folderWith(t, { 'config.json': CONFIG }))
  assert.deepEqual(scan.accounts.map(accountLine), [
    'a1 | ada@example.org | ada at imap.example.org:143 starttls | ada@example.org at smtp.example.org:587 ssl | password',
    'mailspring-bob-gmail-com | bob@gmail.com | bob@gmail.com at :993 ssl | bob@gmail.com at :587 starttls | oauth google',
  ])
  // One alias of three remains: the second is the account's own address in other letter case, and
  // the third has no dot in its domain.
  assert.deepEqual(scan.accounts[0]!.aliases, [{ email: 'al@example.org', displayName: 'Al' }])
  // The stock signature is left out. The null default of the Gmail account ties it to no
  // signature.
  assert.deepEqual(
    scan.signatures.map(({ id, contentHtml, associatedAccounts }) => [
      id,
      contentHtml,
      associatedAccounts?.map(({ email }) => email),
    ]),
    [['mailspring-sig-own', '<b>Ada</b> ', ['ada@example.org', 'al@example.org']]],
  )
})

test('reads the rules that a browser stored, with their accounts and folders', async t => {
  const from = { templateKey: 'from', comparatorKey: 'endsWith', value: '@bank.example' }
  const blank = { templateKey: 'subject', comparatorKey: 'contains', value: '' }
  // The leading null yields no rule but still counts as position 0, hence the id 'rule-1' for the
  // next one, which has none of its own.
  const rules = [
    null,
    {
      accountId: 'a1',
      conditions: [from, { templateKey: 'hasAttachment' }],
      actions: [
        { templateKey: 'changeFolder', value: 'f1', valueName: 'Bills' },
        { templateKey: 'applyLabel', value: 'gone', valueName: 'Paid' },
        { templateKey: 'moveToLabel' },
      ],
    },
    {
      id: 'never',
      accountId: 'removed',
      conditions: [from, blank],
      actions: [{ templateKey: 'moveToTrash' }],
    },
    {
      id: 'any',
      conditionMode: 'Any',
      conditions: [from, blank, 7],
      actions: [{ templateKey: 'forward', value: 'x@example.org' }],
    },
  ]
  const folder = folderWith(t, {
    'Default/config.json': CONFIG,
    'Default/edgehill.db': sqliteFile({ 'Folder (id, path)': [['f1', 'INBOX.Bills']] }),
  })
  // The outer stringify writes the rules into the script as a literal; the inner one runs in the
  // browser and makes the string that is stored.
  runInBrowser(folder, `localStorage['MailRules-V2'] = JSON.stringify(${JSON.stringify(rules)})`)
  const scan = await scanUntouched(mailspringParser, folder, 'Default')
  const fromBank = 'from|ends_with|@bank.example'
  // With 'all', the blank condition turns the rule off; with 'any' it is just dropped. Folder id
  // f1 becomes its path, 'gone' has no row and falls back to its name, and an action with neither
  // keeps its template as type. The removed account gives an empty reference, no accountId gives
  // none.
  assert.deepEqual(
    scan.rules.map(rule => [
      rule.id,
      rule.enabled,
      rule.account,
      ...conditionLines(rule),
      ...actionLines(rule),
    ]),
    [
      [
        'mailspring-rule-rule-1',
        true,
        { address: 'ada@example.org', server: { host: 'imap.example.org', username: 'ada' } },
        'all',
        fromBank,
        'has_attachments|equals|true',
        'move INBOX.Bills',
        'copy Paid',
        'moveToLabel',
      ],
      ['mailspring-rule-never', false, {}, 'all', fromBank, 'move_to_trash'],
      [
        'mailspring-rule-any',
        true,
        undefined,
        'any',
        fromBank,
        'Unreadable condition||',
        'forward x@example.org',
      ],
    ],
  )
})

test('missing or cut settings are an error', async t => {
  const errorsOf = async (files: Record<string, string>) =>
    (await mailspringParser.parseProfile(folderWith(t, files))).errors.join()
  assert.match(await errorsOf({}), /^Failed to parse accounts: config\.json not found at /)
  // The first 80 characters end inside the JSON. The exact match also shows that the message
  // quotes nothing from the file.
  assert.equal(
    await errorsOf({ 'config.json': CONFIG.slice(0, 80) }),
    'Failed to parse accounts: not valid JSON',
  )
})
