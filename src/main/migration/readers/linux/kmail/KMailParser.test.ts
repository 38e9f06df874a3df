/*
 * Runs kmailParser on a home folder that each test builds from the shared SETTINGS plus its own
 * filters. The first test covers accounts and signatures; the others cover how conditions, account
 * limits and folder numbers end up in rules. homeWith sets HOME for the whole process, so it has
 * to run before the parser does.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import Database from 'better-sqlite3-multiple-ciphers'
import { accountLine, actionLines, conditionLines, folderWith, scanUntouched } from '#test/otherPrograms.ts'
import { mapRule } from '../../../mapping/RuleMapper.ts'
import { kmailParser } from './KMailParser.ts'

const WORK = 'akonadi_imap_resource_2'
/**
 * akonadi_imap_resource_3 has a settings file but no entry in agentsrc, and it must not turn up as
 * an account. The identities are out of order, one of them names a transport 9 that has no group,
 * and one has a command as its signature.
 */
const SETTINGS = {
  'config/akonadi/agentsrc': `[Instances]\n${[WORK, 'akonadi_imap_resource_10', 'akonadi_pop3_resource_0'].map(name => `${name}\\AgentType=x`).join('\n')}`,
  [`config/${WORK}rc`]: '[network]\nImapServer=imap.example.org\nSafety=STARTTLS\nUserName=ada l',
  'config/akonadi_imap_resource_10rc':
    '[cache]\nUseDefaultIdentity=false\nAccountIdentity=22\n[network]\nImapServer=imap.gmail.com\nAuthentication=9',
  'config/akonadi_imap_resource_3rc': '[network]\nImapServer=removed.example.org\nUserName=old@example.org',
  'config/akonadi_pop3_resource_0rc':
    '[General]\nhost=pop.example.org\nlogin=pop@example.org\nuseSSL=true\nuseTLS=true',
  'config/emailidentities': [
    '[General]\nDefault Identity=11',
    '[Identity #1]\nuoid=11\nIdentity=Work\nName=Ada\nEmail Address=ada@example.org\nEmail Aliases=ADA@example.org,"L\\, A" <al@example.org>\nSignature Enabled=true\nInline Signature=Ada\\nBoss',
    '[Identity #0]\nuoid=22\nEmail Address=bob@gmail.com\nTransport=9\nSignature Enabled=true\nSignature Type=file\nSignature File=~/bob.html',
    '[Identity #2]\nuoid=33\nSignature Enabled=true\nSignature Type=command\nSignature File=~/bob.html',
  ].join('\n'),
  'config/mailtransports':
    '[General]\ndefault-transport=1\n[Transport 1]\nhost=smtp.example.org\nencryption=TLS\nauth=true\n[Transport 2]\nhost=other.example.org',
  'bob.html': ' <b>Bob</b>\n',
}

/**
 * The groups are numbered first and then written backwards, so the tests hold only if the parser
 * sorts filters by number and not by place in the file.
 */
function homeWith(t: TestContext, filters: string[] = []): string {
  const groups = filters.map((filter, n) => `[Filter #${n}]\n${filter}`)
  const home = folderWith(t, {
    ...SETTINGS,
    'config/akonadi_mailfilter_agentrc': groups.reverse().join('\n'),
  })
  // homedir() reads HOME, which the signature path ~/bob.html depends on.
  Object.assign(process.env, { HOME: home, XDG_DATA_HOME: '' })
  return home
}

const DELETE = 'actions=1\naction-name-0=delete'

test('gives each account its identity, outgoing server and signature', async t => {
  const scan = await scanUntouched(kmailParser, homeWith(t), 'config')
  // The first login is no address, so the account takes the one of its identity. The second has a
  // transport without a group, which leaves the outgoing host empty. The third has SSL and TLS on,
  // and SSL wins.
  assert.deepEqual(scan.accounts.map(accountLine), [
    `kmail-${WORK} | ada@example.org | ada l at imap.example.org:993 starttls | ada l at smtp.example.org:587 starttls | password`,
    'kmail-akonadi_imap_resource_10 | bob@gmail.com | bob@gmail.com at imap.gmail.com:993 ssl |  at :587 starttls | oauth google',
    'kmail-akonadi_pop3_resource_0 | pop@example.org | pop@example.org at pop.example.org:995 ssl | pop@example.org at smtp.example.org:587 starttls | password',
  ])
  assert.deepEqual(
    scan.accounts.map(({ displayName, aliases }) => [displayName, aliases]),
    [
      ['Ada', [{ email: 'al@example.org', displayName: 'L, A' }]],
      ['bob@gmail.com', undefined],
      ['Ada', undefined],
    ],
  )
  // The POP account shares the name of the default identity but is not tied to its signature. The
  // identity with a command gives none.
  assert.deepEqual(
    scan.signatures.map(({ id, contentHtml, associatedAccounts }) => [
      id,
      contentHtml,
      associatedAccounts?.map(({ email }) => email),
    ]),
    [
      ['kmail-signature-22', '<b>Bob</b>', ['bob@gmail.com']],
      ['kmail-signature-11', '<p>Ada<br>Boss</p>', ['ada@example.org']],
    ],
  )
})

test('a condition is carried over with its meaning or not at all', async t => {
  // Holds the words of one KMail condition, the condition as read, and whether mapRule keeps it.
  // The words are split at blanks, so a leading blank in the contents is written as \s.
  const cases: [string, string, carried: boolean][] = [
    ['Subject contains-not \\sa', 'subject|not_contains| a', true],
    ['<recipients> end-with .org', 'recipient|ends_with|.org', true],
    ['<message> has-no-attachment', 'has_attachments|equals|false', true],
    ['<size> greater 1536', 'size|greater_than|2', true],
    ['<tag> contains-not Bills', 'tag|not_equals|Bills', true],
    ['<date> less 2024-02-03', 'date|before|2024-02-03', true],
    ['<tag> not-regexp Bills', 'tag|not-regexp|Bills', false],
    ['<size> equals 100', 'Size in bytes|equals|100', false],
    ['<size> greater', 'Size in bytes|greater|', false],
    ['<status> not-equal Read', 'Message is not Read|is|true', false],
    ['List-Id contains x', 'List-Id|contains|x', false],
    ['From is-in-addressbook', 'from|is-in-addressbook|', false],
  ]
  const filters = cases.map(([words]) => {
    const [field, func, contents = ''] = words.split(' ')
    return `rules=1\nfieldA=${field}\nfuncA=${func}\ncontentsA=${contents}\n${DELETE}`
  })
  const { rules } = await scanUntouched(kmailParser, homeWith(t, filters), 'config')
  assert.deepEqual(
    rules.map(rule => [conditionLines(rule)[1], mapRule(rule).rule.conditions.length > 0]),
    cases.map(([, ...expected]) => expected),
  )
})

test('a filter acts on no more accounts and occasions than it did', async t => {
  const chosen = `${DELETE}\nApplicability=2\naccounts-set=${WORK}`
  // The last of these seven filters has neither actions nor a stop, so six rules come back. The
  // third lacks the count of its conditions and the fourth the condition itself, and both must
  // become unreadable rather than match all mail.
  const home = homeWith(t, [
    `rules=0\n${chosen}`,
    `rules=0\n${chosen},other`,
    chosen,
    `rules=1\n${chosen}`,
    `rules=0\n${DELETE}\nApplicability=1`,
    `rules=0\n${DELETE}\napply-on=`,
    'rules=0',
  ])
  const { rules } = await kmailParser.parseProfile(join(home, 'config'))
  // The account appears as a condition when the rule had none, and otherwise as a reference. Two
  // chosen resources give an empty reference.
  assert.deepEqual(
    rules.map(rule => [
      conditionLines(rule)[1],
      rule.account && Object.keys(rule.account),
      rule.runsOnNewMail,
    ]),
    [
      ['account|equals|ada@example.org', undefined, undefined],
      [undefined, [], undefined],
      ['Unreadable condition||', ['address', 'server'], undefined],
      ['Unreadable condition||', ['address', 'server'], undefined],
      [undefined, undefined, false],
      [undefined, undefined, false],
    ],
  )
})

test("folder numbers become paths through a copy of a running Akonadi's database", async t => {
  const transfers = [3, 5, 6, 99].map((folder, n) => `action-name-${n}=transfer\naction-args-${n}=${folder}`)
  const home = homeWith(t, [`rules=0\nactions=4\n${transfers.join('\n')}`])
  mkdirSync(join(home, 'data/akonadi'), { recursive: true })
  const db = new Database(join(home, 'data/akonadi/akonadi.db'))
  t.after(() => db.close())
  // In WAL mode, with the connection still open, the rows can lie in the -wal file, so a copy of
  // the main file alone would miss them. Collection 6 is its own parent, which would loop forever
  // without a limit on the depth.
  db.exec(`PRAGMA journal_mode = WAL;
    CREATE TABLE ResourceTable (id, name);
    INSERT INTO ResourceTable VALUES (1, '${WORK}'), (2, 'akonadi_maildir_resource_0');
    CREATE TABLE CollectionTable (id, name, parentId, resourceId);
    INSERT INTO CollectionTable VALUES
      (1, 'Work', NULL, 1), (2, 'INBOX', 1, 1), (3, 'Big bills', 2, 1), (4, 'Local', NULL, 2), (5, 'Old', 4, 2), (6, 'o', 6, 2)`)
  // os.tmpdir() follows TMPDIR, so temporary files land in a folder of their own, and the last
  // check can tell that none was left behind.
  const temporary = folderWith(t, {})
  process.env.TMPDIR = temporary
  t.after(() => delete process.env.TMPDIR)

  const { rules } = await scanUntouched(kmailParser, home, 'config')
  // The top collection of a resource is left out of the path, and blanks are percent-encoded for
  // an IMAP folder. The loop ends after 64 levels.
  assert.deepEqual(actionLines(rules[0]!), [
    'move imap://ada%20l@imap.example.org/INBOX/Big%20bills',
    'move Old',
    `move ${Array(64).fill('o').join('/')}`,
    'move Akonadi 99',
  ])
  assert.deepEqual(readdirSync(temporary), [])
})
