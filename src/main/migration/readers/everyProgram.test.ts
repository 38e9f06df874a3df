/*
 * Runs the whole import, from detecting a profile to rows in the app's database, for each
 * supported program listed here. The profiles describe the same account, signature, tag and rule
 * in their own formats, so a single set of expectations fits them all. Further tests damage the
 * profile files one by one, and replace the rules to check that a deleting rule does not come in
 * active once the rule that shielded mails from it is gone. Every test installs its profile in a
 * home folder of its own, and those that import open a test database first.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { listAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { folderWith, keyedArchive, plist, sqliteFile } from '#test/otherPrograms.ts'
import { detectClient } from '../detection/ClientDetector.ts'
import { executeMigration, scanProfile } from '../MigrationManager.ts'
import type { ClientId } from '../shared/clients.ts'

/**
 * The expectations compare with these constants, so a profile must yield exactly these values
 * whatever its format.
 */
const EMAIL = 'ann@example.test'
const [IMAP, SMTP] = ['imap.example.test', 'smtp.example.test']
const SIGNATURE = '<p>Ann Lee</p>'

/** One account and, as far as the program has them, a signature, the tag "Work" and a rule for bills. */
interface Program {
  client: ClientId
  /** In the home folder. */
  folder: string
  /**
   * Paths are relative to folder. A Buffer holds a binary file, a string a text file.
   */
  files: Record<string, string | Buffer>
  /**
   * Names what the program's profile can supply. Account and signature are expected from all of
   * them and need no entry.
   */
  has: ('rule' | 'tag')[]
}

/**
 * Uses the kind as the key, so the server configurations below are bound to "Mail". The type has
 * no "MailClient." prefix here, which the reader must accept as well.
 */
const emClientConfiguration = (kind: string, TypeValue: object) => [
  kind,
  JSON.stringify({ Type: `${kind}AccountConfiguration`, TypeValue }),
]

/**
 * Membership in this list makes install report the platform as darwin. Some profiles leave out
 * optional parts on purpose: the em-client rules table has nothing but code, so name, state and
 * order must come from defaults, and its snippet names the account by address instead of by key.
 */
const ON_MAC: Program[] = [
  {
    client: 'apple-mail',
    folder: 'Library/Mail/V2/MailData',
    files: {
      'Accounts.plist': plist([{ EmailAddress: EMAIL, Hostname: IMAP, SMTPHostname: SMTP }]),
      'SyncedRules.plist': plist([{ Criteria: [{ Header: 'Subject', Expression: 'bill' }], MarkRead: true }]),
      'Signatures/AllSignatures.plist': plist([{ SignatureUniqueId: 's' }], 'XML'),
      'Signatures/s.mailsignature': `Mime-Version: 1.0\n\n${SIGNATURE}`,
    },
    has: ['rule'],
  },
  {
    client: 'outlook',
    folder: 'Library/Group Containers/UBF8T346G9.Office/Outlook/Outlook 15 Profiles/Main Profile',
    files: {
      'ProfilePreferences.plist': plist({ SortedAccounts: [`${EMAIL}_Exchange_Direct`] }),
      'Data/Signatures/s.html': SIGNATURE,
      'Data/Categories/c.olk15Category': Buffer.concat([Buffer.alloc(118), Buffer.from('Work\0', 'utf16le')]),
    },
    has: ['tag'],
  },
  {
    client: 'em-client',
    folder: 'Library/Application Support/eM Client',
    files: {
      'accounts.dat': sqliteFile({
        'AccountsJson (key, value)': [
          emClientConfiguration('Mail', { EmailAddress: EMAIL }),
          emClientConfiguration('Imap', { BindingConfigurationUID: 'Mail', Host: IMAP }),
          emClientConfiguration('Smtp', { BindingConfigurationUID: 'Mail', Host: SMTP }),
        ],
      }),
      'rules.dat': sqliteFile({
        'Rules (code)': [[String.raw`if header :contains "subject" "bill" { addflag "\\Seen"; }`]],
      }),
      'snippets.dat': sqliteFile({
        'Snippets (id, uniqueId, type, name, body, account)': [[1, 's', 0, 'Ann', SIGNATURE, EMAIL]],
      }),
      'categories.dat': sqliteFile({
        'Categories (id, uniqueId, name, color, priority)': [[1, 'c', 'Work', 9, 0]],
      }),
    },
    has: ['rule', 'tag'],
  },
  {
    client: 'mailbird',
    folder: '.local/share/MailbirdNext',
    files: {
      'Store/Store.db': sqliteFile({
        [`Accounts (Id, Outgoing_Email, Outgoing_Name,
           Incoming_ServerHost, Incoming_ServerPort, Incoming_ServerProtocol, Incoming_Username,
           Outgoing_ServerHost, Outgoing_ServerPort, Outgoing_ServerProtocol, Outgoing_Username)`]: [
          [1, EMAIL, '', IMAP, 993, 1, '', SMTP, 465, 1, ''],
        ],
        'Signatures (Id, Label, Body)': [[1, 'Ann', SIGNATURE]],
        'Filters (Id, AccountId, Label)': [[1, null, 'Bills']],
        'FilterConditions (FilterId, Type, Value)': [[1, 0, 'bill']],
        'FilterActions (FilterId, Type, Value)': [[1, 2, null]],
      }),
    },
    has: ['rule'],
  },
  {
    client: 'spark',
    folder: 'Library/Application Support/Spark Desktop/core-data',
    files: {
      'messages.sqlite': sqliteFile({
        'accounts (pk, accountType, ownerFullName, orderNumber, additionalInfo)': [
          [1, 5, '', 0, JSON.stringify({ accountAddress: EMAIL, mailServer: IMAP, smtpServer: SMTP })],
        ],
      }),
      'settings.sqlite': sqliteFile({
        'settings (pk, itemGroup, itemKey, itemValue)': [
          [1, 'SignaturesSettingsItemsGroup', 's', JSON.stringify({ htmlContent: SIGNATURE })],
        ],
      }),
    },
    has: [],
  },
  {
    client: 'airmail',
    folder:
      'Library/Group Containers/2E337YPCZY.airmail/Library/Application Support/it.bloop.airmail2/Airmail',
    files: {
      'General/Accounts.db': sqliteFile({
        'Accounts (idx, mail, aliases, infox, signatures)': [
          [
            1,
            EMAIL,
            null,
            keyedArchive({ provider: { rServer: IMAP, sServer: SMTP } }),
            keyedArchive([{ html: SIGNATURE }]),
          ],
        ],
      }),
      'General/Local/Local.db': sqliteFile({
        'Rule (idx, name, infox)': [
          [
            1,
            'Bills',
            keyedArchive({
              enabled: true,
              conditionControllerx: { datax: [{ clause: 4, option: 1, optionText: 'bill' }] },
              actionControllerx: { datax: [{ actionType: 20 }] },
            }),
          ],
        ],
      }),
    },
    has: ['rule'],
  },
  {
    client: 'mailmate',
    folder: 'Library/Application Support/MailMate',
    files: {
      'Sources.plist': `{ sources = ({ serverURL = 'imap://${EMAIL}@${IMAP}'; smtp = 'smtp://-@${SMTP}'; }); }`,
      'Signatures.plist': `{ signatures = ({ string = 'Ann Lee'; }); }`,
      'Tags.plist': '{ tags = ({ displayName = Work; }); }',
      'Mailboxes.plist': String.raw`{ mailboxes = ({ uuid = INBOX; rules = ({ filter = 'subject ~ bill';
        actions = ({ type = changeFlags; enable = ('\Seen'); }); }); }); }`,
    },
    has: ['rule', 'tag'],
  },
]

/**
 * These run on the platform of the host. The evolution account is spread over three source files,
 * linked by IdentityUid=i and TransportUid=t. Its tag appears only in the label action of a second
 * rule; that rule has no condition and must not turn up among the imported ones.
 */
const ON_LINUX: Program[] = [
  {
    client: 'mailspring',
    folder: '.config/Mailspring',
    files: {
      'config.json': JSON.stringify({
        '*': {
          accounts: [{ emailAddress: EMAIL, settings: { imap_host: IMAP, smtp_host: SMTP } }],
          signatures: { s: { body: SIGNATURE } },
        },
      }),
    },
    has: [],
  },
  {
    client: 'evolution',
    folder: '.config/evolution',
    files: {
      'sources/a.source': `[Mail Account]\nBackendName=imapx\nIdentityUid=i\n[Authentication]\nHost=${IMAP}`,
      'sources/i.source': `[Mail Identity]\nAddress=${EMAIL}\n[Mail Submission]\nTransportUid=t`,
      'sources/t.source': `[Mail Transport]\nBackendName=smtp\n[Authentication]\nHost=${SMTP}`,
      'sources/s.source': '[Mail Signature]',
      'signatures/s': 'Ann Lee',
      'mail/filters.xml': `<filteroptions><ruleset>
        <rule><partset><part name="subject"><value name="subject-type" value="contains"/>
          <value name="subject" type="string"><string>bill</string></value></part></partset>
          <actionset><part name="set-status"><value name="flag" value="Seen"/></part></actionset></rule>
        <rule><actionset><part name="label"><value name="label" value="work"/></part></actionset></rule>
      </ruleset></filteroptions>`,
    },
    has: ['rule', 'tag'],
  },
  {
    client: 'claws-mail',
    folder: '.claws-mail',
    files: {
      accountrc: `[Account: 1]\nprotocol=1\naddress=${EMAIL}\nreceive_server=${IMAP}\nsmtp_server=${SMTP}\nsignature_path=.claws-mail/signature`,
      signature: 'Ann Lee',
      tagsrc: '1\tWork',
      matcherrc: '[filtering]\nsubject matchcase "bill" mark_as_read',
    },
    has: ['rule', 'tag'],
  },
  {
    client: 'geary',
    folder: '.config/geary',
    files: {
      'account_01/geary.ini': `[Account]\nsender_mailboxes=${EMAIL};\nsignature=Ann Lee\n[Incoming]\nhost=${IMAP}\n[Outgoing]\nhost=${SMTP}`,
    },
    has: [],
  },
  {
    client: 'kmail',
    folder: '.config',
    files: {
      akonadi_imap_resource_0rc: `[network]\nImapServer=${IMAP}`,
      emailidentities: `[Identity #0]\nEmail Address=${EMAIL}\nSignature Enabled=true\nInline Signature=Ann Lee`,
      mailtransports: `[Transport 1]\nhost=${SMTP}`,
      akonadi_mailfilter_agentrc:
        '[Filter #0]\naction-args-0=R\naction-name-0=set status\nactions=1\ncontentsA=bill\nfieldA=Subject\nfuncA=contains\nrules=1',
    },
    has: ['rule'],
  },
]

/** Writes the profile and returns its path as the detector offers it. */
function install(t: TestContext, program: Program): string {
  const { client, folder, files } = program
  // Prefixes each file with the program's folder, since folderWith is given paths relative to the
  // home it creates.
  const home = folderWith(
    t,
    Object.fromEntries(Object.entries(files).map(([name, content]) => [join(folder, name), content])),
  )
  // Has to happen before detection, which looks below the home folder. The XDG variables are
  // emptied so that settings of the machine running the tests do not lead the search elsewhere.
  // Nothing resets them afterwards; the next install overwrites them.
  Object.assign(process.env, { HOME: home, XDG_CONFIG_HOME: '', XDG_DATA_HOME: '' })
  // A mock made through the test context is undone when the test ends, so the Linux programs that
  // follow see the real platform again.
  if (ON_MAC.some(onMac => onMac.client === client)) t.mock.property(process, 'platform', 'darwin')
  // Apple Mail is only looked for where the program itself is installed.
  if (client === 'apple-mail') return join(home, folder)
  // If nothing is detected, profile is undefined and the assertion fails, so the path is read only
  // from a profile that was found and is ready.
  const [profile] = detectClient(client).profiles
  assert.equal(profile?.dataState, 'ready')
  return profile.path
}

/**
 * Gives the first column of each row as a plain list. It reads the app's shared connection, so the
 * test database must be open by then.
 */
const column = (sql: string) => db.prepare(sql).pluck().all()
const ids = (items: { id: string }[]) => items.map(({ id }) => id)

/**
 * Scans first to learn the ids, then imports with all of them selected. The exception is picked by
 * rule name, because ids are formed by each reader and a test cannot know them in advance. Without
 * exceptRule no rule is held back, as no name equals undefined.
 */
async function importEverything(client: ClientId, path: string, exceptRule?: string): Promise<void> {
  const scan = await scanProfile(client, path)
  await executeMigration(client, path, {
    importAccounts: true,
    importRules: true,
    importSignatures: true,
    importTags: true,
    selectedAccountIds: ids(scan.accounts),
    selectedRuleIds: ids(scan.rules.filter(({ name }) => name !== exceptRule)),
    selectedSignatureIds: ids(scan.signatures),
    selectedTagIds: ids(scan.tags),
    skipOAuthAccounts: false,
    skipIncompatibleRules: false,
  })
}

for (const program of [...ON_MAC, ...ON_LINUX]) {
  const { client, files, has } = program

  test(`${client}: what is found arrives in the app`, async t => {
    // The database opens at once, while the argument is evaluated; only closing it waits for the
    // end of the test.
    t.after(openTestDatabase().close)
    await importEverything(client, install(t, program))
    assert.deepEqual(column('SELECT email_address FROM mail_accounts'), [EMAIL])
    // Several profiles store the bare text "Ann Lee". It has to arrive as the same HTML paragraph
    // that the others already contain.
    assert.deepEqual(column('SELECT content_html FROM signatures'), [SIGNATURE])
    // Programs without tags must leave the table empty, so a tag made up along the way fails here
    // too.
    assert.deepEqual(column('SELECT name FROM tags'), has.includes('tag') ? ['Work'] : [])
    // The list is compared in full, so an extra rule, condition or action fails as well. However a
    // program writes it, by a read mark, a Seen flag or a status, the action must become
    // mark_as_read.
    assert.deepEqual(
      listAutomationRules().map(({ enabled, conditions, actions }) => [
        enabled,
        ...conditions.map(({ field, operator, value }) => `${field} ${operator} ${value}`),
        ...actions.map(({ type }) => type),
      ]),
      has.includes('rule') ? [[true, 'subject contains bill', 'mark_as_read']] : [],
    )
  })

  test(`${client}: no cut file and no pipe fails the scan or takes a rule's condition away`, async t => {
    const path = install(t, program)
    // Keeps the errors that damaged files provoke out of the test output.
    t.mock.method(console, 'error', () => {})
    for (const [name, content] of Object.entries(files)) {
      const file = join(path, name)
      // Cuts close to the start, in the middle and close to the end. Of the seven characters "Ann
      // Lee" these leave 0, 3 and 6; a Buffer is cut by bytes. No database is needed, as the
      // profile is only scanned.
      for (const share of [0.1, 0.5, 0.9]) {
        writeFileSync(file, content.slice(0, Math.floor(content.length * share)))
        const { rules } = await scanProfile(client, path)
        // No rule at all is fine, since undefined differs from an empty list. A first rule with an
        // empty list is not: having lost its conditions, it would apply to every mail.
        assert.notDeepEqual(rules[0]?.conditions, [], name)
      }
      // The file must go first, because mkfifo refuses a path that exists.
      rmSync(file)
      execFileSync('mkfifo', [file])
      // Opening a pipe that nobody writes to blocks, so a reader that does not check the file type
      // would hang here instead of failing.
      await scanProfile(client, path)
      // Writing to the pipe would block just the same, so it is removed before the content is put
      // back. The next file is then damaged in an otherwise whole profile.
      rmSync(file)
      writeFileSync(file, content)
    }
  })
}

/** A rule that only keeps the mails of friends from the next one, which deletes offers. */
const GUARDED_RULES: Partial<Record<ClientId, [file: string, content: string | Buffer]>> = {
  'apple-mail': [
    'SyncedRules.plist',
    plist([
      { Criteria: [{ Header: 'From', Expression: 'friend' }], StopEvaluatingRules: true },
      { Criteria: [{ Header: 'Subject', Expression: 'offer' }], Deletes: true },
    ]),
  ],
  'em-client': [
    'rules.dat',
    sqliteFile({
      'Rules (code)': [
        ['if header :contains "from" "friend" { stop; } else { keep; }'],
        ['if header :contains "subject" "offer" { discard; }'],
      ],
    }),
  ],
  evolution: [
    'mail/filters.xml',
    `<filteroptions><ruleset>
      <rule><partset><part name="sender"><value name="sender-type" value="contains"/>
        <value name="sender" type="string"><string>friend</string></value></part></partset>
        <actionset><part name="stop"/></actionset></rule>
      <rule><partset><part name="subject"><value name="subject-type" value="contains"/>
        <value name="subject" type="string"><string>offer</string></value></part></partset>
        <actionset><part name="delete"/></actionset></rule>
    </ruleset></filteroptions>`,
  ],
  'claws-mail': ['matcherrc', '[filtering]\nfrom alike "friend" stop\nsubject match "offer" delete'],
  kmail: [
    'akonadi_mailfilter_agentrc',
    `[Filter #0]\nfieldA=From\nfuncA=contains\ncontentsA=friend\nStopProcessingHere=true\nactions=0\nrules=1
[Filter #1]\naction-name-0=delete\nactions=1\nfieldA=Subject\nfuncA=contains\ncontentsA=offer\nrules=1`,
  ],
}

for (const program of [...ON_MAC, ...ON_LINUX]) {
  // Programs without an entry get an empty list, hence two undefined values, and no test is
  // registered for them.
  const [file, content] = GUARDED_RULES[program.client] ?? []
  if (!file || !content) continue

  test(`${program.client}: a rule that only stops the later ones still keeps its mails from being deleted`, async t => {
    t.after(openTestDatabase().close)
    // The computed key replaces the program's usual rules file and leaves its other files as they
    // are.
    await importEverything(
      program.client,
      install(t, { ...program, files: { ...program.files, [file]: content } }),
    )
    // Only the parts named here are compared. The deleting rule, known by its value "offer", is
    // imported but switched off, although nothing in its profile disables it. If it were active,
    // it could delete offers from friends, which the first rule used to keep from it.
    assert.partialDeepStrictEqual(listAutomationRules(), [
      { enabled: false, conditions: [{ value: 'offer' }] },
    ])
  })
}

test('a rule that the user leaves out no longer keeps its mails from a later one, which comes in switched off', async t => {
  t.after(openTestDatabase().close)
  const program = ON_LINUX.find(({ client }) => client === 'claws-mail')!
  // The first rule has a name, so it can be left out by it, and an action besides stop. Unlike in
  // the tests above, the user's choice removes the guard.
  const matcherrc =
    '[filtering]\nrulename "Friends" from match "friend" mark_as_read stop\nsubject match "offer" delete'
  const path = install(t, { ...program, files: { ...program.files, matcherrc } })
  // The path is scanned in full, and "Friends" is missing only from the selected ids. The import
  // must notice that a stopping rule was left behind.
  await importEverything('claws-mail', path, 'Friends')
  assert.partialDeepStrictEqual(listAutomationRules(), [{ enabled: false, conditions: [{ value: 'offer' }] }])
})
