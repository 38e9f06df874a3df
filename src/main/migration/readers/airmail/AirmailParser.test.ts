/*
 * Feeds the Airmail reader small made-up profiles and compares what comes out with short text
 * lines. One set of four account rows serves the account, condition and action tests, because
 * rules resolve their accounts and folder separators through those rows. Rule databases are built
 * for each test from plain objects, and a raw buffer can stand in for a damaged archive. The last
 * test leaves the accounts out and checks that the rule step still runs.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import {
  accountLine,
  actionLines,
  conditionLines,
  folderWith,
  keyedArchive,
  scanUntouched,
  sqliteFile,
} from '#test/otherPrograms.ts'
import { airmailParser } from './AirmailParser.ts'

/**
 * The ports are written once as text and once as a number, and both must be understood. The value
 * 2 in rTls must win over port 143, so the expected line says ssl. The text in rP must not turn up
 * anywhere in the scan.
 */
const work = {
  mail: 'ann@a.test',
  rServer: 'imap.a.test',
  rPort: '143',
  rTls: 2,
  rUser: 'ann@corp',
  rP: 'SECRET',
  sServer: 'smtp.a.test',
  sPort: 465,
}
/**
 * Row 1 has no order and therefore sorts behind rows 3 and 4. Row 2 has a cut-off archive, so it
 * gives no account, yet its signatures still count. Row 3 has an empty mail column and takes its
 * address from the provider. Row 4 names no port and signs in with OAuth.
 */
const accounts = sqliteFile({
  'Accounts (idx, mail, infox, aliases, signatures)': [
    [1, 'pop@a.test', keyedArchive({ provider: { rServer: 'pop.a.test', name: 'POP3' } }), null, null],
    [
      2,
      'lost@a.test',
      Buffer.from('bplist00'),
      7,
      keyedArchive([{ html: '<p>Lost</p>' }, { html: '<p>Again</p>', guid: 'g' }]),
    ],
    [
      3,
      '',
      keyedArchive({ provider: work, order: 1, pathDelimiter: '.' }),
      keyedArchive([{ mail: 'ANN@a.test' }, { mail: 'info@a.test', name: 'Info', customSmtp: 1 }]),
      keyedArchive([
        { html: 'x', none: 1 },
        { html: '<p>Ann</p>', name: 'Work', guid: 'g', mail: 'ann@a.test', defaultSign: 1 },
      ]),
    ],
    [
      4,
      'i@me.com',
      keyedArchive({ provider: { rServer: 'p1-imap.mail.me.com', useOAuth: true }, order: 2 }),
      null,
      null,
    ],
  ],
})

/**
 * The array index becomes idx and part of the name, so the rules are read back in the order given
 * and a warning can be matched to its rule. A buffer is stored as it is.
 */
function scanRules(t: TestContext, rules: object[]) {
  const rows = rules.map((rule, at) => [at, `Rule ${at}`, Buffer.isBuffer(rule) ? rule : keyedArchive(rule)])
  const local = sqliteFile({ 'Rule (idx, name, infox)': rows })
  return scanUntouched(
    airmailParser,
    folderWith(t, { 'General/Accounts.db': accounts, 'General/Local/Local.db': local }),
  )
}

/**
 * The default delete action is needed because a rule without a readable action is dropped before
 * its conditions could be compared.
 */
const ruleOf = (conditions: unknown[], more: object = {}, actions: object[] = [{ actionType: 3 }]) => ({
  conditionControllerx: { datax: { SecureArray: conditions } },
  actionControllerx: { datax: actions },
  ...more,
})

test("accounts and signatures come in Airmail's order, without the passwords", async t => {
  const scan = await scanUntouched(airmailParser, folderWith(t, { 'General/Accounts.db': accounts }))
  assert.deepEqual(scan.accounts.map(accountLine), [
    'airmail-3 | ann@a.test | ann@corp at imap.a.test:143 ssl | ann@corp at smtp.a.test:465 ssl | password',
    'airmail-4 | i@me.com | i@me.com at p1-imap.mail.me.com:993 ssl | i@me.com at :587 starttls | app password',
    'airmail-1 | pop@a.test | pop@a.test at pop.a.test:995 ssl | pop@a.test at :587 starttls | password',
  ])
  assert.equal(scan.accounts[2]!.incomingServer.type, 'pop3')
  assert.deepEqual(scan.accounts[0]!.aliases, [
    { email: 'info@a.test', displayName: 'Info', otherOutgoingServer: true },
  ])
  // Account 3 is read first and takes the key g at position 1. The first signature of row 2 has no
  // guid and becomes 2-2, which is row 2 at position 2. Its second one repeats g and is dropped.
  assert.deepEqual(
    scan.signatures.map(({ id, name, associatedAccounts }) => [id, name, associatedAccounts]),
    [
      ['airmail-signature-g', 'Work', [{ email: 'ann@a.test', useForNew: true }]],
      ['airmail-signature-2-2', 'Imported signature 2', [{ email: 'lost@a.test', useForNew: false }]],
    ],
  )
  assert.deepEqual([scan.errors, scan.warnings], [[], []])
  assert.doesNotMatch(JSON.stringify(scan), /SECRET/)
})

test('conditions keep their meaning and their account', async t => {
  const from = { clause: 1, option: 4, optionText: ' a' }
  const every = { clause: 100 }
  const inWork = { clause: 300, optionFirstValue: { mail: 'ANN@a.test' } }
  // Option 50 has a counterpart for an age in days, and the spaces around 7 are removed. Option 52
  // has none, so the condition keeps the bare number.
  const dates = [
    { clause: 11, option: 50, optionText: ' 7 ' },
    { clause: 11, option: 52, optionText: '7' },
  ]
  // The second rule matches on any condition and holds the one for every message, so the sender
  // adds nothing and just the account remains. The third names no address in its account clause
  // and stays unlimited.
  const { rules } = await scanRules(t, [
    ruleOf([inWork, every, from]),
    ruleOf([inWork, every, from], { conditionBool: '0' }),
    ruleOf([{ clause: 300 }, every, from], { conditionBool: 0 }),
    ruleOf([...dates, { clause: 30 }, { clause: 77, optionText: 'x' }, 'damaged']),
  ])
  assert.deepEqual(rules.map(conditionLines), [
    ['all', 'from|ends_with| a'],
    ['all', 'account|equals|ANN@a.test'],
    ['any', 'Every message||', 'from|ends_with| a'],
    [
      'all',
      'age in days|less_than|7',
      'Date|52|7',
      'Sender is in my contacts||',
      'Airmail condition 77||x',
      'Unreadable condition||',
    ],
  ])
  assert.deepEqual(
    rules.map(({ account }) => account),
    [
      { address: 'ANN@a.test', server: { host: 'imap.a.test', username: 'ann@corp' } },
      undefined,
      undefined,
      undefined,
    ],
  )
})

test('actions come with their folders; deleted rules are left out and unreadable ones named', async t => {
  // The first folder belongs to a known account with a dot as separator, so INBOX.A B becomes two
  // levels. The second names an unknown account, and its dot stays part of the folder name. The
  // empty object has no action number and disappears.
  const actions = [
    {
      actionType: 1,
      optionSecondValue: { FolderMiniModel: { folder_name: 'INBOX.A B', mail: 'ann@a.test' } },
    },
    { actionType: 6, optionSecondValue: { folder_name: 'a.b/c', mail: 'who@a.test' } },
    { actionType: 500, optionTextSendAddress: ' jo@a.test ' },
    { actionType: 30, optionFirstValue: { systemSoundName: 'Ping' } },
    { actionType: 999 },
    {},
  ]
  // The second rule repeats the guid of the first, and the next two are deleted or custom, so all
  // three vanish silently. The archive cut to 100 bytes is the one that earns a warning.
  const { rules, warnings } = await scanRules(t, [
    ruleOf([], { guid: 'one', enabled: 1, inboundOutbound: 1 }, actions),
    ruleOf([], { guid: 'one' }),
    ruleOf([], { deletedx: true }),
    ruleOf([], { is_custom_action: 1 }),
    keyedArchive(ruleOf([])).subarray(0, 100),
  ])
  assert.deepEqual(
    rules.map(({ id, enabled, runsOnNewMail }) => [id, enabled, runsOnNewMail]),
    [['one', true, false]],
  )
  assert.deepEqual(actionLines(rules[0]!), [
    'move imap://ann%40corp@imap.a.test/INBOX/A%20B',
    'copy a.b/c',
    'forward jo@a.test',
    'play_sound Ping',
    'Airmail action 999',
  ])
  assert.deepEqual(warnings, ['Rule "Rule 4" could not be read and is left out'])
})

test('missing accounts are an error, unreadable rules a warning', async t => {
  // The accounts database stands in the place of the rules, so the file is valid SQLite but lacks
  // the Rule table.
  const scan = await scanUntouched(airmailParser, folderWith(t, { 'General/Local/Local.db': accounts }))
  assert.deepEqual(scan.errors, ['Failed to parse accounts: Airmail Accounts.db not found'])
  assert.deepEqual(scan.warnings, ['Failed to parse rules: no such table: Rule'])
})
