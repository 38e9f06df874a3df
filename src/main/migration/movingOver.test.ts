/*
 * Runs the move from other mail programs against throwaway profiles, hand-built accounts and
 * rules, and local mail servers. Most tests write a profile under a fresh home folder, scan it,
 * import what the scan found and read the result back from the database; others call a single
 * importer, mapper or detector directly. One mail world and its database serve the whole run, so
 * accounts, rules and tags of earlier tests are still there later. That is why many checks look at
 * the last rule added, or use addresses and message ids of their own.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import fs, { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { after, mock, test } from 'node:test'
import { createOrUpdate as saveCredentials } from '#main/accounts/saveCredentials.ts'
import { listAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { missingMailboxRefsByRule } from '#main/automation/store/folderReferences.ts'
import { hasSyncedSinceStart, syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { createOrUpdate } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { createOrUpdateMailbox } from '#main/localCopy/folders/MailboxDAO.ts'
import { mailboxSwitchedAt } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { savedSearchRequests } from '#main/search/saved/savedSearches.ts'
import { editTag } from '#main/tags/catalogue/tagEditing.ts'
import { hideTags } from '#main/tags/catalogue/tagHiding.ts'
import { opener } from '#platform/opener.ts'
import type { RequestEvent } from '#platform/types.ts'
import { NOBODY } from '#test/mail/cryptoMail.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { startMailWorld, until } from '#test/syncedAccount.ts'
import { newTag } from '#test/tagging.ts'
import { writeThunderbirdProfile } from '#test/thunderbirdProfile.ts'
import { testMigrationAccounts } from './accountTests.ts'
import { detectAllClients } from './detection/ClientDetector.ts'
import { checkFdaResumeAfterRestart, fullDiskAccessRequests } from './fullDiskAccess.ts'
import { importAccount } from './importers/AccountImport.ts'
import { resolveImportedRuleFolder } from './importers/ImportedRuleFolderTargets.ts'
import { cancelMailImport, importMailFolders } from './importers/MailFolderImport.ts'
import { importRule } from './importers/RuleImport.ts'
import { importTag } from './importers/TagImport.ts'
import { NO_COLOR, type ParsedAccount, type ParsedRule } from './importModel.ts'
import { importRequests } from './importRequests.ts'
import type { MigrationOptions } from './importResults.ts'
import { executeMigration, scanProfile } from './MigrationManager.ts'
import { mapRule } from './mapping/RuleMapper.ts'
import { parseFilterRulesFile } from './thunderbird/ThunderbirdFilterSyntax.ts'
import { noteUnfinishedImport } from './unfinishedImport.ts'

/**
 * Awaited at module level, because `imap` below needs the port of the running server before the
 * first test is registered. `after` closes the world once the tests are through.
 */
const world = await startMailWorld()
after(world.close)
/**
 * The request handlers are called as plain functions. A field that one of them read from this
 * event would be undefined.
 */
const event = {} as RequestEvent
const USER = 'user60@example.test'
/**
 * Spread into incoming and outgoing servers alike. Tests change single fields, such as `port: 1`,
 * to get a server that fails in one particular way.
 */
const imap = {
  hostname: '127.0.0.1',
  port: (await world.server()).port,
  security: 'none',
  username: USER,
} as const

/**
 * Makes a new folder inside the database folder and points HOME at it, so that a search for
 * profiles sees these files and not those of the machine. XDG_CONFIG_HOME is emptied for the same
 * reason. The keys of `files` are paths relative to the home; parent folders are created as
 * needed. HOME is not set back, so a test that depends on it calls this first.
 */
function newHome(files: Record<string, string> = {}): string {
  const home = mkdtempSync(join(world.database.folder, 'home-'))
  Object.assign(process.env, { HOME: home, XDG_CONFIG_HOME: '' })
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(home, name)), { recursive: true })
    writeFileSync(join(home, name), content)
  }
  return home
}

/**
 * Goes through the request handler, which also checks the path: a folder that is no known profile
 * is rejected. The home has to be set up before the call.
 */
const scan = (path: string) => importRequests['migration:scan-profile'](event, 'thunderbird', path)
/**
 * `pluck` keeps the first column of each row, so queries that check two values join them into one
 * string with `||`.
 */
const column = (sql: string) => db.prepare(sql).pluck().all()

// Three imports of one profile follow each other here: with the right password, without any, and
// with a mistyped one that failed its test. The preferences point the account at the test server,
// so that it can really sync.
test('a Thunderbird profile comes over whole, stays unchanged, and a second import keeps the password', async () => {
  const profile = writeThunderbirdProfile(newHome(), {
    'mail.server.server1.realhostname': imap.hostname,
    'mail.server.server1.port': imap.port,
    'mail.server.server1.socketType': 0,
    'mail.server.server1.realuserName': USER,
  })
  // Path, size and modification time of every entry in the profile. A file that was added, removed
  // or rewritten changes this text, which is compared once more after the third import.
  const listing = () => execFileSync('find', [profile, '-printf', '%p %s %T@\n'], { encoding: 'utf8' })
  const before = listing()
  const found = await scan(profile)
  // The readers' raw data stays behind the request handler and must not reach its caller.
  assert.doesNotMatch(JSON.stringify(found), /rawData/)
  // Falls back to an empty list because a scan result may come without `mailFolders`.
  const ids = (items: { id: string }[] = []) => items.map(({ id }) => id)
  // Selects everything the scan found. Passwords are left out, so that each import below can add
  // its own or none.
  const options = {
    importAccounts: true,
    importRules: true,
    importSignatures: true,
    importTags: true,
    selectedAccountIds: ids(found.accounts),
    selectedRuleIds: ids(found.rules),
    selectedSignatureIds: ids(found.signatures),
    selectedTagIds: ids(found.tags),
    selectedMailFolderIds: ids(found.mailFolders),
    skipOAuthAccounts: false,
    skipIncompatibleRules: false,
  }
  // Passwords are keyed by the id the account has in the scan, `account1`, not by its address.
  const { summary, accounts, rules } = await executeMigration('thunderbird', profile, {
    ...options,
    accountPasswords: { account1: 'secret' },
  })
  // A partial comparison: fields of the summary that are not listed here may have any value.
  assert.partialDeepStrictEqual(summary, {
    accountsImported: 1,
    rulesImported: 3,
    rulesSkipped: 1,
    signaturesUnassigned: 0,
    mailsImported: 1,
    mailsDeleted: 1,
  })
  // The third imported rule has to say why it rests: switched on, it would match more than it did
  // before.
  assert.ok(rules[2]!.notes.some(({ code }) => code === 'rule-disabled-widened'))
  assert.deepEqual(accounts[0]!.aliases, ['garden@example.test'])
  // The join over `default_signature_id` proves two things at once: the signature was stored, and
  // it became the account's default. Its plain text `Alice <3` has to arrive escaped as HTML.
  assert.deepEqual(
    column('SELECT content_html FROM signatures s JOIN mail_accounts a ON a.default_signature_id = s.id'),
    ['<p>Alice &lt;3</p>'],
  )
  assert.deepEqual(
    column("SELECT name || ' ' || color_hex FROM tags JOIN mail_tag_metadata ON tag_id = tags.id"),
    ['Urgent ff0000'],
  )

  const accountId = accounts[0]!.createdAccountId!
  // Waits for the first sync after the import, then runs another to its end, so that the server's
  // folders are known here before the rules' folder references are checked.
  await until(() => hasSyncedSinceStart(accountId), 20_000)
  assert.ok(await syncWhenFree([accountId], {}, { immediate: true }))
  // The account a rule was bound to comes back as one more condition, `mail_account`, and the
  // folder as a mailbox id of the new account.
  assert.partialDeepStrictEqual(listAutomationRules(), [
    {
      name: 'Bills',
      enabled: true,
      conditions: [{ value: 'bill (paid)' }, { field: 'mail_account', value: accountId }],
      actions: [{ value: formatMailboxId('Archive', accountId) }, { type: 'add_tag' }],
    },
    { name: 'Keep', enabled: true },
    { name: 'Known people', enabled: false },
  ])
  // Empty means that no rule points at a folder that does not exist here.
  assert.deepEqual([...missingMailboxRefsByRule(listAutomationRules())], [])

  // Without a password the second import has to find the same account again, and the one mail
  // counts as a duplicate instead of being stored twice.
  const again = await executeMigration('thunderbird', profile, options)
  assert.partialDeepStrictEqual(again, {
    accounts: [{ createdAccountId: accountId }],
    summary: { mailsImported: 0, mailsDuplicate: 1 },
  })
  // This password comes with its account listed as failed, so it must not replace the stored one,
  // which works.
  await executeMigration('thunderbird', profile, {
    ...options,
    accountPasswords: { account1: 'mistyped' },
    failedAccountIds: ['account1'],
  })
  assert.equal(getStoredCredentialsForMailAccount(accountId)?.incoming_password, 'secret')
  // Still three rules and one signature after three imports: repeating an import adds no copies.
  assert.equal(listAutomationRules().length, 3)
  assert.equal(column('SELECT id FROM signatures').length, 1)
  assert.equal(listing(), before)
})

// A rule has one match mode for all its conditions. Under `any`, the account as a further
// condition would let every mail of that account match; without it, the rule would reach into
// other accounts. Neither equals the original, so the rule is stored switched off.
test("an account's rule for any of several conditions rests, as it would take the next account's mail, too", () => {
  const conditions = ['Ann', 'Bob'].map(value => ({ field: 'from', operator: 'contains', value }))
  const origin = {
    sourceClient: 'thunderbird',
    id: '',
    name: 'Family',
    account: { address: 'alice@example.test' },
  } as const
  const actions = [{ type: 'move', value: 'Family' }]
  // The last argument collects guards lost by earlier rules. A fresh list keeps other tests' rules
  // out of this result.
  importRule({ ...origin, enabled: true, matchMode: 'any', conditions, actions }, false, [])
  assert.partialDeepStrictEqual(listAutomationRules().at(-1), { name: 'Family', enabled: false })
})

// `Archives` and `Archive` are near enough in name to be merged by mistake. Both have to survive
// as folders, and a rule that files into the first must not end up in the second.
test("the archive of the other program and a folder of the user's own that is called so here stay two", async () => {
  const profile = writeThunderbirdProfile(newHome())
  const letter = (id: string) =>
    `From - Sun Oct  4 08:05:09 2020\nMessage-ID: <${id}@both>\nSubject: ${id}\n\nHi\n`
  for (const name of ['Archives', 'Archive'])
    writeFileSync(join(profile, 'Mail/Local Folders', name), letter(name))
  // Replaces the profile's filters with a single one whose target is written as a URL, with the
  // space in `Local Folders` as %20.
  writeFileSync(
    join(profile, 'ImapMail/imap.example.test/msgFilterRules.dat'),
    'name="Old"\nenabled="yes"\ntype="17"\naction="Move to folder"\nactionValue="mailbox://nobody@Local%20Folders/Archives"\ncondition="AND (subject,contains,old)"\n',
  )
  const { accounts, rules, mailFolders = [] } = await scan(profile)
  // The cast allows options that lack the switches this test has no use for.
  await executeMigration('thunderbird', profile, {
    importAccounts: true,
    selectedAccountIds: accounts.map(({ id }) => id),
    accountPasswords: { account1: 'secret' },
    importRules: true,
    selectedRuleIds: rules.map(({ id }) => id),
    selectedMailFolderIds: mailFolders.map(({ id }) => id),
  } as unknown as MigrationOptions)
  assert.deepEqual(
    column(
      "SELECT path || ' ' || subject FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id WHERE message_id LIKE '%@both%' ORDER BY 1",
    ),
    ['Archive Archive', 'Archives Archives'],
  )
  // The mailbox id ends with the folder's path. The hyphen in the pattern and the end anchor rule
  // out the folder `Archive`.
  assert.match(String(listAutomationRules().at(-1)!.actions[0]!.value), /-Archives$/)
})

test('the scan names a folder of old mail that the disk refuses to list', async () => {
  const profile = writeThunderbirdProfile(newHome())
  // Keeps the real function before it is replaced, so that the mock can pass on every call that
  // does not concern `Family.sbd`.
  const list = fs.readdirSync as (...args: unknown[]) => unknown
  const refusing = mock.method(fs, 'readdirSync', (...args: unknown[]) => {
    if (String(args[0]).includes('Family.sbd')) throw new Error('EIO: i/o error')
    return list(...args)
  })
  // Modules that import `readdirSync` by name hold a binding that does not follow a change to the
  // `fs` object. This call carries the mock over to them.
  syncBuiltinESMExports()
  const { mailFolders, warnings } = await scan(profile)
  refusing.mock.restore()
  // Needed a second time after the restore; otherwise named imports would keep the refusing
  // function in later tests.
  syncBuiltinESMExports()
  // The scan itself does not fail: the folder list is empty, and the warning carries both the path
  // and the disk's own message.
  assert.deepEqual(mailFolders, [])
  assert.match(warnings.join(), /Failed to read .*Family\.sbd.*i\/o error/)
})

// After a move, the absolute paths in the preferences point nowhere, while those relative to the
// profile, written with `[ProfD]`, still hold. Here `../../New disk` leads from the profile up to
// the home folder.
test('filters, signature and outgoing server are found where a moved Thunderbird profile has them', async () => {
  const home = newHome({
    'New disk/Post/msgFilterRules.dat':
      'name="Any"\nenabled="yes"\naction="Move to folder"\nactionValue="imap://ann@old.example.test/Bills%20%26%20more"\ncondition="OR (subject,contains,a) OR (subject,contains,b)"\n',
    'New disk/Ann.txt': 'Ann <3',
  })
  const profile = writeThunderbirdProfile(home, {
    'mail.server.server1.hostname': 'old.example.test',
    'mail.server.server1.userName': 'ann',
    'mail.server.server1.realhostname': 'imap.example.test',
    'mail.server.server1.realuserName': 'ann@example.test',
    'mail.server.server1.directory-rel': '[ProfD]../../New disk/Post',
    'mail.identity.id1.attach_signature': true,
    'mail.identity.id1.sig_file': '/old/disk/Ann.txt',
    'mail.identity.id1.sig_file-rel': '[ProfD]../../New disk/Ann.txt',
    'mail.smtp.defaultserver': '',
    'mail.smtpservers': 'smtp1',
  })
  const { accounts, rules, signatures } = await scan(profile)
  // The default outgoing server is empty in the preferences, so the one listed in
  // `mail.smtpservers` has to be taken.
  assert.equal(accounts[0]!.outgoingServer.hostname, 'smtp.example.test')
  assert.deepEqual(rules[0]!.actions, [
    { type: 'move', value: 'imap://ann%40example.test@imap.example.test/Bills%20%26%20more' },
  ])
  assert.equal(
    signatures.find(({ associatedAccounts }) => associatedAccounts)?.contentHtml,
    '<p>Ann &lt;3</p>',
  )
})

test('a signature brings its pictures along from their files', async () => {
  const home = newHome()
  // Starts with the signature bytes of a PNG file. Latin-1 writes \x89 as one byte, where UTF-8
  // would make two of it and spoil the signature.
  const png = Buffer.from('\x89PNG\r\n\x1a\n picture', 'latin1')
  writeFileSync(join(home, 'logo ü.png'), png)
  // Has the extension of a picture but not its content, so references to it have to stay as they
  // are instead of being embedded.
  writeFileSync(join(home, 'secret.png'), 'no picture')
  const profile = writeThunderbirdProfile(home, {
    'mail.identity.id1.htmlSigFormat': true,
    'mail.identity.id1.htmlSigText': `Ann <img alt='' src="file://${home}/logo%20%C3%BC.png"><img src="${join(home, 'secret.png')}">`,
    'mail.identity.id2.attach_signature': true,
    'mail.identity.id2.sig_file-rel': '[ProfD]sign.html',
  })
  // Relative references count from the folder of the signature file, here the profile.
  // `../../secret.png` therefore leads to the same file in the home folder that the other
  // signature names by its full path.
  writeFileSync(join(profile, 'sign.html'), '<img src="sign.png"><img src="../../secret.png">')
  writeFileSync(join(profile, 'sign.png'), png)
  const { signatures } = await scan(profile)
  const dataUrl = `data:image/png;base64,${png.toString('base64')}`
  assert.partialDeepStrictEqual(signatures, [
    {
      contentHtml: `Ann <img alt='' src="${dataUrl}"><img src="${join(home, 'secret.png')}">`,
      outsideFile: join(home, 'logo ü.png'),
    },
    { contentHtml: `<img src="${dataUrl}"><img src="../../secret.png">` },
  ])
  // The first signature embeds a picture from outside the profile and reports its path in
  // `outsideFile`. This one embeds only `sign.png`, which lies within the profile, so there is
  // nothing to report.
  assert.equal(signatures[1]!.outsideFile, undefined)
})

// Each file prepared here tempts the scan to follow a path it has to leave alone, or to wait for
// ever. The words `hidden`, `Linked` and `Circle` mark what must not appear anywhere in the
// result.
test('a hostile profile leads to no password store or provider token, out of its folders or into a hang', async () => {
  const home = newHome({ 'logins.json': 'hidden', 'outside/Mail': 'From - hidden', id_rsa: 'KEY' })
  const profile = writeThunderbirdProfile(home, {
    'mail.identity.id2.sig_file': join(home, 'signature.txt'),
    'mail.identity.id1.sig_file': join(home, 'id_rsa'),
    'mail.server.server1.realhostname': 'outlook.example.test',
    'mail.server.server1.authMethod': 10,
  })
  // The signature's harmless name leads to `logins.json`, so looking at the name in the
  // preferences is not enough: the target of the link counts.
  symlinkSync(join(home, 'logins.json'), join(home, 'signature.txt'))
  const store = join(profile, 'Mail/Local Folders')
  // A folder that contains itself. A walk that followed the link would go round in circles.
  symlinkSync(store, join(store, 'Circle.sbd'))
  symlinkSync(join(home, 'outside/Mail'), join(store, 'Linked'))
  const filters = join(profile, 'ImapMail/imap.example.test/msgFilterRules.dat')
  // `mkfifo` fails where a file already exists, so the filter file goes first. Opening a pipe that
  // nobody writes to blocks the reader, which is why the scan has to recognise it and answer with
  // a warning.
  rmSync(filters)
  execFileSync('mkfifo', [filters])

  const found = await scan(profile)
  assert.doesNotMatch(JSON.stringify(found), /hidden|Linked|Circle|microsoft/)
  // The text of a file outside the profile does come along, but with its path in `outsideFile`, so
  // that it can be shown before anything is taken over.
  const key = found.signatures.find(({ contentHtml }) => contentHtml.includes('KEY'))
  assert.equal(key?.outsideFile, join(home, 'id_rsa'), 'the wizard leaves it to the user')
  assert.match(found.warnings.join(), /Failed to parse filter rules/)
  await assert.rejects(scan(join(home, 'outside')), /Unknown migration profile path/)
})

// Dropping a condition has opposite effects by match mode. `subject contains a` and an unknown
// one, joined by `all`, would match more mail once the unknown one is gone, so the rule rests.
// Joined by `any`, it matches less and may stay on.
test('no rule comes in switched on with a wider meaning than it had', () => {
  const subject = { field: 'subject', operator: 'contains', value: 'a' }
  const unknown = { field: 'junk percent', operator: 'is', value: '1' }
  const cases: [Partial<ParsedRule>, isEnabled: boolean][] = [
    [{ conditions: [subject, unknown] }, false],
    [{ conditions: [subject, unknown], matchMode: 'any' }, true],
    [{ conditions: [subject, { field: 'size', operator: 'is greater than', value: 'large' }] }, false],
    [{ conditions: [subject, { field: 'age in days', operator: 'is greater than', value: '9' }] }, false],
    [{ conditions: [subject, { field: 'all addresses', operator: 'contains', value: 'b' }] }, false],
    [{ conditions: [subject, subject], matchMode: 'any', account: { address: 'a@example.org' } }, false],
    [{ conditions: [subject], runsOnNewMail: false }, false],
    [
      {
        conditions: parseFilterRulesFile('name="Cut"\ncondition="AND (subject,contains,a) AN')[0]!.conditions,
      },
      false,
    ],
  ]
  for (const [changes, isEnabled] of cases) {
    // The basic rule deletes, the action with which a wider meaning would do the most harm.
    // `changes` is spread last and so replaces the defaults.
    const source: ParsedRule = {
      sourceClient: 'thunderbird',
      id: '',
      name: '',
      enabled: true,
      matchMode: 'all',
      conditions: [],
      actions: [{ type: 'delete' }],
      ...changes,
    }
    // The account is resolved in every case, so a rule bound to one does not rest merely because
    // its account is missing.
    assert.equal(
      mapRule(source, { resolveBoundAccount: () => 1 }).rule.enabled,
      isEnabled,
      JSON.stringify(changes),
    )
  }
})

// The order of the filters matters. `Friends` stops later ones for people in an address book, but
// is not imported as a rule. `Offers` stands before it and stays on; `Newsletters` stands after it
// and would now delete friends' mail as well, so it comes in switched off.
test('no rule deletes what an earlier one kept from it in the other program', () => {
  const filters = parseFilterRulesFile(`name="Boss"
action="Move to folder"
actionValue="mailbox://nobody@Local%20Folders/Boss"
condition="AND (from,contains,boss)"
name="Offers"
action="Delete"
condition="AND (subject,contains,offer)"
name="Friends"
action="Stop execution"
condition="AND (from,is in ab,jsaddrbook://abook.sqlite)"
name="Newsletters"
action="Delete"
condition="AND (subject,contains,newsletter)"`)
  // One list for the whole loop: a guard that gets lost is remembered for the rules after it, so
  // they have to be imported in their original order.
  const lostGuards: ParsedRule[] = []
  for (const filter of filters)
    importRule({ ...filter, id: '', sourceClient: 'thunderbird' }, false, lostGuards)
  // `Boss` gets `stopProcessing`, so that a mail from the boss about an offer is moved and not
  // deleted by the next rule.
  assert.partialDeepStrictEqual(listAutomationRules().slice(-3), [
    { name: 'Boss', enabled: true, stopProcessing: true },
    { name: 'Offers', enabled: true },
    { name: 'Newsletters', enabled: false },
  ])
})

// An IMAP keyword cannot contain a space, so `To Do` has to be stored under some other keyword.
// The rule still names the tag as the other program did and has to end up with the tag's id.
test('a rule finds its tag also by a name that no mail could carry as a keyword', async () => {
  const origin = { sourceClient: 'claws-mail', id: '', name: 'To Do' } as const
  const { createdTagId } = await importTag({ ...origin, color: NO_COLOR, rawData: { colorUnknown: true } })
  const conditions = [{ field: 'subject', operator: 'contains', value: 'please' }]
  const actions = [{ type: 'add_tag', value: 'To Do' }]
  importRule({ ...origin, enabled: true, matchMode: 'all', conditions, actions }, false, [])
  assert.partialDeepStrictEqual(listAutomationRules().at(-1), { actions: [{ value: createdTagId }] })
})

// The tag is recognised even after the user has renamed or hidden it here, so a repeated import
// creates no second one.
test('a tag that is imported again is the one that searches, smart folders and rules name', async () => {
  const errands = { sourceClient: 'thunderbird', id: '', name: 'Errands', color: '112233' } as const
  const importAgain = async () =>
    (await importTag({ ...errands, rawData: { tagKey: 'errands' } })).createdTagId!
  const tagId = await importAgain()
  // A newer tag in between, so that the id of the latest tag is not the expected answer by chance.
  newTag('Younger')
  const criteria = { tagName: 'Errands' }
  const search = savedSearchRequests['saved-searches:create'](NOBODY, { name: 'Open', criteria })
  await editTag(tagId, 'Shopping', '112233')
  assert.equal(await importAgain(), tagId)
  assert.deepEqual(savedSearchRequests['saved-searches:get'](NOBODY, search.id)!.criteria.tagName, 'Errands')
  hideTags([tagId])
  assert.equal(await importAgain(), tagId)
})

test("a rule that filed into a POP account's folder does not take the IMAP account's of that name", () => {
  const folder = 'pop.example.test/Archive'
  assert.deepEqual(resolveImportedRuleFolder(`mailbox://ann@${folder}`, { accountId: 1 }), {
    value: folder,
    note: { code: 'action-folder-unresolved', folder },
  })
})

test("a rule files into its account's folder also when the other program names the server otherwise", () => {
  const { id } = createOrUpdate({ name: 'Eva', email_address: 'eva@example.test' })
  // Imports a rule bound to Eva's account whose target folder lies on the given server, and
  // returns the target it was stored with.
  const fileInto = (server: string) => {
    const rule = {
      ...parseFilterRulesFile(
        `name="${server}"\naction="Move to folder"\nactionValue="imap://eva@${server}/Work"\ncondition="AND (subject,contains,a)"`,
      )[0]!,
      sourceClient: 'thunderbird',
      id: '',
      account: { address: 'eva@example.test', server: { host: 'mail.example.test', username: 'eva' } },
    } as const
    importRule(rule, false, [])
    return listAutomationRules().at(-1)!.actions[0]!.value
  }
  // The server in the address is the one the rule's account has in the other program, so the
  // folder becomes a mailbox id of Eva's account here. In the second call the two differ, and just
  // the bare path `Work` is kept.
  assert.equal(fileInto('mail.example.test'), formatMailboxId('Work', id))
  assert.equal(fileInto('other.example.test'), 'Work')
})

test("a provider's token goes to no other company's outgoing server", () => {
  const server = { port: 465, security: 'ssl', username: 'relay login' } as const
  // The host name serves as account id, too, so that the tokens are found under the same key.
  const outgoingAfter = (hostname: string) => {
    const account: ParsedAccount = {
      sourceClient: 'thunderbird',
      id: hostname,
      email: 'ann@example.org',
      displayName: '',
      incomingServer: { ...server, type: 'imap', hostname: 'outlook.office365.com', username: 'ann' },
      outgoingServer: { ...server, hostname },
      isOAuth: true,
      oauthProvider: 'microsoft',
    }
    const tokens = { access_token: 'a', refresh_token: 'r', expires_at: 0, client_id: 'c' }
    const options = { accountOAuthTokens: { [hostname]: tokens } } as unknown as MigrationOptions
    const { createdAccountId } = importAccount(account, options)
    const stored = getStoredCredentialsForMailAccount(createdAccountId!)!
    return [stored.outgoing_server, stored.outgoing_port, stored.outgoing_username].join(' ')
  }
  // A relay of some other company is replaced by the provider's own server, with the login of the
  // incoming one. The provider's own second host name may stay, with its port and login.
  assert.equal(outgoingAfter('smtp.relay.example'), 'smtp.office365.com 587 ann')
  assert.equal(outgoingAfter('smtp-mail.outlook.com'), 'smtp-mail.outlook.com 465 relay login')
})

test('programs are found at the places of each system', () => {
  const ini = '[Profile0]\nName=p\nIsRelative=1\nPath=p\n'
  // The first 16 bytes of every SQLite database file, the closing zero byte included.
  const sqlite = 'SQLite format 3\0'
  // Files for three systems share one home. The `platform` argument alone decides which of these
  // places are searched.
  const home = newHome({
    '.claws-mail/accountrc': 'protocol=1\n',
    '.config/evolution/mail/filters.xml': '<rule>',
    '.config/geary/other': '',
    '.mozilla/seamonkey/profiles.ini': ini,
    '.mozilla/seamonkey/p/prefs.js': '',
    'Library/Thunderbird/profiles.ini': ini,
    'Library/Thunderbird/p/prefs.js': '',
    'Library/Application Support/Spark Desktop/core-data/messages.sqlite': sqlite,
    'AppData/Roaming/eM Client/accounts.dat': sqlite,
    'AppData/Local/Mailbird/other': '',
  })
  // The empty `env` keeps variables of the machine from adding further places.
  const foundOn = (platform: string) =>
    detectAllClients({ platform, home, env: {} }).flatMap(({ profiles }) =>
      profiles.map(({ client, dataState }) => `${client} ${dataState}`),
    )
  // An exact list: `rules-only` for a program with nothing but filters, `no-data` for a folder
  // without anything to read. The comparison for macOS below is partial and allows more entries.
  assert.deepEqual(foundOn('linux'), ['evolution rules-only', 'claws-mail ready', 'geary no-data'])
  assert.partialDeepStrictEqual(foundOn('darwin'), ['thunderbird ready', 'spark ready'])
  assert.deepEqual(foundOn('win32'), ['em-client ready', 'mailbird no-data'])
})

test('the connection test names what is wrong with each server', async t => {
  // The outgoing server wants another password than the incoming one, and it offers no TLS, which
  // the STARTTLS case below relies on.
  const smtp = await startSmtpServer({ users: { [USER]: 'other' }, withoutTls: true })
  t.after(() => smtp.stop())
  const account = {
    id: '',
    email: USER,
    password: 'secret',
    incoming: imap,
    outgoing: { ...imap, port: smtp.port },
  }
  // In order: both passwords right; both sign-ins refused; TLS spoken to a plain port and STARTTLS
  // where it is not offered; a port where nothing listens and a host name of one space.
  const results = await testMigrationAccounts([
    { ...account, outgoingPassword: 'other' },
    { ...account, password: 'wrong' },
    {
      ...account,
      incoming: { ...imap, security: 'ssl' },
      outgoing: { ...account.outgoing, security: 'starttls' },
    },
    { ...account, incoming: { ...imap, port: 1 }, outgoing: { ...imap, hostname: ' ' } },
  ])
  // Each server is reduced to `true` or its error code, so that a mix-up of the two sides would
  // show.
  assert.deepEqual(
    results.map(({ incoming, outgoing }) => [incoming, outgoing].map(server => server.ok || server.code)),
    [
      [true, true],
      ['auth-failed', 'auth-failed'],
      ['security-mismatch', 'starttls-unavailable'],
      ['connection-refused', 'no-server'],
    ],
  )
})

test('after Full Disk Access, the next start offers once what has become readable', async t => {
  // MailMate has something to read, Spark has nothing. Mailspring is there as well but was not
  // among the blocked programs, so it must not be offered.
  newHome({
    'Library/Application Support/MailMate/Sources.plist': 'serverURL',
    'Library/Application Support/Mailspring/config.json': '',
  })
  t.mock.property(process, 'platform', 'darwin')
  // Stands in for the system's opener, so that no settings window appears and the address can be
  // checked.
  const open = mock.method(opener, 'openExternal', async () => {})
  assert.equal(await fullDiskAccessRequests['migration:open-full-disk-access-settings'](), true)
  assert.match(String(open.mock.calls[0]!.arguments[0]), /Privacy_AllFiles$/)

  const takeHint = fullDiskAccessRequests['migration:get-pending-fda-resume']
  // Stores the request as if it had been made `ageMs` ago, then does what happens at a start and
  // takes the hint.
  const hintAfter = (ageMs: number) => {
    world.database.settings.set('migration.fdaPrompt', {
      requestedAt: Date.now() - ageMs,
      blockedClients: ['mailmate', 'spark'],
    })
    checkFdaResumeAfterRestart()
    return takeHint()
  }
  // A request from 25 hours ago is too old to be taken up again; one made just now is answered
  // with those programs that can be read by now.
  assert.equal(hintAfter(25 * 3_600_000), null)
  assert.deepEqual(hintAfter(0), { clients: ['mailmate'] })
  // Another start without a new request: the hint was used up and does not come back.
  checkFdaResumeAfterRestart()
  assert.equal(takeHint(), null)
})

test('two mailboxes with one address on one server stay two accounts', () => {
  // Address, server and scan id are the same in each call; the login name is all that differs.
  const bring = (username: string) => {
    const server = { ...imap, username }
    const source = {
      sourceClient: 'geary',
      id: 'a',
      email: 'club@example.test',
      displayName: 'Club',
      incomingServer: { ...server, type: 'imap' },
      outgoingServer: server,
    } as const
    const options = { accountPasswords: { a: 'secret' } } as unknown as MigrationOptions
    return importAccount(source, options).createdAccountId!
  }
  const own = bring('user58@example.test')
  const shared = bring('user59@example.test')
  assert.notEqual(shared, own)
  assert.equal(getStoredCredentialsForMailAccount(own)?.incoming_username, 'user58@example.test')
  assert.deepEqual([bring('user59@example.test'), bring('User58')], [shared, own])

  // A login that has listed folders stays as it is: the other way to write it is no other mailbox.
  createOrUpdateMailbox({ path: 'INBOX', name: 'INBOX', delimiter: '/' }, shared, { serverConfirmed: true })
  // The short form finds the same account, but the stored login keeps its long form, and 0 means
  // that no switch to another mailbox was noted.
  assert.equal(bring('user59'), shared)
  assert.equal(getStoredCredentialsForMailAccount(shared)?.incoming_username, 'user59@example.test')
  assert.equal(mailboxSwitchedAt(shared), 0)
})

test('an account whose outgoing server fails comes over and is read, but costs one that is here nothing', () => {
  // The account is listed as failed and as readable: its test failed as a whole, yet its incoming
  // server accepted the sign-in.
  const bring = (password: string) =>
    importAccount(
      {
        sourceClient: 'geary',
        id: 'a',
        email: 'choir@example.test',
        displayName: 'Choir',
        incomingServer: { ...imap, username: 'choir@example.test', type: 'imap' },
        outgoingServer: { ...imap, username: 'choir@example.test' },
      },
      {
        accountPasswords: { a: password },
        failedAccountIds: ['a'],
        readableAccountIds: ['a'],
      } as unknown as MigrationOptions,
    )
  const codes = ({ warningNotes }: ReturnType<typeof bring>) => warningNotes.map(({ code }) => code)
  const first = bring('secret')
  // A new account takes the password, since reading works, and is told just about sending. The
  // same import with another password meets an existing account, whose sign-in is kept.
  assert.deepEqual([first.requiresAuthentication, codes(first)], [false, ['account-sending-failed']])
  assert.deepEqual(codes(bring('another')), ['account-kept-sign-in'])
  assert.equal(getStoredCredentialsForMailAccount(first.createdAccountId!)?.incoming_password, 'secret')
})

test('the scan marks an account whose address is here, whatever name its server has', async () => {
  // Each call writes a profile in a new home, so the host name is the one thing that differs
  // between the two scans.
  const isMarked = async (hostname: string) => {
    const profile = writeThunderbirdProfile(newHome(), { 'mail.server.server1.hostname': hostname })
    return (await scan(profile)).accounts[0]!.isHere
  }
  const { id } = createOrUpdate({ name: 'Alice', email_address: 'alice@example.test' })
  saveCredentials({ mail_account_id: id, incoming_server: 'imap.example.test' })
  assert.deepEqual([await isMarked('mail.example.test'), await isMarked('imap.example.test')], [true, true])
})

test('an import that was cut off brings the rest, and nothing that the user has deleted since', async () => {
  const profile = writeThunderbirdProfile(newHome())
  const file = join(profile, 'Mail/Local Folders/Diary')
  const write = (days: number[]) =>
    writeFileSync(
      file,
      days.map(day => `From - Sun Oct  4 08:05:09 2020\nSubject: Day ${day}\n\nHi\n\n`).join(''),
    )
  // Numbers from 100 to 249 all have three digits, so sorting the subjects as text gives the order
  // of the days.
  const days = Array.from({ length: 150 }, (_, index) => index + 100)
  const imported = () =>
    column("SELECT subject FROM mails WHERE mailbox_id LIKE '%Diary' ORDER BY subject").map(String)
  // The first round leaves the file as it was; in the second the other program has removed the
  // deleted mail, so every later one lies further forward than when the import was cut off.
  for (const isCompacted of [false, true]) {
    write(days)
    // Calls the scan directly, since `importMailFolders` takes the folders themselves, while the
    // request handler returns them without raw data.
    const { mailFolders = [] } = await scanProfile('thunderbird', profile)
    const diary = mailFolders.filter(({ levels }) => levels[0]!.name === 'Diary')
    const options = { selectedMailFolderIds: [diary[0]!.id] } as unknown as MigrationOptions
    // Noted before the import starts, so that the note exists however the import ends.
    noteUnfinishedImport({ client: 'thunderbird', profilePath: profile, options })
    // Not awaited yet: the cancellation has to hit it while it runs.
    const cutOff = importMailFolders(
      diary,
      profile,
      () => {},
      () => {},
    )
    await until(() => imported().length > 10)
    cancelMailImport()
    // Waits until the import has really stopped; otherwise mails could still arrive during the
    // count and the deletion.
    await cutOff
    assert.ok(imported().length < days.length)

    db.exec("DELETE FROM mails WHERE subject = 'Day 100'")
    // The other program has dropped it from its file, too.
    if (isCompacted) write(days.slice(1))
    assert.deepEqual(await importRequests['migration:get-unfinished'](), {
      client: 'thunderbird',
      isRunning: false,
    })
    await importRequests['migration:go-on']()
    // The other 149 days are there once each. Day 100 stays away, although in the first round it
    // is still in the file.
    assert.deepEqual(
      imported(),
      days.slice(1).map(day => `Day ${day}`),
    )
    // A finished import clears its note. The mails are then removed so that the second round
    // starts with an empty folder.
    assert.equal(await importRequests['migration:get-unfinished'](), null)
    db.exec("DELETE FROM mails WHERE mailbox_id LIKE '%Diary'")
  }
})
