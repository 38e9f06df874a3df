/*
 * Runs the whole reader on a folder of small property lists and compares accounts, signatures,
 * tags and rules with expected values. Most tests share one set of files, in which each entry
 * stands for a particular case. One test damages two of the files to show which failures are
 * errors and which are warnings. The last test covers the matching of signature globs on its own.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { accountLine, actionLines, conditionLines, folderWith, scanUntouched } from '#test/otherPrograms.ts'
import { mailMateParser } from './MailMateParser.ts'
import { mailMateGlobMatches } from './mailMateSignatures.ts'

/**
 * Entries depend on each other across files: identities refer to a source by its `serverURL`, and
 * rules name mailboxes by it. A change to one entry can therefore alter the results of several
 * tests.
 */
const FILES = {
  'Sources.plist': `{ sources = (
    { serverURL = 'imap://nobody@a.test'; },
    { serverURL = 'imap://old@old.test'; shadowServerURL = 'imap://ann%40corp@imap.a.test:143'; smtp = 'smtp://-@relay.a.test'; },
    { serverURL = 'imap://jo%40gmail.com@imap.gmail.com'; smtp = 'smtp://smtp.gmail.com'; },
    { serverURL = 'pop://p%40a.test@pop.a.test'; },
  ); }`,
  'Submission.plist':
    "{ smtpServers = ({ serverURL = 'smtp://smtp.gmail.com'; port = 465; oauth2 = :true; }); }",
  'Identities.plist': `{ identities = ({
    serverURL = 'imap://old@old.test'; name = Ann; emailAddresses = 'ann@a.test, "Lee, Ann" <info@a.test>, ANN@a.test';
  }); }`,
  'Signatures.plist': String.raw`{ signatures = (
    { uuid = off; html = '<p>Off</p>'; string = ''; },
    { uuid = text; string = "Ann\n<ann@a.test>"; addressGlob = 'ann@*'; },
    { name = Rich; html = '<p>Rich</p>'; htmlEnabled = 1; addressGlob = '{ann, info}@A.test'; },
  ); }`,
  'Tags.plist':
    "{ tags = ({ displayName = 'Für (mich)'; }, { displayName = Job; serverKeyword = '$Work'; }, { displayName = '$work'; }); }",
  'Mailboxes.plist': String.raw`{
    deltaMailboxes = (
      { uuid = 'imap://old@old.test/INBOX'; filter = 'to = unread'; rules = (
        { UUID = sort; filter = '##tags.tag = job'; actions = (
          { type = moveMessage; mailbox = 'imap://old@old.test/A B/C'; },
          { type = copyMessage; mailbox = trash; },
          { type = changeFlags; enable = ('\Seen', '$MailFlagBit1', Work, '$Muted'); disable = ('\Flagged'); },
          { type = unheardOf; },
        ); },
        { disabled = :true; actions = ({ type = moveMessage; mailbox = Trash; }); },
        { UUID = idle; actions = ({ type = changeFlags; enable = ('$MailFlagBit0'); }); },
      ); },
      { uuid = 'imap://who@else.test:993/Lists'; rules = ({ UUID = other; actions = ({ type = runScript; }); }); },
    );
    mailboxes = ({ mailboxes = ({ uuid = smart; filter = 'to = a or to = b'; rules = (
      { UUID = sort; actions = ({ type = expungeMessage; }); },
      { UUID = smart; filter = 'cc = c'; actions = ({ type = expungeMessage; }); },
    ); }); });
  }`,
}

test('accounts, signatures and tags are read', async t => {
  const scan = await scanUntouched(mailMateParser, folderWith(t, FILES))
  // Four sources give two accounts. The ids keep the position in the file, so the first account is
  // number 2. Its server comes from `shadowServerURL`, while its identity is found by `serverURL`.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'mailmate-2 | ann@a.test | ann@corp at imap.a.test:143 starttls |  at relay.a.test:587 starttls | password',
    'mailmate-3 | jo@gmail.com | jo@gmail.com at imap.gmail.com:993 ssl | jo@gmail.com at smtp.gmail.com:465 ssl | oauth google',
  ])
  // The login in this outgoing URL is `-`, which is expected to mean no sign-in.
  assert.equal(scan.accounts[0]!.outgoingServer.authMethod, 'none')
  // The first address is the account's own, and its repetition in capitals is not an alias. The
  // comma inside the quoted name does not split the entry.
  assert.deepEqual(scan.accounts[0]!.aliases, [{ email: 'info@a.test', displayName: 'Lee, Ann' }])
  assert.deepEqual(
    scan.signatures.map(({ id, contentHtml, associatedAccounts }) => [id, contentHtml, associatedAccounts]),
    [
      [
        'mailmate-signature-text',
        '<p>Ann<br>&lt;ann@a.test&gt;</p>',
        [{ email: 'ann@a.test', useForNew: true }],
      ],
      [
        'mailmate-signature-2',
        '<p>Rich</p>',
        [
          { email: 'ann@a.test', useForNew: false },
          { email: 'info@a.test', useForNew: true },
        ],
      ],
    ],
  )
  // The keyword of the first tag is its name without `ü`, the space and the brackets. The third
  // tag is missing because its keyword equals that of `Job` but for case.
  assert.deepEqual(
    scan.tags.map(({ name, rawData }) => `${name}: ${rawData?.tagKey}`),
    ['Für (mich): Frmich', 'Job: $Work'],
  )
  assert.deepEqual([scan.errors, scan.warnings], [[], []])
})

test('a rule stays limited to its mailbox and account', async t => {
  const { rules } = await scanUntouched(mailMateParser, folderWith(t, FILES))
  // The rule `idle`, which only sets a colour bit, is expected to be absent, as is the second rule
  // with the UUID `sort`. A mailbox of an unknown source still limits its rule, by the host and
  // login in its URL.
  assert.deepEqual(
    rules.map(({ id, enabled, runsOnNewMail, account }) => [id, enabled, runsOnNewMail, account]),
    [
      [
        'sort',
        true,
        undefined,
        { address: 'ann@a.test', server: { host: 'imap.a.test', username: 'ann@corp' } },
      ],
      ['mailmate-rule-2', false, undefined, undefined],
      ['other', true, false, { server: { host: 'else.test', username: 'who' } }],
      ['smart', true, false, undefined],
    ],
  )
  // The tag is written by name and found by keyword. The rule without a filter is limited by an
  // account condition, and the smart mailbox's own filter is kept as one named condition, since it
  // is joined by `or`.
  assert.deepEqual(rules.map(conditionLines), [
    ['all', 'tag|equals|$Work'],
    ['all', 'account|equals|ann@a.test'],
    ['all'],
    ['all', '(to = a or to = b)||', 'cc|equals|c'],
  ])
  // The mailbox URL now has the real server and an encoded space. `$MailFlagBit1` leaves no
  // action, and the last line belongs to the second rule, whose move to the trash is a deletion.
  assert.deepEqual(rules.slice(0, 2).flatMap(actionLines), [
    'move imap://ann%40corp@imap.a.test/A%20B/C',
    'copy Trash',
    'mark_read',
    'add_tag Work',
    'Set keyword $Muted',
    'unflag',
    'MailMate action unheardOf',
    'delete',
  ])
})

test('a damaged file is named and the others are still read', async t => {
  // Only the list of sources is required, so its damage is an error; a damaged tag list is a
  // warning.
  const scan = await scanUntouched(
    mailMateParser,
    folderWith(t, { ...FILES, 'Sources.plist': '{', 'Tags.plist': '(' }),
  )
  assert.deepEqual(scan.errors, [
    'Failed to parse accounts: Property list: dictionary without an end at offset 1',
  ])
  assert.deepEqual(scan.warnings, [
    'Failed to read Tags.plist: Property list: list without an end at offset 1',
  ])
  // The same numbers as with intact files: neither signatures nor rules need an account to be
  // read.
  assert.deepEqual([scan.signatures.length, scan.rules.length], [2, 4])
})

test("a signature's glob matches whole addresses", () => {
  // Case does not count and braces may nest, with spaces inside them ignored. A comma outside
  // braces is an ordinary character, a dot matches only a dot, and an unclosed brace matches
  // nothing.
  const cases = {
    'a?n@*.test': true,
    '{x,{ann,jo}@*}': true,
    '{ ann@a.test }': true,
    ann: false,
    '': false,
    '{*': false,
    'ann@a.test,x': false,
    'ann@a.tes.': false,
  }
  // The glob is passed as the message, so a failure names the case.
  for (const [glob, matches] of Object.entries(cases))
    assert.equal(mailMateGlobMatches(glob, 'Ann@a.test'), matches, glob)
})
