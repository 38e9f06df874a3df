/*
 * Runs the Claws Mail reader on small settings folders written for each test and compares
 * accounts, signatures, tags, rules and warnings with what the files should give. Most tests share
 * one `accountrc` text, so the expected ids, ports and signature owners follow from its four
 * blocks. Rule tests go through `scanRules`, which wraps their lines in a complete `matcherrc`.
 * Tests of signatures below the home folder set HOME before they read, because the reader resolves
 * such paths against it.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { appendFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { accountLine, actionLines, conditionLines, folderWith, scanUntouched } from '#test/otherPrograms.ts'
import { detectClient } from '../../../detection/ClientDetector.ts'
import { mapRule } from '../../../mapping/RuleMapper.ts'
import { clawsMailParser } from './ClawsMailParser.ts'

/**
 * Three of the four blocks give an account: the second has protocol 2 and is left out. The first
 * has an IMAP port that is switched off and an SMTP port out of range, so both fall back to
 * defaults. The fourth names no protocol and counts as POP3. The text ends with a newline, so that
 * a test can append a setting to the last block.
 */
const accountrc = [
  '[Account: 1]\naccount_name=Work\nprotocol=1\naddress=ada@example.org\nuser_id=ada l\nreceive_server=imap.example.org\nssl_imap=2\nset_imapport=0\nimap_port=1143',
  'smtp_server=smtp.example.org\nssl_smtp=1\nset_smtpport=1\nsmtp_port=70000\nuse_smtp_auth=1\nsignature_path=~/.signature\nauto_signature=1',
  '[Account: 2]\nprotocol=2\naddress=news@example.org',
  '[Account: 3]\nprotocol=1\nuser_id=bob@example.com\nreceive_server=mail.example.com\nssl_imap=1\nsmtp_auth_method=32\noauth2_auth_provider=3\nsignature_type=1\nsignature_path=fortune',
  '[Account: 4]\naddress=pop@example.org\nreceive_server=pop.example.org\nset_popport=1\npop_port=1110\nsignature_path=mail/../.signature\n',
].join('\n')

test('an IMAP account of an older version, which numbered the protocols otherwise, is found', async t => {
  // Gives the state that detection reports, followed by the server type of each account read, so
  // that both have to agree on what protocol 3 means.
  const found = async (block: string) => {
    const home = folderWith(t, {
      '.claws-mail/accountrc': `[Account: 1]\nprotocol=3\naddress=ada@example.org\n${block}`,
    })
    const [profile] = detectClient('claws-mail', { platform: 'linux', home, env: {} }).profiles
    const { accounts } = await clawsMailParser.parseProfile(profile!.path)
    return [profile!.dataState, ...accounts.map(({ incomingServer }) => incomingServer.type)]
  }
  const server = 'receive_server=imap.example.org\n'
  // Without `config_version` the value counts as 0, which is below 2, so protocol 3 is still IMAP.
  assert.deepEqual(await found(server), ['ready', 'imap'])
  assert.deepEqual(await found(`config_version=1\n${server}`), ['ready', 'imap'])
  assert.deepEqual(await found(`config_version=4\n${server}`), ['no-data'], 'a mailbox on this computer')
})

/**
 * The `all delete` lines before and after the filtering section must not turn up as rules. CRLF
 * endings check that the carriage return is stripped from headings and lines.
 */
const scanRules = (t: TestContext, lines: string[]) =>
  scanUntouched(
    clawsMailParser,
    folderWith(t, {
      accountrc,
      matcherrc: [
        '[preglobal]',
        'all delete',
        '[filtering]',
        ...lines,
        '[#mh/Mailbox/inbox]',
        'all delete',
      ].join('\r\n'),
    }),
  )

// Tag 2 differs from tag 1 only in case and tag 3 has a blank name, so one tag remains.
test('reads accounts, the signature files that they name, and tags', async t => {
  const home = folderWith(t, {
    '.claws-mail/accountrc': accountrc,
    '.claws-mail/tagsrc': 'max_id 3\n1\tBills\r\n2\tbills\n3\t \n',
    '.signature': 'Ada <ada@example.org>\n',
    fortune: 'a program',
  })
  // `homedir()` takes its answer from HOME on Linux, so this must come before the scan.
  process.env.HOME = home
  const scan = await scanUntouched(clawsMailParser, home, '.claws-mail')
  // Account 1 gets 143 and 465 in place of the entered 1143 and 70000. Accounts 3 and 4 name no
  // SMTP server, which shows as an empty host at the default port.
  assert.deepEqual(scan.accounts.map(accountLine), [
    'claws-mail-1 | ada@example.org | ada l at imap.example.org:143 starttls | ada l at smtp.example.org:465 ssl | password',
    'claws-mail-3 | bob@example.com | bob@example.com at mail.example.com:993 ssl |  at :25 none | oauth microsoft',
    'claws-mail-4 | pop@example.org | pop@example.org at pop.example.org:1110 none |  at :25 none | password',
  ])
  // `~/.signature` and `mail/../.signature` are the same file, so two accounts share one signature
  // under a numbered name. The file `fortune` exists, but signature type 1 marks it as a command,
  // so it is not read.
  assert.deepEqual(
    scan.signatures.map(({ name, contentHtml, associatedAccounts }) => [
      name,
      contentHtml,
      associatedAccounts,
    ]),
    [
      [
        'Imported signature 1',
        '<p>Ada &lt;ada@example.org&gt;</p>',
        [
          { email: 'ada@example.org', useForNew: true },
          { email: 'pop@example.org', useForNew: false },
        ],
      ],
    ],
  )
  assert.deepEqual(
    scan.tags.map(({ id, name }) => `${id} ${name}`),
    ['claws-mail-tag-1 Bills'],
  )
})

test('an HTML signature brings its pictures along, and one from elsewhere is left to the user', async t => {
  const png = Buffer.from('\x89PNG\r\n\x1a\n picture', 'latin1')
  // After the replacement the paths read `~/mail/sign.html` and `mail/../mail/sign.html`, again
  // one file.
  const home = folderWith(t, {
    'mail/accountrc': accountrc.replaceAll('.signature', 'mail/sign.html'),
    'mail/sign.html': '<img src="logo.png">',
    'mail/logo.png': png,
    'private.png': png,
  })
  process.env.HOME = home
  // Parses the folder anew on each call, so the second call sees the picture appended in between.
  const signature = async () => (await clawsMailParser.parseProfile(join(home, 'mail'))).signatures[0]!
  const inside = `<img src="data:image/png;base64,${png.toString('base64')}">`
  const { contentHtml, outsideFile } = await signature()
  assert.deepEqual([contentHtml, outsideFile], [inside, undefined])
  // This picture lies above the profile folder. It is still embedded, but its path must be
  // reported in `outsideFile`.
  appendFileSync(join(home, 'mail/sign.html'), '<img src="../private.png">')
  assert.partialDeepStrictEqual(await signature(), {
    contentHtml: inside + inside,
    outsideFile: join(home, 'private.png'),
  })
})

test('the password store is not taken for a signature, under any name', async t => {
  const folder = folderWith(t, { accountrc, passwordstorerc: '[account:1]\nrecv SECRET' })
  // The link hides the store behind a harmless name, so a check of the name in the setting alone
  // would miss it.
  symlinkSync('passwordstorerc', join(folder, 'signature'))
  // Lands in the last account's block and replaces the signature path set there, since the later
  // value of a key wins.
  appendFileSync(join(folder, 'accountrc'), `signature_path=${join(folder, 'signature')}`)
  // Searches the whole result as text, so the secret may not appear in a warning either.
  assert.doesNotMatch(JSON.stringify(await clawsMailParser.parseProfile(folder)), /SECRET/)
})

test('a pipe in the place of a file is a warning, not a wait', async t => {
  const folder = folderWith(t, { accountrc })
  // Opening a pipe for reading blocks until something writes to it, so a reader that did not check
  // the file type would hang here.
  execFileSync('mkfifo', [join(folder, 'matcherrc')])
  // Names the same pipe as a signature file, so both ways of reading a file are tried. That is why
  // two warnings are expected.
  appendFileSync(join(folder, 'accountrc'), `signature_path=${join(folder, 'matcherrc')}`)
  const scan = await clawsMailParser.parseProfile(folder)
  // The unreadable files must not cost the accounts that were read before.
  assert.equal(scan.accounts.length, 3)
  assert.deepEqual(
    scan.warnings.map(warning => warning.split(': ')[1]),
    ['not a regular file', 'not a regular file'],
  )
})

test('a criterion is carried over with its meaning or not at all', async t => {
  // Each entry holds the criterion, the condition expected from it and whether the mapped rule
  // keeps it. 48 hours are 2 whole days and carry over, whereas 36 hours stay in hours and do not.
  const cases: [string, string, carried: boolean][] = [
    ['~subject matchcase "a \\"b\\" \\\\"', 'subject|not_contains|a "b" \\', true],
    ['header "Reply-TO" match "x"', 'reply_to|contains|x', true],
    ['subject regexp "^x"', 'subject|matches|^x', true],
    ['~tag match "Bills"', 'tag|not_equals|Bills', true],
    ['~has_attachment', 'has_attachments|equals|false', true],
    ['age_lower_hours 48', 'age in days|less_than|2', true],
    ['size_greater 1536', 'size|greater_than|2', true],
    ['~size_greater 1536', 'Not size|greater_than|2', false],
    ['age_lower_hours 36', 'Age in hours|is less than|36', false],
    ['~from regexpcase "x"', 'from|does not match|x', false],
    ['~unread', 'Message is Read|is|true', false],
    ['test "rm -r ~"', 'Shell command|succeeds|rm -r ~', false],
    ['~found_in_addressbook "From" in "Any"', 'Address book|does not hold|From', false],
    ['account 1 ~all', 'No message||', false],
    ['account 1 all', 'account|equals|ada@example.org', true],
  ]
  // A rule needs at least one action, so each criterion gets `delete`.
  const { rules } = await scanRules(
    t,
    cases.map(([criterion]) => `${criterion} delete`),
  )
  // A criterion counts as carried over when the mapped rule still has a condition.
  assert.deepEqual(
    rules.map(rule => [conditionLines(rule)[1], mapRule(rule).rule.conditions.length > 0]),
    cases.map(([, ...expected]) => expected),
  )
})

test('reads the rules for arriving mail and names the lines that it cannot read', async t => {
  // The four lines in the middle fail in turn on an open quote, a dangling `&`, an unknown action
  // and a missing action. The last one names account 9, which does not exist, and is still read.
  const scan = await scanRules(t, [
    'disabled rulename "Bills" account 1 from match "a" | to match "b" move "#imap/Work/INBOX/Big bills" copy "#mh/Mailbox/old/2020" stop',
    'enabled rulename "Cut" subject match "open',
    'all & delete',
    'all explode',
    'subject match "no action"',
    'account 9 new forward 1 "x@example.org" set_score 5',
  ])
  assert.deepEqual(
    scan.rules.map(rule => [
      rule.name,
      rule.enabled,
      rule.stopProcessing,
      rule.account,
      rule.matchMode,
      ...actionLines(rule),
    ]),
    [
      [
        'Bills',
        false,
        true,
        { address: 'ada@example.org', server: { host: 'imap.example.org', username: 'ada l' } },
        'any',
        'move imap://ada%20l@imap.example.org/INBOX/Big%20bills',
        'copy old/2020',
      ],
      ['Claws Mail 6', true, undefined, {}, 'all', 'forward x@example.org', 'Claws Mail action set_score'],
    ],
  )
  // A lost rule is named by its rulename where the line has one, otherwise by its place in the
  // section, counted from 1.
  assert.deepEqual(scan.warnings, ['Claws Mail rules that could not be read: Cut, #3, #4, #5'])
})
