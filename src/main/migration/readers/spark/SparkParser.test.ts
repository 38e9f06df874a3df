import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { accountLine, folderWith, scanUntouched, sqliteFile } from '#test/otherPrograms.ts'
import { sparkParser } from './SparkParser.ts'

/** The rows are stored in reverse, with `orderNumber` giving the order as written. */
function scanAccounts(t: TestContext, accounts: [accountType: number, info: object][]) {
  const rows = accounts.map(([type, info], at) => [
    at + 1,
    type,
    ' Ann ',
    Buffer.from(JSON.stringify(info)),
    at,
  ])
  const table = 'accounts (pk, accountType, ownerFullName, additionalInfo, orderNumber)'
  return scanUntouched(
    sparkParser,
    folderWith(t, { 'messages.sqlite': sqliteFile({ [table]: rows.reverse() }) }),
  )
}

test('accounts come with their servers and sign-in; teams, calendars and repeats do not', async t => {
  const scan = await scanAccounts(t, [
    [
      5,
      {
        accountAddress: 'a@a.test',
        mailServer: '[::1]:1143',
        mailServerConnectionType: 1,
        smtpServer: 'smtp.a.test:465',
      },
    ],
    [5, { accountAddress: 'A@a.test' }],
    [30, {}],
    [0, { accountAddress: 'calendar@a.test', emailEnabled: false }],
    [0, { accountAddress: 'g@a.test', mailServer: 'imap.gmail.com:70000' }],
    [5, { accountAddress: 'h@a.test', mailServer: 'imap.gmail.com', mailServerConnectionType: 2 }],
    [1, { accountAddress: 'i@a.test' }],
    [3, { accountAddress: 'm@a.test', mailServer: 'outlook.office365.com:993' }],
  ])
  assert.deepEqual(scan.accounts.map(accountLine), [
    'spark-1 | a@a.test | a@a.test at ::1:1143 none | a@a.test at smtp.a.test:465 ssl | password',
    'spark-5 | g@a.test | g@a.test at imap.gmail.com:993 ssl | g@a.test at :587 starttls | oauth google',
    'spark-6 | h@a.test | h@a.test at imap.gmail.com:993 starttls | h@a.test at :587 starttls | password',
    'spark-7 | i@a.test | i@a.test at :993 ssl | i@a.test at :587 starttls | app password',
    'spark-8 | m@a.test | m@a.test at outlook.office365.com:993 ssl | m@a.test at :587 starttls | oauth microsoft',
  ])
  assert.deepEqual([scan.errors, scan.warnings], [[], []])
})

test('aliases are read in each of their forms', async t => {
  const forms = [
    '"Jo" <jo@a.test>; OWN0@a.test\nno address',
    '["Jo <jo@a.test>", "JO@a.test", 7]',
    [{ address: 'jo@a.test', fullName: 'Jo' }],
    '[, Jo <jo@a.test>',
  ]
  const { accounts } = await scanAccounts(
    t,
    forms.map((emailAliases, at) => [5, { accountAddress: `own${at}@a.test`, emailAliases }]),
  )
  assert.deepEqual(
    accounts.map(({ aliases }) => aliases),
    forms.map(() => [{ email: 'jo@a.test', displayName: 'Jo' }]),
  )
})

test('signatures are numbered by age, also when the accounts cannot be read', async t => {
  const row = (key: string, value: object) => [1, 'SignaturesSettingsItemsGroup', key, JSON.stringify(value)]
  const folder = folderWith(t, {
    'messages.sqlite': 'no database',
    'settings.sqlite': sqliteFile({
      'settings (pk, itemGroup, itemKey, itemValue)': [
        row('late', { htmlContent: '<p>Late</p>', creationDate: 9 }),
        row('gone', { htmlContent: '<p>Gone</p>', deleted: true }),
        row('none', { htmlContent: ' ' }),
        row('key', { htmlContent: '<p>Early</p>', creationDate: 2, identifier: 'early' }),
      ],
    }),
  })
  const scan = await scanUntouched(sparkParser, folder)
  assert.deepEqual(scan.errors, [
    'Failed to parse accounts: Spark messages.sqlite is not a readable database',
  ])
  assert.deepEqual(
    scan.signatures.map(({ id, name, contentHtml }) => [id, name, contentHtml]),
    [
      ['spark-signature-early', 'Imported signature 1', '<p>Early</p>'],
      ['spark-signature-late', 'Imported signature 2', '<p>Late</p>'],
    ],
  )
})
