/*
 * Builds small SQLite databases, lays them out as a profile folder and checks what emClientParser
 * makes of them, from accounts, signatures and tags to rules and error messages. The accounts
 * fixture serves every test here and the snippets fixture three of them, so a row changed there
 * moves the expectations of several tests at once. Many of the rows are edge cases on purpose: a
 * broken JSON value, keys in another case, a link that leads back to itself, a blank snippet.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  accountLine,
  actionLines,
  conditionLines,
  folderWith,
  scanUntouched,
  sqliteFile,
} from '#test/otherPrograms.ts'
import { emClientParser } from './EmClientParser.ts'

const configuration = (key: string, kind: string, TypeValue: object) => [
  key,
  JSON.stringify({ Type: `MailClient.${kind}AccountConfiguration`, TypeValue }),
]

/**
 * Key A has both servers bound to it, B only an incoming one and C none, so C yields no account.
 * A-store reaches A over two links, by way of A-imap, while loop points at itself and can reach no
 * address. Without an argument SignaturePresets is undefined, and JSON.stringify then leaves the
 * property out.
 */
const accountsFile = (SignaturePresets?: object) =>
  sqliteFile({
    'AccountsJson (key, value)': [
      ['broken', '{'],
      configuration('A', 'Mail', {
        EmailAddress: '"Ada" <ada@example.org>',
        Credentials: { username: 'ada', password: 'sealed-secret' },
        Aliases: ['ADA@example.org', '"Lovelace, \\"A\\"" <al@example.org>', 'al@example.org', 'no@dot', 7],
        SignaturePresets,
      }),
      configuration('A-imap', 'Imap', {
        BindingConfigurationUID: 'A',
        Host: 'outlook.example.org',
        SSL: 'UseSslAlways',
      }),
      configuration('A-smtp', 'Smtp', {
        BindingConfigurationUID: 'A',
        Host: 'smtp.example.org',
        Credentials: { username: 'out' },
      }),
      configuration('A-store', 'Store', { BindingConfigurationUID: 'a-IMAP' }),
      configuration('loop', 'Store', { BindingConfigurationUID: 'loop' }),
      configuration('B', 'Mail', { EmailAddress: 'bob@example.com' }),
      configuration('B-imap', 'Imap', {
        BindingConfigurationUID: 'b',
        Host: 'outlook.office365.com',
        Port: 143,
      }),
      configuration('C', 'Mail', { EmailAddress: 'exchange@example.com' }),
    ],
  })

/**
 * Only S1 and S2 may come through: S3 has a blank body and S4 is not of type 0. S2 has no name and
 * so needs the fallback one.
 */
const snippets = sqliteFile({
  'Snippets (id, uniqueId, type, name, body, account)': [
    [1, 'S1', 0, 'Work', '<b>Ada</b>', null],
    [2, 'S2', 0, null, '<i>A.</i>', 'A-smtp'],
    [3, 'S3', 0, 'Blank', ' ', null],
    [4, 'S4', 1, 'Quick text', 'Thanks', null],
  ],
})

test('reads accounts, signatures and categories', async t => {
  const folder = folderWith(t, {
    'accounts.dat': accountsFile({
      'ada@example.org': { New: '00000000-0000-0000-0000-000000000000', Reply: 's1', Forward: 'S1' },
    }),
    'snippets.dat': snippets,
    'categories.dat': sqliteFile({
      'Categories (id, uniqueId, name, color, priority)': [
        [1, null, 'Later', -1, 2],
        [2, 'c', 'Now', 0x7f0000ff, 1],
      ],
    }),
  })
  const scan = await scanUntouched(emClientParser, folder)
  // A names no ports, which gives 993 and 587, and its SMTP part has no SSL word, which gives
  // starttls. B is bound through a lower-case b and has no SMTP part, so its outgoing host stays
  // empty while the other fields take defaults. A host that merely begins with "outlook" does not
  // lead to OAuth.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'A | ada@example.org | ada at outlook.example.org:993 ssl | out at smtp.example.org:587 starttls | password',
    'B | bob@example.com | bob@example.com at outlook.office365.com:143 starttls | bob@example.com at :587 ssl | oauth microsoft',
  ])
  // The account's own address in capitals, the repeated alias, the domain without a dot and the
  // number 7 all drop out.
  assert.deepEqual(scan.accounts[0]!.aliases, [{ email: 'al@example.org', displayName: 'Lovelace, "A"' }])
  // Reply and Forward name one snippet in different case and end in a single association. S2 gets
  // none although its row names A-smtp, because presets outrank the account column.
  assert.deepEqual(
    scan.signatures.map(({ name, associatedAccounts }) => [name, associatedAccounts]),
    [
      ['Work', [{ email: 'ada@example.org', useForNew: false, useForReply: true, useForForward: true }]],
      ['Imported signature 2', undefined],
    ],
  )
  // Priority 1 comes before 2. 0x7f0000ff loses its top byte and is padded to six digits, and -1
  // gives the fallback color.
  assert.deepEqual(
    scan.tags.map(({ id, name, color }) => `${id} ${name} ${color}`),
    ['c Now 0000ff', 'emclient-cat-1 Later 808080'],
  )
  assert.doesNotMatch(JSON.stringify(scan), /sealed-secret/)
})

test('without presets a signature belongs to the account that it names', async t => {
  const { signatures } = await emClientParser.parseProfile(
    folderWith(t, { 'accounts.dat': accountsFile(), 'snippets.dat': snippets }),
  )
  // S1 names no account. S2 names A-smtp, whose binding leads to A.
  assert.deepEqual(
    signatures.map(({ associatedAccounts }) => associatedAccounts?.[0]?.email),
    [undefined, 'ada@example.org'],
  )
})

test('rules keep their order and their account, and those left out are named', async t => {
  const script = 'if header :contains "subject" "bill" { fileinto "Bills"; stop; }'
  const structured = {
    Name: 'Old',
    Conditions: [
      { Field: 'Sender', Operator: 'Is', Value: 'x@y.z' },
      { Field: 'Recipient', Value: 'team' },
      {},
    ],
    Actions: '[{"Type":"Star"}]',
  }
  // The quotes in the table name check that it is found by its "rule" part and then escaped. Rows
  // 1 and 2 stand against their order values, row 3 is bound to an account that resolves to
  // nothing, and rows 5 and 6 have no script but JSON in value.
  const rules = sqliteFile({
    '"My ""Rules""" (id, name, active, code, boundAccount, "order", value)': [
      [1, 'Second', 0, script, null, 2, null],
      [2, 'First', 1, script, ' a-STORE ', 1, null],
      [3, 'Orphan', 1, script, 'loop', 3, null],
      [4, '', 1, 'if {', null, 4, null],
      [5, null, null, null, null, 5, JSON.stringify({ TypeValue: structured })],
      [6, null, null, null, null, 6, JSON.stringify({ ...structured, Actions: [], StopProcessing: 1 })],
    ],
  })
  const scan = await scanUntouched(
    emClientParser,
    folderWith(t, { 'accounts.dat': accountsFile(), 'rules.dat': rules }),
  )
  // The empty condition survives as a placeholder instead of vanishing, and the last rule is kept
  // without any action because it stops the later ones.
  assert.deepEqual(
    scan.rules.map(rule => [
      rule.name,
      rule.enabled,
      rule.account?.address,
      ...conditionLines(rule),
      ...actionLines(rule),
      ...(rule.stopProcessing ? ['stop'] : []),
    ]),
    [
      ['First', true, 'ada@example.org', 'any', 'subject|contains|bill', 'move Bills', 'stop'],
      ['Second', false, undefined, 'any', 'subject|contains|bill', 'move Bills', 'stop'],
      [
        'Old',
        true,
        undefined,
        'all',
        'from|equals|x@y.z',
        'to|contains|team',
        'Unreadable condition||',
        'set_flag_color',
      ],
      [
        'Old',
        true,
        undefined,
        'all',
        'from|equals|x@y.z',
        'to|contains|team',
        'Unreadable condition||',
        'stop',
      ],
    ],
  )
  assert.deepEqual(scan.warnings, ['eM Client rules that could not be read: Orphan, #4'])
  assert.deepEqual(scan.warningCodes, ['emclient-rules-unreadable'])
})

test('a missing, foreign or cut database is reported', async t => {
  // Cutting at 200 bytes leaves the SQLite header in place, so the file passes the format check
  // and fails only when it is read.
  const cases: [Record<string, string | Buffer>, RegExp][] = [
    [{}, /^Could not find eM Client accounts\.dat/],
    [{ 'accounts.dat': 'text' }, /^accounts\.dat is not a valid SQLite database$/],
    [{ 'accounts.dat': accountsFile().subarray(0, 200) }, /^Failed to open eM Client database: /],
    [
      { 'accounts.dat': accountsFile(), 'snippets.dat': snippets.subarray(0, 200) },
      /^Could not parse signatures: /,
    ],
  ]
  for (const [files, message] of cases) {
    const { errors, warnings } = await scanUntouched(emClientParser, folderWith(t, files))
    assert.match([...errors, ...warnings].join('\n'), message)
  }
})
