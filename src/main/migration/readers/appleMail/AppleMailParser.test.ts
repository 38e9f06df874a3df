/*
 * Runs the Apple Mail reader on made-up home folders and compares accounts, rules and signatures
 * with what Mail would show. The newer layout is an account database in SQLite beside numbered
 * mail folders, the older one a set of property lists. One database fixture is shared: whole for
 * accounts and rules, cut short for the test of damaged stores. The scans start from different
 * folders of the same home, since the reader has to find its files from any of them.
 */
import assert from 'node:assert/strict'
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { mapRule } from '#main/migration/mapping/RuleMapper.ts'
import {
  accountLine,
  actionLines,
  conditionLines,
  folderWith,
  keyedArchive,
  plist,
  scanUntouched,
  sqliteFile,
} from '#test/otherPrograms.ts'
import { appleMailParser } from './AppleMailParser.ts'

const PREFERENCES = 'Library/Containers/com.apple.mail/Data/Library/Preferences'
const DATABASE = 'Library/Accounts/Accounts4.sqlite'
const MAIL_DATA = 'Library/Mail/V10/MailData'
/**
 * Rules refer to accounts by these identifiers, and one test writes one in lower case to check
 * that letter case does not matter.
 */
const WORK = 'AAAAAAAA-0000-0000-0000-000000000001'
const INACTIVE = 'AAAAAAAA-0000-0000-0000-000000000002'

/**
 * Sets HOME for the whole process and so has to run before the scan. The value stays until the
 * next call replaces it.
 */
function homeWith(t: TestContext, files: Record<string, string | Buffer>): string {
  process.env.HOME = folderWith(t, files)
  return process.env.HOME
}

/**
 * The parameter bears the name of the key so that the shorthand object comes out in the form Mail
 * writes.
 */
const addresses = (...emails: string[]) => emails.map(EmailAddress => ({ EmailAddress }))
/**
 * Gives one row for each property, with the value archived on its own, so even a plain string or
 * number has to be decoded by the reader.
 */
const properties = (owner: number, values: object) =>
  Object.entries(values).map(([key, value]) => [owner, key, keyedArchive(value)])

/**
 * Primary keys of the account types, which the account rows below refer to.
 */
const [IMAP, SMTP, APPLE_ID, GOOGLE] = [11, 12, 13, 14]
/**
 * Accounts 1 and 7 stand alone, 4 and 9 hang under an Apple ID and a Google entry, 5 is inactive,
 * and 6 has a data class other than Mail's 9. The Mail class is enabled for owners 3 and 8 and not
 * for their children, so it has to be looked up on the owner. SMTP entry 2 is named by account 1
 * as SMTP-1, in other letter case, and entry 10 is found through its parent 8.
 */
const internetAccounts = sqliteFile({
  'ZACCOUNTTYPE (Z_PK, ZIDENTIFIER)': [
    [IMAP, 'com.apple.account.IMAP'],
    [SMTP, 'com.apple.account.SMTP'],
    [APPLE_ID, 'com.apple.account.AppleAccount'],
    [GOOGLE, 'com.apple.account.Google'],
  ],
  'ZACCOUNT (Z_PK, ZACCOUNTTYPE, ZPARENTACCOUNT, ZIDENTIFIER, ZACCOUNTDESCRIPTION, ZUSERNAME, ZACTIVE)': [
    [1, IMAP, null, WORK, 'Work', 'ann@corp', 1],
    [2, SMTP, null, 'smtp-1', null, 'sender', 1],
    [3, APPLE_ID, null, 'apple-id', null, 'ann@home.test', 1],
    [4, IMAP, 3, 'cloud', null, null, 1],
    [5, IMAP, null, INACTIVE, 'old@a.test', 'old', 0],
    [6, IMAP, null, 'mail-off', 'off@a.test', 'off', 1],
    [7, IMAP, null, 'google', null, 'ann@gmail.com', 1],
    [8, GOOGLE, null, 'parent', 'Google', 'bea@gmail.com', 1],
    [9, IMAP, 8, 'child', null, null, 1],
    [10, SMTP, 8, 'sending', null, null, 1],
  ],
  'ZACCOUNTPROPERTY (ZOWNER, ZKEY, ZVALUE)': [
    ...properties(1, {
      Hostname: 'imap.a.test',
      PortNumber: '143',
      SendingAccountIdentifier: 'SMTP-1',
      EmailAliases: [
        { IsEnabled: false, EmailAddresses: addresses('gone@a.test') },
        {
          IsPrimary: true,
          DisplayName: 'Ann',
          EmailAddresses: [...addresses('info@a.test'), { EmailAddress: 'ann@a.test', IsDefault: true }],
        },
      ],
    }),
    ...properties(2, { Hostname: 'smtp.a.test', PortNumber: 2465, SSLIsDirect: true }),
    ...properties(3, { appleIDAliases: ['ann@mac.com', 'ann@me.com'], firstName: 'Ann', lastName: 'Lee' }),
    ...properties(5, { Hostname: 'old.a.test' }),
    ...properties(6, { Hostname: 'imap.a.test' }),
    ...properties(7, { Hostname: 'imap.gmail.com', AuthenticationScheme: 'xoauth2', Token: 'SECRET' }),
    ...properties(9, { Hostname: 'imap.gmail.com', AuthenticationScheme: 'xoauth2' }),
    ...properties(10, { Hostname: 'smtp.gmail.com' }),
  ],
  'ZDATACLASS (Z_PK, ZNAME)': [[9, keyedArchive('com.apple.Dataclass.Mail')]],
  'Z_2ENABLEDDATACLASSES (Z_2ENABLEDACCOUNTS, Z_7ENABLEDDATACLASSES)': [
    [1, 9],
    [3, 9],
    [6, 8],
    [7, 9],
    [8, 9],
  ],
})

test("the system's account database gives the accounts, from either profile path", async t => {
  // The preferences file makes the sandbox folder exist, so that the scan can start from it.
  const home = homeWith(t, {
    [DATABASE]: internetAccounts,
    [`${PREFERENCES}/com.apple.mail.plist`]: plist({}),
  })
  const scan = await scanUntouched(appleMailParser, home, PREFERENCES)
  // Accounts 5 and 6 are missing because one is inactive and the other has mail switched off. The
  // child has neither address nor login and takes both from its owner. The one called google finds
  // no SMTP entry with its login, so its incoming host appears again on port 587.
  assert.deepEqual(scan.accounts.map(accountLine), [
    `${WORK} | ann@a.test | ann@corp at imap.a.test:143 starttls | sender at smtp.a.test:2465 ssl | password`,
    'cloud | ann@me.com | ann@me.com at imap.mail.me.com:993 ssl | ann@me.com at smtp.mail.me.com:587 starttls | app password',
    'google | ann@gmail.com | ann@gmail.com at imap.gmail.com:993 ssl | ann@gmail.com at imap.gmail.com:587 starttls | oauth google',
    'child | bea@gmail.com | bea@gmail.com at imap.gmail.com:993 ssl | bea@gmail.com at smtp.gmail.com:587 starttls | oauth google',
  ])
  assert.deepEqual(
    scan.accounts.map(({ displayName, aliases, requiresServerConfig }) => [
      displayName,
      aliases,
      requiresServerConfig,
    ]),
    [
      ['Ann', [{ email: 'info@a.test', displayName: 'Ann' }], undefined],
      ['Ann Lee', [], undefined],
      ['ann', [], true],
      ['bea', [], undefined],
    ],
  )
  assert.doesNotMatch(JSON.stringify(scan), /SECRET/)
  // Starting at the other folder must give the very same scan, not just the same accounts.
  assert.deepEqual(await scanUntouched(appleMailParser, home, 'Library/Accounts'), scan)
})

test("rules of the newest version come with their accounts, folders and this Mac's state", async t => {
  // Active is false here but true in the state file of this Mac, which has to win. The mailbox
  // name holds a u followed by a combining diaeresis, and the target must come out with the single
  // letter ü. The empty recipient is there to be dropped.
  const sort = {
    RuleId: 'sort',
    Active: false,
    Criteria: [
      { Header: 'Account', AccountURL: `imap://${INACTIVE.toLowerCase()}/` },
      { Header: 'Subject', Qualifier: 'BeginsWith', Expression: 'Re: ' },
      { Header: 'DateReceived', Qualifier: 'IsLessThan', Expression: '7' },
      { Header: 'DateSent', Qualifier: 'IsLessThan', Expression: '7', DateUnitType: 1 },
    ],
    ShouldTransferMessage: true,
    MailboxURL: `imap://${WORK}/A%20B/Bu%CC%88ro`,
    ShouldCopyMessage: true,
    CopyToMailboxURL: 'local://x/Kept',
    ForwardRecipients: ['a@a.test', '', 'b@a.test'],
    AutoResponseType: 1,
    MarkFlagged: true,
    FlagColor: 4,
  }
  // The V9 folder must be ignored beside V10. In V10 the junk rule is left out, and the rule
  // called sort appears in both lists but may come through just once.
  const home = homeWith(t, {
    [DATABASE]: internetAccounts,
    'Library/Mail/V9/MailData/SyncedRules.plist': plist([{ RuleId: 'stale', Deletes: true }]),
    [`${MAIL_DATA}/SyncedRules.plist`]: plist([sort, { IsOneAndOnlyJunkRule: true, Deletes: true }], 'XML'),
    [`${MAIL_DATA}/UnsyncedRules.plist`]: plist([
      sort,
      { Active: true, AllCriteriaMustBeSatisfied: false, MarkRead: true },
    ]),
    [`${MAIL_DATA}/RulesActiveState.plist`]: plist({ sort: true }),
  })
  const { rules } = await scanUntouched(appleMailParser, home, 'Library/Accounts')
  // The rule without a RuleId gets a numbered id. It comes in disabled although its own Active is
  // true.
  assert.deepEqual(
    rules.map(({ id, enabled }) => [id, enabled]),
    [
      ['sort', true],
      ['apple-mail-rule-3', false],
    ],
  )
  assert.deepEqual(rules.map(conditionLines), [
    [
      'all',
      'account|equals|old@a.test',
      'subject|starts_with|Re: ',
      'age in days|less_than|7',
      'date_received|less_than|7',
    ],
    ['any'],
  ])
  // The identifier in the mailbox URL is replaced by the login and host of the account it stands
  // for. The local URL ends up under Local Folders.
  assert.deepEqual(actionLines(rules[0]!), [
    'move imap://ann%40corp@imap.a.test/A%20B/B%C3%BCro',
    'copy mailbox://nobody@Local%20Folders/Kept',
    'forward a@a.test, b@a.test',
    'flag blue',
  ])
})

test('switches that are written as words count', async t => {
  // In JavaScript the text NO is truthy, so a plain truth test would switch on deleting and moving
  // here. The rule's name is also NO and has to remain text.
  const bills = {
    RuleName: 'NO',
    Active: 'YES',
    AllCriteriaMustBeSatisfied: 'NO',
    Criteria: ['bill', 'invoice'].map(Expression => ({
      Header: 'Subject',
      Qualifier: 'Contains',
      Expression,
    })),
    Deletes: 'NO',
    MarkRead: 'YES',
    ShouldTransferMessage: 'NO',
    StopEvaluatingRules: 'YES',
  }
  const home = homeWith(t, { [`${MAIL_DATA}/MessageRules.plist`]: plist([bills], 'XML') })
  const [rule] = (await scanUntouched(appleMailParser, home, MAIL_DATA)).rules
  assert.deepEqual(conditionLines(rule!), ['any', 'subject|contains|bill', 'subject|contains|invoice'])
  // Just the one switch that says YES gives an action, so neither delete nor move may appear.
  assert.deepEqual(actionLines(rule!), ['mark_read'])
  assert.deepEqual([rule!.name, rule!.enabled, rule!.stopProcessing], ['NO', true, true])
})

test('a rule with a damaged criterion comes in switched off, not wider', async t => {
  const from = { Header: 'From', Expression: 'shop' }
  // The first list is intact. The second holds a string where a criterion belongs, and the third
  // has a list as its expression. Skipping the broken part would leave just the sender, and the
  // rule would delete more mail than the user meant.
  const criteria = [[from], [from, 'junk'], [from, { Header: 'Subject', Expression: ['a'] }]]
  const home = homeWith(t, {
    [`${MAIL_DATA}/RulesV4.plist`]: plist(criteria.map(Criteria => ({ Criteria, Deletes: true }))),
  })
  const { rules, warnings } = await scanUntouched(appleMailParser, home, MAIL_DATA)
  // Checked after mapRule, because it is the mapped rule that has to be off. None of the three
  // writes Active, and the intact one still ends up enabled.
  assert.deepEqual(
    rules.map(rule => mapRule(rule).rule.enabled),
    [true, false, false],
  )
  assert.deepEqual(warnings, ['Accounts.plist not found - no accounts to import'])
})

test('an older profile gives accounts and signatures, but no token and no file from elsewhere', async t => {
  // The local account must be left out. Encryption is off but UseTLS is on in the second, which
  // means starttls. The third shows OAuth through a token alone. The last has a host that begins
  // with outlook but lies in another domain, so no provider may be assumed.
  const MailAccounts = [
    { AccountType: 'LocalAccount', Username: 'me@local' },
    {
      AccountId: 'one',
      EmailAddresses: ['ann@a.test'],
      Username: 'ann lee',
      Hostname: 'imap.a.test',
      PortNumber: '143',
      SSLEnabled: false,
      UseTLS: true,
      SMTPAccount: { Hostname: 'smtp.a.test', PortNumber: 25 },
    },
    { AccountType: 'POPAccount', EmailAddress: 'ann@live.com', Hostname: 'pop.a.test', OAuthToken: 'SECRET' },
    {
      AccountId: 'own',
      EmailAddress: 'bo@a.test',
      Hostname: 'outlook.a.test',
      AuthenticationScheme: 'OAuth2',
    },
  ]
  const signatures = `${MAIL_DATA}/Signatures`
  // The first signature id points out of the folder and the second will be a link. In mine, a soft
  // line break falls between the two bytes of ü, so the lines must be joined before the bytes are
  // read as UTF-8. In logo, the picture is a separate part that the HTML refers to by its content
  // id. The account map writes the host in capitals and the login with an encoded space.
  const home = homeWith(t, {
    [`${MAIL_DATA}/Accounts.plist`]: plist({ MailAccounts }),
    [`${signatures}/AllSignatures.plist`]: plist(
      ['../out', 'link', 'mine', 'plain', 'logo'].map(SignatureUniqueId => ({ SignatureUniqueId })),
    ),
    [`${signatures}/AccountsMap.plist`]: plist({
      x: { AccountURL: 'imap://ann%20lee@IMAP.a.test/', Signatures: ['mine'] },
    }),
    [`${signatures}/mine.mailsignature`]:
      'Content-Transfer-Encoding: Quoted-Printable\r\n\r\n<p id=3D"a">Gr=C3=\r\n=BC=C3=9Fe</p>=\n',
    [`${signatures}/plain.mailsignature`]:
      'Content-Type: text/plain;\n\tcharset=us-ascii;\n\tformat=flowed\n\nAnn Lee\nhttp://a.test <ann@a.test>\n',
    [`${signatures}/logo.mailsignature`]: [
      ...[
        'Content-Transfer-Encoding: 7bit',
        'Content-Type: multipart/related;\n\ttype="text/html";\n\tboundary=B',
      ],
      ...['', '', '--B', 'Content-Type: text/html;\n\tcharset=utf-8', '', '<p>Zoë <img src="cid:A@x"></p>'],
      ...['--B', 'Content-Transfer-Encoding: base64', 'Content-Type: image/png', 'Content-Id: <A@x>'],
      ...['', 'iVBORw0K', '--B--', ''],
    ].join('\n'),
    [`${MAIL_DATA}/out.mailsignature`]: 'a\n\nSECRET',
  })
  // Made after the other files because it needs the finished folder. The target exists, so a
  // reader that followed the link would bring its text into the scan.
  symlinkSync('../out.mailsignature', join(home, signatures, 'link.mailsignature'))
  const scan = await scanUntouched(appleMailParser, home, 'Library/Mail')
  assert.deepEqual(scan.accounts.map(accountLine), [
    'one | ann@a.test | ann lee at imap.a.test:143 starttls | ann lee at smtp.a.test:25 starttls | password',
    'apple-mail-ann@live.com | ann@live.com | ann@live.com at pop.a.test:995 ssl | ann@live.com at :587 starttls | oauth microsoft',
    'own | bo@a.test | bo@a.test at outlook.a.test:993 ssl | bo@a.test at :587 starttls | oauth undefined',
  ])
  // The numbers begin at 3 because the two rejected entries keep their places in the list. Angle
  // brackets in plain text are escaped and its line break becomes a br, while the picture is
  // placed in the HTML as a data URL.
  assert.deepEqual(
    scan.signatures.map(({ name, contentHtml, associatedAccounts }) => [
      name,
      contentHtml,
      associatedAccounts?.[0]?.email,
    ]),
    [
      ['Imported signature 3', '<p id="a">Grüße</p>', 'ann@a.test'],
      ['Imported signature 4', '<p>Ann Lee<br>http://a.test &lt;ann@a.test&gt;</p>', undefined],
      ['Imported signature 5', '<p>Zoë <img src="data:image/png;base64,iVBORw0K"></p>', undefined],
    ],
  )
  // The link is reported, whereas the id that points out of the folder is passed over without a
  // warning.
  assert.deepEqual(scan.warnings, ['Failed to read link.mailsignature: link out of the profile'])
  assert.doesNotMatch(JSON.stringify(scan), /SECRET/)
})

test("damaged stores give warnings, and Mail's folders still tell the addresses", async t => {
  // The database is cut after 5000 bytes and the rule list loses its last 15, so both exist but
  // cannot be read. One address has to come from a folder name and the other from the
  // AccountInfo.plist inside a folder.
  const home = homeWith(t, {
    [DATABASE]: internetAccounts.subarray(0, 5000),
    'Library/Mail/V10/IMAP-ann@a.test/INBOX.mbox': '',
    'Library/Mail/V10/0B7A/AccountInfo.plist': plist({ EmailAddress: 'jo@a.test' }),
    [`${MAIL_DATA}/SyncedRules.plist`]: plist([{ RuleName: 'Cut', Deletes: true }], 'XML').subarray(0, -15),
  })
  const scan = await scanUntouched(appleMailParser, home, 'Library/Accounts')
  // Sorted so that the test does not depend on the order in which the folders are read.
  assert.deepEqual(scan.accounts.map(({ email }) => email).sort(), ['ann@a.test', 'jo@a.test'])
  // Compares just the part before the colon, since the rest is the wording of the underlying
  // error.
  assert.deepEqual(
    scan.warnings.map(warning => warning.split(':')[0]),
    ['Failed to read Accounts4.sqlite', 'Failed to read SyncedRules.plist'],
  )
  // Damage counts as a warning and not as an error, and no rule may be made from the readable part
  // of the cut list.
  assert.deepEqual([scan.rules, scan.errors], [[], []])
})
