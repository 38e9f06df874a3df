/*
 * Drives the automation rules from end to end: a test fills an account, stores rules, lets mails
 * arrive or calls a request handler, and then compares what the server, the database and the
 * windows hold. One world serves all tests, so accounts and mails of earlier ones are still there,
 * and checks are narrowed by account, pid or text. Work is made to wait by marking an account as
 * syncing, by a proxy that cuts, delays or refuses commands, or by an address that does not
 * answer. Hours of waiting are passed by shifting the clocks.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, createServer as createTcpServer, type Socket } from 'node:net'
import { json } from 'node:stream/consumers'
import { after, test } from 'node:test'
import { setImmediate, setTimeout } from 'node:timers/promises'
import { promisify } from 'node:util'
import { cancelBulkScopeAction } from '#main/actions/bulk/bulkJob.ts'
import { readScopeRefsByPids } from '#main/actions/bulk/scopeRefs.ts'
import { moveOneToMailbox } from '#main/actions/move/singleMove.ts'
import { settleArrivals } from '#main/arrivals/arrivalSteps.ts'
import { holdArrival } from '#main/arrivals/waitingArrivals.ts'
import { forgetSignInGate } from '#main/connections/AccountSignInGate.ts'
import { beginAccountBatchSync, endAccountBatchSync } from '#main/connections/SyncState.ts'
import { cleanupAllImapConnections } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { renameMailboxFolder } from '#main/folders/operations/renameFolder.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { settings } from '#main/foundation/settings.ts'
import { t as translate } from '#main/i18n/mainI18n.ts'
import { patchSettings, saveConfig } from '#main/integrations/configs.ts'
import { giveUpUnsentRequests } from '#main/integrations/httpRequest.ts'
import { integrationsSubsystem } from '#main/integrations/subsystem.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { workBeforeExitEnded } from '#main/runtime/exitState.ts'
import { executableRuleActions } from '#main/search/conditions/RuleEvaluator.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'
import { mergeTags } from '#main/tags/catalogue/tagDeletion.ts'
import { getNoteForPid, setNoteForMail } from '#main/triage/NoteDAO.ts'
import { FILE, filePart, mailFrom, mixed, textPart } from '#test/mail/cryptoMail.ts'
import { goOffline } from '#test/mailWorldActions.ts'
import { testRule } from '#test/rules.ts'
import { startWebService } from '#test/servers/webService.ts'
import { createPki } from '#test/smimePki.ts'
import { type StoredMail, startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { drainQueue, newTag, tagsOf } from '#test/tagging.ts'
import { executeAutomationAction } from './engine/actionExecutor.ts'
import {
  loadDeferredActions,
  notedMeanwhile,
  processDeferredAutomationQueue,
  runOrDeferActions,
} from './engine/deferredQueue.ts'
import { listAutomationRules, replaceAutomationRules } from './store/AutomationRuleDAO.ts'
import { keepDeferredActions, readDeferredActions } from './store/deferredActionRows.ts'
import { automationSubsystem } from './subsystem.ts'

const world = await startMailWorld()
after(world.close)
automationSubsystem.join?.()
const { requests } = automationSubsystem
/**
 * The handlers get an event that holds nothing but a page, and that can only say whether it is
 * destroyed; true is a window that the user has closed.
 */
const eventOf = (isClosed: boolean) => ({ page: { isDestroyed: () => isClosed } }) as never
const event = eventOf(false)

/**
 * Sorted, because the order on the server depends on which mail got there first. Expected lists
 * must therefore be written in sorted order too.
 */
const subjectsIn = async (account: TestAccount, path: string) =>
  (await account.onServer(path)).map(mail => mail.subject).sort()
const toasts = (text: string) => world.sent('show-toast').filter(({ message }) => message.includes(text))

async function syncedAccount(...subjects: string[]): Promise<TestAccount> {
  // The rules of the test before are cleared first, so that the mails put in here meet none. A
  // test has to store its own rules after its last call of this function, or they are gone again.
  replaceAutomationRules([])
  const account = await world.addAccount()
  // Another client creates the folder, so the app learns of it by the sync below, like any folder
  // that was made elsewhere.
  await (await account.other()).mailboxCreate('Bills')
  for (const subject of subjects) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  return account
}

/**
 * The mail has a text part that varies and a file march.pdf, which the conditions on name, type
 * and extension look for. Cc, Reply-To and X-Kind serve the conditions on recipients and headers.
 * The line ends inside the body must be CRLF, as they separate the parts.
 */
const withFile = (subject: string, text: string) =>
  testMail({
    subject,
    headers: {
      'Content-Type': 'multipart/mixed; boundary=b',
      'X-Kind': 'bill',
      Cc: 'carol@example.net',
      'Reply-To': 'desk@example.org',
    },
    body: `--b\r\nContent-Type: text/plain\r\n\r\n${text}\r\n--b\r\nContent-Type: application/pdf\r\nContent-Disposition: attachment; filename="march.pdf"\r\n\r\nPDF\r\n--b--`,
  })

// Both roads must lead to the same result. For the batch road the mails are appended first and
// fetched by one sync; for the live road goLive comes before they are appended, and no sync is
// asked for until the rules have acted.
for (const road of ['batch', 'live']) {
  test(`every kind of condition and action works on mail that comes by the ${road} road, once`, async () => {
    const account = await syncedAccount()
    const tagId = db
      .prepare("INSERT INTO tags (name, color_hex) VALUES (?, 'aa0000')")
      .run(road).lastInsertRowid
    const inAccount: [string, string, number] = ['mail_account', 'equals', account.id]
    // “Bill” meets every condition of the first rule, which stops processing, so the last rule,
    // which fits it as well, must not put it into the trash. “Billboard” fits the pattern too but
    // lacks “please pay”, and so falls through to that last rule. The pattern is written in lower
    // case and has to fit all the same. Several actions undo a condition of their own rule, as the
    // mail gets a note, a tag and another folder; all seven must be carried out nevertheless.
    replaceAutomationRules([
      testRule(
        [
          inAccount,
          ['subject', 'matches', '^bill'],
          ['from_address', 'ends_with', '@example.org'],
          ['from', 'contains', 'bob'],
          ['sender_name', 'equals', 'Bob'],
          ['recipient', 'contains', 'carol'],
          ['to', 'contains', 'alice'],
          ['cc', 'contains', 'carol'],
          ['bcc', 'not_contains', 'x'],
          ['reply_to', 'contains', 'desk'],
          ['body', 'contains', 'please pay'],
          ['full_headers', 'contains', 'X-Kind: bill'],
          ['mailbox', 'equals', account.mailboxId('INBOX')],
          ['flag_color', 'not_equals', 'red'],
          ['has_attachments', 'equals', true],
          ['has_calendar_invite', 'equals', false],
          ['attachment_name', 'starts_with', 'march'],
          ['attachment_type', 'equals', 'application/pdf'],
          ['attachment_extension', 'equals', 'pdf'],
          ['size', 'less_than', 1, 'mb'],
          ['date_received', 'after', '2025-01-01'],
          ['pgp_status', 'not_equals', 'encrypted'],
          ['smime_status', 'not_equals', 'encrypted'],
          ['tag', 'not_equals', tagId],
          ['thread_count', 'equals', 1],
          ['has_note', 'equals', false],
          ['is_snoozed', 'equals', false],
          ['note_text', 'not_contains', 'x'],
        ],
        [
          ['notify', `A bill, ${road}`],
          ['copy_to_mailbox', account.mailboxId('Archive')],
          ['set_note', 'To pay\nAsk <bob@example.org>'],
          ['move_to_mailbox', account.mailboxId('Bills')],
          ['mark_as_read'],
          ['add_tag', tagId],
          ['set_flag_color', 'blue'],
        ],
        { stopProcessing: true },
      ),
      testRule([inAccount, ['subject', 'equals', 'Spam']], [['move_to_junk']]),
      testRule(
        [inAccount, ['subject', 'equals', 'Old']],
        [['mark_as_unread'], ['clear_flag_color'], ['move_to_archive']],
      ),
      testRule([inAccount, ['subject', 'starts_with', 'Bill']], [['move_to_trash']]),
    ])
    if (road === 'live') await account.goLive()
    await account.append('INBOX', withFile('Bill', 'Please pay.'))
    await account.append('INBOX', withFile('Billboard', 'Look.'))
    // It comes read and flagged, so that marking it unread and clearing the flag have something to
    // take away.
    await account.append('INBOX', testMail({ subject: 'Old' }), ['\\Seen', '\\Flagged'])
    for (const subject of ['Spam', 'Hello']) await account.append('INBOX', testMail({ subject }))
    if (road === 'batch') await account.sync()
    // The flag is set by the last action of the first rule, and one mail left in the inbox means
    // that the other rules have moved theirs.
    await until(
      async () =>
        (await account.onServer('Bills'))[0]?.flags.has('\\Flagged') &&
        (await subjectsIn(account, 'INBOX')).length === 1,
    )
    // Another sync and another round of the queue give the rules a chance to act twice. A second
    // copy in Archive or a second toast would then fail the checks below.
    await account.sync()
    await processDeferredAutomationQueue()

    // Archive gets the copy of “Bill” and the moved “Old”, Bills the original of “Bill”. “Hello”
    // fits no rule and stays.
    const folders = {
      INBOX: ['Hello'],
      Bills: ['Bill'],
      Archive: ['Bill', 'Old'],
      Junk: ['Spam'],
      Trash: ['Billboard'],
    }
    for (const [path, subjects] of Object.entries(folders))
      assert.deepEqual(await subjectsIn(account, path), subjects, path)
    const bill = getMailForMailPid(account.rows('Bills')[0]!.pid)!
    // The note was given as plain text and is kept as HTML: the line break becomes a br element,
    // and the angle brackets of the address are escaped.
    assert.deepEqual(
      [bill.isSeen, bill.flag_color, bill.tags.map(tag => tag.name), bill.note],
      [true, 'blue', [road], 'To pay<br>Ask &lt;bob@example.org&gt;'],
    )
    const old = (await account.onServer('Archive')).find(mail => mail.subject === 'Old')!
    assert.ok(!old.flags.has('\\Seen') && !old.flags.has('\\Flagged'))
    assert.equal(toasts(`A bill, ${road}`).length, 1)
  })

  test(`a mail that comes by the ${road} road without its text waits for it`, async () => {
    const account = await syncedAccount()
    // The second rule takes mails that do not contain “keep me”. Judged before its text is there,
    // the mail would fit it and land in the trash, so an undecided first rule must also hold back
    // the ones behind it.
    replaceAutomationRules([
      testRule(
        [
          ['body', 'contains', 'keep me'],
          ['full_headers', 'contains', 'X-Kind'],
        ],
        [['move_to_mailbox', account.mailboxId('Bills')]],
        { stopProcessing: true },
      ),
      testRule([['body', 'contains', 'keep me']], [['move_to_trash']], { matchMode: 'NONE' }),
    ])
    if (road === 'live') await account.goLive()
    // Each filler line has 34 characters and a CRLF, so 320,000 of them make about 11.5 million
    // bytes. That is what keeps the text from coming along with the mail itself.
    await account.append(
      'INBOX',
      withFile('Large', `Keep me\r\n${'filler filler filler filler filler\r\n'.repeat(320_000)}`),
    )
    if (road === 'batch') await account.sync()
    await until(() => account.rows('Bills').length === 1, 150_000)
    // Being in Bills is not enough: nothing may have passed through the second rule either.
    assert.deepEqual(await subjectsIn(account, 'Trash'), [])
  })
}

test('rules read the header of a mail that the batch sync fetches whole', async () => {
  const account = await syncedAccount()
  replaceAutomationRules([
    testRule(
      [['full_headers', 'contains', 'X-Kind: bill']],
      [['move_to_mailbox', account.mailboxId('Bills')]],
    ),
  ])
  // The content type makes the whole mail one PDF without a text part, and X-Kind is the one thing
  // that the rule can go by.
  const headers = { 'Content-Type': 'application/pdf', 'X-Kind': 'bill' }
  await account.append('INBOX', testMail({ headers }))
  await account.sync()
  await until(() => account.rows('Bills').length === 1)
})

test('a rule on files waits until an S/MIME mail that came by the batch sync is opened', async t => {
  const pki = createPki()
  t.after(pki.remove)
  const account = await syncedAccount()
  // The two rules exclude each other. As long as the mail is unopened, its files are not known,
  // and a hasty “no attachments” would send it to the trash by the second rule.
  replaceAutomationRules([
    testRule(
      [
        ['has_attachments', 'equals', true],
        ['attachment_name', 'starts_with', 'march'],
        ['attachment_type', 'equals', 'application/pdf'],
        ['attachment_extension', 'equals', 'pdf'],
        ['has_calendar_invite', 'equals', false],
      ],
      [['move_to_mailbox', account.mailboxId('Bills')]],
      { stopProcessing: true },
    ),
    testRule([['has_attachments', 'equals', false]], [['move_to_trash']]),
  ])
  const invoice = mixed(textPart('Please pay.'), filePart('march.pdf', FILE, 'application/pdf'))
  // With -nodetach the content is wrapped into the signature, so that march.pdf cannot be seen
  // from outside. Signed the detached way, the file would lie open beside the signature and
  // nothing would have to wait.
  const signed = pki.sign(invoice, pki.person('bob@example.org'), '-nodetach')
  // The pattern also takes line ends that are CRLF already, so these are not doubled.
  await account.append('INBOX', mailFrom('bob@example.org', signed.replace(/\r?\n/g, '\r\n')))
  await account.sync()
  // Either rule would empty the inbox. Which of them did it is shown by the next check.
  await until(() => account.rows('INBOX').length === 0)
  assert.equal(account.rows('Bills').length, 1)
})

test('a mail held in an earlier run waits while its body is pending, and an undecided rule never acts', async t => {
  const account = await syncedAccount('Comes', 'Never comes')
  const [comes, never] = account.rows('INBOX').map(row => row.pid) as [number, number]
  // The condition is a negative one on purpose: a body that is not there does not contain “wanted”
  // either, so a rule that judged too early would trash both mails at once.
  replaceAutomationRules([testRule([['body', 'not_contains', 'wanted']], [['move_to_trash']])])
  const setBody = db.prepare('UPDATE mails SET mail_body = @body, body_search_text = @body WHERE pid = @pid')
  for (const pid of [comes, never]) {
    // With this marker as its body a mail counts as one whose text is still pending, and
    // holdArrival puts it among those that wait for the rules.
    setBody.run({ pid, body: '__ZV_METADATA__' })
    holdArrival(pid)
  }
  await settleArrivals()
  assert.equal(account.rows('INBOX').length, 2)

  // The computer has slept all the while.
  db.prepare('UPDATE automation_pending_rules SET held_at = 1').run()
  // By the stored time both mails have now been held for decades, yet they must go on waiting:
  // time that passed while nothing ran does not count against them.
  await settleArrivals()
  const waiting = db.prepare<[], number>('SELECT pid FROM automation_pending_rules').pluck()
  assert.equal(waiting.all().length, 2)
  // The text starts only after 200 line breaks and must still be recognised as having come.
  setBody.run({ pid: comes, body: `${'\n'.repeat(200)}Something else` })
  await until(() => settleArrivals().then(() => account.rows('INBOX').length === 1))
  assert.deepEqual(waiting.all(), [never])
  // The real clock is bound before the mock takes its place, as a call of performance.now inside
  // the mock would end up in the mock again. One hour ahead, the second mail is no longer waited
  // for. It leaves the table without having been acted on, so the trash holds just “Comes”. The
  // mock ends with the test, as it belongs to its context.
  const clock = performance.now.bind(performance)
  t.mock.method(performance, 'now', () => clock() + 3_600_000)
  await until(() => settleArrivals().then(() => waiting.all().length === 0))
  assert.deepEqual(await subjectsIn(account, 'Trash'), ['Comes'])
})

for (const [unreadable, table] of [
  ['the rules', 'automation_rules'],
  ['its row', 'mail_note_metadata'],
]) {
  test(`a mail that arrives while ${unreadable} cannot be read meets the rules later`, async () => {
    const account = await syncedAccount()
    // A rule without conditions fits any mail, so nothing but the unreadable table can keep this
    // one in the inbox.
    replaceAutomationRules([testRule([], [['move_to_mailbox', account.mailboxId('Bills')]])])
    // Under another name the table is not found, and whatever reads it fails. In one case these
    // are the rules themselves, in the other a table that is needed to read the mail.
    db.exec(`ALTER TABLE ${table} RENAME TO unreadable`)
    await account.append('INBOX', testMail({ subject: 'March' }))
    await account.sync()
    await settleArrivals()
    assert.equal(account.rows('INBOX').length, 1)

    db.exec(`ALTER TABLE unreadable RENAME TO ${table}`)
    // The rules are asked again until they have acted, as the mail need not be due at the first
    // call after the table is back.
    await until(() => settleArrivals().then(() => account.rows('Bills').length === 1))
  })
}

test('what a rule still has to do when the app ends is done after the next start', async () => {
  const account = await syncedAccount('March')
  const { pid } = account.rows('INBOX')[0]!
  replaceAutomationRules([
    testRule([], [['move_to_mailbox', account.mailboxId('Bills')], ['mark_as_read']], { id: 'file' }),
  ])
  // While an account counts as being in a batch sync, actions on its mails are put off and noted
  // in the database. Many tests below use this to get a rule that has started but not done
  // anything yet. The returned value has to be handed back to end the same sync.
  const sync = beginAccountBatchSync(account.id)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'file', mailPids: [pid] })
  // As a new run of the app finds them, with nothing in memory.
  loadDeferredActions()
  endAccountBatchSync(account.id, sync)
  await processDeferredAutomationQueue()
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['March'])
  // Work that is done must leave no row, or the next start would do it again.
  assert.equal(db.prepare('SELECT count(*) FROM automation_deferred_actions').pluck().get(), 0)
})

test('a copy that comes after a move is noted before that begins', async () => {
  const account = await syncedAccount('March')
  const [mail] = account.rows('INBOX') as [StoredMail]
  const actions = [
    ['move_to_mailbox', account.mailboxId('Archive')],
    ['copy_to_mailbox', account.mailboxId('Bills')],
  ] as [string, string][]
  replaceAutomationRules([testRule([], actions, { id: 'both' })])
  let noted: number | undefined
  // This runs when the server has completed the move but the app has not yet read the answer, the
  // worst moment for a crash. What the table holds then is what the next start would find. The
  // answer itself is passed on unchanged.
  const edit = (answer: string) => {
    noted = readDeferredActions().find(({ pid }) => pid === mail.pid)?.items.length
    return answer
  }
  account.proxy.onAnswer(/ OK .*Move completed/, { edit }, 1)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'both', mailPids: [mail.pid] })
  await until(async () => (await subjectsIn(account, 'Bills')).length === 1)
  // The move and the copy are both noted. With the move alone, the copy would be lost if the app
  // ended here.
  assert.equal(noted, 2)
})

test('a copy that has begun is not noted as left to do, also while the mail is in another hand', async () => {
  const account = await syncedAccount('March')
  const [mail] = account.rows('INBOX') as [StoredMail]
  const copy = [['copy_to_mailbox', account.mailboxId('Bills')]] as [string, string][]
  replaceAutomationRules([testRule([], copy, { id: 'copy' })])
  let noted: string[] | undefined
  // Reads the notes at the moment when the server has made the copy and the app does not know it
  // yet.
  const edit = (answer: string) => {
    const items = readDeferredActions<{ action: RuleAction }>().find(({ pid }) => pid === mail.pid)?.items
    noted = items?.map(({ action }) => action.type)
    return answer
  }
  // The copy may be done by COPY or by APPEND, so the pattern takes the answer to either.
  account.proxy.onAnswer(/ OK .*(?:Copy|Append) completed/i, { edit }, 1)
  const refs = [...readScopeRefsByPids(db, [mail.pid]).values()]
  // Another job holds the mail while the rule runs: notedMeanwhile keeps “mark_as_read” noted for
  // it until its callback has ended. The copy has to be waited for inside the callback, otherwise
  // the two would not overlap.
  await notedMeanwhile(refs, [{ id: 'read', type: 'mark_as_read', value: '' }], async () => {
    await requests['automation-rules:run-on-mails'](event, { ruleId: 'copy', mailPids: [mail.pid] })
    await until(async () => (await subjectsIn(account, 'Bills')).length === 1)
  })
  // The note of the other job is untouched, and the copy is not among the notes. If it were, a
  // start after a crash would make it a second time.
  assert.deepEqual(noted, ['mark_as_read'])
})

test('a rule that is run on a mail while another one acts on it leaves what that still has to do noted', async () => {
  const account = await syncedAccount('March')
  const [mail] = account.rows('INBOX') as [StoredMail]
  replaceAutomationRules([
    testRule([], [['mark_as_read'], ['move_to_archive']], { id: 'file' }),
    testRule([], [['set_note', 'To pay']], { id: 'note' }),
  ])
  const run = (ruleId: string) =>
    requests['automation-rules:run-on-mails'](event, { ruleId, mailPids: [mail.pid] })
  // The first rule is held for half a second at marking the mail as read, which gives the second
  // rule time to run in between.
  account.proxy.onCommand(/ UID STORE /, { delay: 500 }, 1)
  // Not awaited here, since the second rule has to start while this one is still under way. It is
  // awaited at the end, so that nothing reaches into the next test.
  const filing = run('file')
  await until(() => account.proxy.commands.some(line => line.includes(' UID STORE ')))
  await run('note')
  const noted = readDeferredActions<{ action: RuleAction }>().find(({ pid }) => pid === mail.pid)
  // Neither action of the first rule is complete, so both must still be noted. Had the second rule
  // rewritten or removed the row of the mail when it was done, a crash would lose the filing.
  assert.deepEqual(
    noted?.items.map(({ action }) => action.type),
    ['mark_as_read', 'move_to_archive'],
  )
  await filing
})

test('a move of a mail that the user has moved while an older rule waits outlasts the end of the app', async () => {
  const account = await syncedAccount('March')
  const { pid } = account.rows('INBOX')[0]!
  replaceAutomationRules([
    testRule([], [['mark_as_read']], { id: 'older' }),
    testRule([], [['move_to_mailbox', account.mailboxId('Bills')]], { id: 'file' }),
  ])
  const run = (ruleId: string) =>
    requests['automation-rules:run-on-mails'](event, { ruleId, mailPids: [pid] })
  // Two syncs are needed, because the user's own move in between has to happen while the account
  // is free. The first leaves “mark_as_read” waiting from before that move, the second adds the
  // move to Bills after it.
  const firstSync = beginAccountBatchSync(account.id)
  await run('older')
  endAccountBatchSync(account.id, firstSync)
  assert.ok((await moveOneToMailbox(pid, 'Archive')).success)
  const secondSync = beginAccountBatchSync(account.id)
  await run('file')
  // Reading the notes anew drops what was known in memory. The row must therefore tell by itself
  // that the second rule was run after the user had moved the mail, or its move would be taken for
  // outdated.
  loadDeferredActions()
  endAccountBatchSync(account.id, secondSync)
  await processDeferredAutomationQueue()
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['March'])
})

test('a tag that is merged while a rule waits to add it is added as the other one', async () => {
  const account = await syncedAccount('March')
  const { pid } = account.rows('INBOX')[0]!
  const [source, target] = [newTag('Bill'), newTag('Bills')]
  replaceAutomationRules([testRule([], [['add_tag', source]], { id: 'tag' })])
  const sync = beginAccountBatchSync(account.id)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'tag', mailPids: [pid] })
  // The merge removes the tag that the waiting action names. The action must be carried over to
  // the remaining tag, so that the mail ends up with “Bills”.
  assert.ok((await mergeTags([source], target)).success)
  endAccountBatchSync(account.id, sync)
  await processDeferredAutomationQueue()
  assert.deepEqual(tagsOf(pid), ['Bills'])
})

test('a rule that has begun with a mail goes on after a tag or folder in its conditions got another name', async () => {
  const account = await syncedAccount('March')
  const { pid } = account.rows('INBOX')[0]!
  const [source, target] = [newTag('Untidy'), newTag('Tidy')]
  const project = createLocalMailbox('Project')
  assert.ok(project.ok)
  // Both conditions name things that change below: the tag is merged into another one and the
  // folder is renamed. Neither change alters what the rule means.
  const conditions = [
    ['tag', 'not_equals', source],
    ['mailbox', 'not_equals', project.mailbox.id],
  ] as [string, string, unknown][]
  replaceAutomationRules([
    testRule(
      conditions,
      [
        ['add_tag', source],
        ['move_to_mailbox', account.mailboxId('Bills')],
      ],
      { id: 'tidy' },
    ),
  ])
  const [tagging, move] = executableRuleActions(listAutomationRules()[0]!)
  const run = { mailPid: pid, mailboxId: account.mailboxId('INBOX') }
  const sync = beginAccountBatchSync(account.id)
  // The first action is carried out at once and gives the mail the very tag that the rule
  // excludes. The move behind it must not be dropped because the rule no longer fits the mail.
  assert.ok(await executeAutomationAction(tagging!, run))
  await runOrDeferActions([move!], run, account.id)
  // The merge and the renaming rewrite the stored conditions while the move waits. Compared word
  // by word, the rule would look like a different one from the one that began.
  assert.ok((await mergeTags([source], target)).success)
  assert.ok((await renameMailboxFolder(project.mailbox.id, 'Projects')).ok)
  endAccountBatchSync(account.id, sync)
  await processDeferredAutomationQueue()
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['March'])
})

test('a copy that another device makes by the same rule is made once, long before or at the same moment', async () => {
  const account = await syncedAccount('March', 'April')
  const phone = await account.other('INBOX')
  const copies: [string, string][] = [['copy_to_mailbox', account.mailboxId('Bills')]]
  const rule = testRule([['subject', 'contains', 'r']], copies, { id: 'copy' })
  // Plays the part of another device that obeys the same rule: the same source with the same date
  // is put into Bills before the app makes its own copy. With isSeenBefore the app has synced that
  // copy already, without it the app has to find it by itself.
  const copyOnBoth = async (at: number, isSeenBefore: boolean) => {
    const { source, internalDate } =
      (await phone.fetchOne(`${at + 1}`, { source: true, internalDate: true })) || {}
    await phone.append('Bills', source!, [], new Date(internalDate!))
    if (isSeenBefore) await account.sync()
    const run = { mailPid: account.rows('INBOX')[at]!.pid, mailboxId: account.mailboxId('INBOX') }
    assert.equal(await executeAutomationAction(executableRuleActions(rule)[0]!, run), true)
  }
  await copyOnBoth(0, true)
  // The copy was known, so nothing may have been uploaded at all. The upload by the phone is not
  // among these commands.
  assert.ok(!account.proxy.commands.some(line => line.includes(' APPEND ')))
  await copyOnBoth(1, false)
  // The same rule over the whole folder finds both copies in place. Its two mails count as done,
  // and Bills still holds one of each.
  replaceAutomationRules([rule])
  const run = { jobId: 'again', ruleId: 'copy', mailboxId: account.mailboxId('INBOX') }
  assert.partialDeepStrictEqual(await requests['automation-rules:run-on-folder'](event, run), { done: 2 })
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['April', 'March'])
  // Uids are not used twice. An upload that was removed again afterwards would leave a gap or a
  // number above 2, though the subjects looked right.
  assert.deepEqual(
    account.rows('Bills').map(mail => mail.uid),
    [1, 2],
  )
})

test('a mail that two devices move into another account by the same rule is there once', async () => {
  const [account, target] = [await syncedAccount('March'), await world.addAccount()]
  await target.sync()
  // The source and the date are taken over as they are, so that the mail in the other account is
  // the same one that a second device would have put there.
  const query = { source: true, internalDate: true }
  const { source, internalDate } = (await (await account.other('INBOX')).fetchOne('1', query)) || {}
  await (await target.other()).append('Archive', source!, [], new Date(internalDate!))
  const rule = testRule([], [['move_to_mailbox', target.mailboxId('Archive')]])
  const run = { mailPid: account.rows('INBOX')[0]!.pid, mailboxId: account.mailboxId('INBOX') }
  assert.equal(await executeAutomationAction(executableRuleActions(rule)[0]!, run), true)
  assert.deepEqual([await subjectsIn(account, 'INBOX'), await subjectsIn(target, 'Archive')], [[], ['March']])
  // Uid 1 is the upload of the other device. The app's own move must have recognised it and added
  // none, while the original has left the inbox.
  assert.deepEqual(
    target.rows('Archive').map(mail => mail.uid),
    [1],
  )
})

test('a rule that moves mails between two accounts on one mailbox loses none', async () => {
  const account = await syncedAccount('Same folder', 'Quicker')
  const { port } = await world.server()
  // The second account signs in as the same user on the same server, so both show the very same
  // folders under different account ids.
  const second = await world.addAccount({ own: { port, user: account.user, password: 'secret' } })
  await second.sync()
  const move = (subject: string, path: string) => {
    const rule = testRule([], [['move_to_mailbox', second.mailboxId(path)]])
    const { pid } = account.rows('INBOX').find(mail => mail.subject === subject)!
    const run = { mailPid: pid, mailboxId: account.mailboxId('INBOX') }
    return executeAutomationAction(executableRuleActions(rule)[0]!, run)
  }
  // Source and target are one folder here. A move made up of an upload and a deletion could take
  // its own source for the copy that is already there, and delete the only one.
  assert.equal(await move('Same folder', 'INBOX'), true)
  assert.deepEqual(await subjectsIn(account, 'INBOX'), ['Quicker', 'Same folder'])

  // The upload takes a second, which leaves room for the other client to act between it and the
  // removal of the original.
  second.proxy.onCommand(/ APPEND /, { delay: 1_000 }, 1)
  const appends = () => second.proxy.commands.filter(line => / APPEND /.test(line)).length
  // Uploads of the first move may be on the list already, so the wait below is for one more than
  // there were.
  const before = appends()
  const moving = move('Quicker', 'Archive')
  await until(() => appends() > before)
  // As a rule does it in the other account.
  await (await account.other('INBOX')).messageMove('2', 'Archive', { uid: true })
  assert.equal(await moving, true)
  // Two rounds over both accounts let each of them see what the other has done. A removal or an
  // upload that is still to come would show in the result.
  for (let round = 0; round < 2; round++) {
    for (const one of [account, second]) await one.sync()
    await drainQueue()
  }
  assert.deepEqual(await subjectsIn(account, 'Archive'), ['Quicker'])
})

test('a copy that waits is made though its rule gets other conditions and another device moves the mail', async () => {
  const account = await syncedAccount('March')
  // The id stays the same while the condition differs, as when a user edits a rule. “M” and
  // “March” both fit the mail.
  const ruleOn = (text: string) =>
    testRule([['subject', 'contains', text]], [['copy_to_mailbox', account.mailboxId('Bills')]], {
      id: 'copy',
    })
  const sync = beginAccountBatchSync(account.id)
  const run = { mailPid: account.rows('INBOX')[0]!.pid, mailboxId: account.mailboxId('INBOX') }
  await runOrDeferActions(executableRuleActions(ruleOn('M')), run, account.id)
  // The waiting copy came from the rule in its old form. As the edited one still fits the mail and
  // wants the same copy, the copy must be made.
  replaceAutomationRules([ruleOn('March')])
  endAccountBatchSync(account.id, sync)
  const phone = await account.other()
  await phone.mailboxOpen('INBOX')
  // The mail has left the folder where the rule met it. The copy has to follow it to Archive and
  // not look for it in the inbox.
  await phone.messageMove('1', 'Archive', { uid: true })
  await account.sync()
  await processDeferredAutomationQueue()
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['March'])
})

test('a mail whose copy was cut off by the end of the app is moved away after the next start only by another rule', async () => {
  const account = await syncedAccount('March')
  const mailPids = account.rows('INBOX').map(row => row.pid)
  replaceAutomationRules([
    testRule([], [['copy_to_mailbox', account.mailboxId('Bills')], ['move_to_trash']], { id: 'copy' }),
    testRule([], [['move_to_archive']], { id: 'archive' }),
  ])
  // The upload is held for half a second, so that the second rule is run and the notes are read
  // while the copy is under way.
  account.proxy.onCommand(/ APPEND /, { delay: 500 }, 1)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'copy', mailPids })
  await until(() => account.proxy.commands.some(line => line.includes(' APPEND ')))
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'archive', mailPids })
  // Just what a killed app would leave behind: the copy has begun and its outcome is unknown.
  const leftByKill = readDeferredActions()
  assert.equal(leftByKill.at(-1)?.pid, mailPids[0], 'nobody has waited for the copy')
  await processDeferredAutomationQueue()

  const [{ pid }] = account.rows('Archive') as [StoredMail]
  // The mail goes back to where it was at that moment, and below the old rows are written again
  // and read as on a new start.
  assert.ok((await moveOneToMailbox(pid, 'INBOX')).success)
  for (const actions of leftByKill) keepDeferredActions(actions)
  loadDeferredActions()
  await processDeferredAutomationQueue()
  // Whether the copy landed cannot be known, so the first rule must not go on to the trash. The
  // second rule does not depend on the copy and files the mail as it was told to.
  assert.deepEqual(await subjectsIn(account, 'Archive'), ['March'])
})

for (const way of [
  'a copy into another account',
  'a copy within its account',
  'a move into Local Folders',
] as const) {
  test(`${way} that finds the server away is made once that is back`, async t => {
    const account = await syncedAccount('March')
    // This is the account whose server goes away. For a copy into another account it is the
    // target; otherwise it is the source, as a mail for Local Folders has to be downloaded from
    // there.
    const server = way === 'a copy into another account' ? await syncedAccount() : account
    const kept = createLocalMailbox(way)
    assert.ok(kept.ok)
    let target = way === 'a move into Local Folders' ? kept.mailbox.id : server.mailboxId('Bills')
    const copies = way.startsWith('a copy')
    replaceAutomationRules([
      testRule(
        [],
        copies ? [['copy_to_mailbox', target], ['move_to_trash']] : [['move_to_mailbox', target]],
        {
          id: 'away',
        },
      ),
    ])
    // Whatever the app sends is cut off before it gets to the server. The checks on the server's
    // folders still work meanwhile.
    server.proxy.onCommand(/./, { cut: 'before' })
    const mailPids = account.rows('INBOX').map(row => row.pid)
    await requests['automation-rules:run-on-mails'](event, { ruleId: 'away', mailPids })
    await processDeferredAutomationQueue()
    // The mail must still be in its place: a copy that is not made holds back the move into the
    // trash behind it.
    assert.deepEqual(await subjectsIn(account, 'INBOX'), ['March'])

    // A local folder's id contains its name, so renaming gives it another id. The waiting move has
    // to follow the folder to the new one.
    if (!copies) {
      assert.ok((await renameMailboxFolder(target, 'Renamed')).ok)
      target = formatMailboxId('Renamed', kept.mailbox.mail_account_id)
    }
    server.proxy.clear()
    const clock = performance.now.bind(performance)
    // Failed work is not tried again at once. Five minutes on, the next attempt is due, without
    // the test having to wait for it.
    t.mock.method(performance, 'now', () => clock() + 300_000)
    await processDeferredAutomationQueue()
    // Read from the database, as Local Folders have no server that could be asked.
    const inTarget = db.prepare('SELECT subject FROM mails WHERE mailbox_id = ?').pluck().all(target)
    assert.deepEqual([inTarget, await subjectsIn(account, 'INBOX')], [['March'], []])
  })
}

test('a copy that its server refuses for the moment is made later', async t => {
  const account = await syncedAccount('March')
  const copy: [string, string] = ['copy_to_mailbox', account.mailboxId('Bills')]
  replaceAutomationRules([testRule([], [copy, ['move_to_trash']], { id: 'busy' })])
  // UNAVAILABLE is the response code for a trouble that passes. The copy must be kept for later,
  // and not be given up like one that is refused for good.
  account.proxy.onCommand(/ APPEND /, { refuse: 'NO [UNAVAILABLE] Busy' }, 1)
  const mailPids = account.rows('INBOX').map(row => row.pid)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'busy', mailPids })
  await until(() => account.proxy.commands.some(line => line.includes(' APPEND ')))
  await processDeferredAutomationQueue()
  // The move into the trash is the next action of the same rule. Carried out now, it would take
  // the mail away without the copy that was to come first.
  assert.deepEqual(await subjectsIn(account, 'INBOX'), ['March'])

  const clock = performance.now.bind(performance)
  t.mock.method(performance, 'now', () => clock() + 300_000)
  await processDeferredAutomationQueue()
  assert.deepEqual(
    [await subjectsIn(account, 'Bills'), await subjectsIn(account, 'Trash')],
    [['March'], ['March']],
  )
})

test('a mail that always breaks the line holds up no other copy to the same server', async t => {
  const account = await syncedAccount('Broken', 'March')
  replaceAutomationRules([testRule([], [['copy_to_mailbox', account.mailboxId('Bills')]], { id: 'broken' })])
  // Held back by the sync, the copies of both mails are waiting together when the queue starts,
  // the broken one among them.
  const sync = beginAccountBatchSync(account.id)
  const mailPids = account.rows('INBOX').map(row => row.pid)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'broken', mailPids })
  endAccountBatchSync(account.id, sync)
  // Uid 1 is “Broken”, the mail appended first. Each attempt to fetch its body ends the
  // connection, which looks from outside like a server that is away.
  account.proxy.onCommand(/UID FETCH 1 .*BODY/, { cut: 'before' })

  const clock = performance.now.bind(performance)
  // The rounds are 0, 5 and 10 minutes on, so that work which was put off becomes due again. By
  // then the other mail must have got through, although the failing one is tried again too.
  for (const tries of [0, 1, 2]) {
    t.mock.method(performance, 'now', () => clock() + tries * 300_000)
    await processDeferredAutomationQueue()
  }
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['March'])
})

for (const way of ['copy', 'move']) {
  test(`a ${way} into an account that is signed out is made once the user has signed in`, async t => {
    const [account, archive] = [await syncedAccount('March'), await syncedAccount()]
    const action: [string, string] = [`${way}_to_mailbox`, archive.mailboxId('Bills')]
    // The second action shows the difference between the two ways. After a copy, a move into the
    // trash must wait. After a move, marking as read does not depend on it and can be done at
    // once.
    replaceAutomationRules([
      testRule([], [action, way === 'copy' ? ['move_to_trash'] : ['mark_as_read']], { id: 'signed out' }),
    ])
    const sync = beginAccountBatchSync(account.id)
    const mailPids = account.rows('INBOX').map(row => row.pid)
    await requests['automation-rules:run-on-mails'](event, { ruleId: 'signed out', mailPids })
    endAccountBatchSync(account.id, sync)
    archive.proxy.onCommand(/ (AUTHENTICATE|LOGIN) /, { refuse: 'NO [AUTHENTICATIONFAILED] Wrong password' })
    // Connections that are open have signed in already and would go on working. Once they are
    // closed, the next attempt has to sign in and is refused.
    await cleanupAllImapConnections()
    const clock = performance.now.bind(performance)
    const now = Date.now.bind(Date)
    // Both clocks are moved, as waiting is measured on one and the time of day is read from the
    // other. An hour later the refused work must still be kept.
    for (const hours of [0, 1]) {
      t.mock.method(performance, 'now', () => clock() + hours * 3_600_000)
      t.mock.method(Date, 'now', () => now() + hours * 3_600_000)
      await processDeferredAutomationQueue()
    }
    const [mail] = await account.onServer('INBOX')
    // In both cases the mail is still in the inbox. For the move it is read by now, for the copy
    // it is untouched.
    assert.deepEqual([mail?.subject, mail?.flags.has('\\Seen')], ['March', way === 'move'])
    // Two rounds have found the account signed out, but the user is told at most once.
    assert.equal(toasts(archive.user).length, way === 'move' ? 1 : 0)

    archive.proxy.clear()
    // Once the refusal is forgotten, as after a new sign-in, the work has to go on without another
    // request by the user. That is why nothing runs the queue here.
    forgetSignInGate(archive.id)
    await until(async () => (await subjectsIn(account, 'INBOX')).length === 0)
    assert.deepEqual(await subjectsIn(archive, 'Bills'), ['March'])
  })
}

test('a copy that waits for its server is made too when another device moves the mail meanwhile', async t => {
  const [account, archive] = [await syncedAccount('March'), await syncedAccount()]
  replaceAutomationRules([
    testRule([], [['copy_to_mailbox', archive.mailboxId('Bills')], ['move_to_trash']], { id: 'late' }),
  ])
  archive.proxy.onCommand(/./, { cut: 'before' })
  const mailPids = account.rows('INBOX').map(row => row.pid)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'late', mailPids })
  await processDeferredAutomationQueue()
  const clock = performance.now.bind(performance)
  // The mock reads this variable at each call, so the clock can be moved on later without another
  // mock.
  let skippedMs = 300_000
  t.mock.method(performance, 'now', () => clock() + skippedMs)
  // The list is emptied, so that the first command seen below belongs to the new attempt.
  archive.proxy.commands.length = 0
  const asking = processDeferredAutomationQueue()
  await until(() => archive.proxy.commands.length > 0)
  // Looked at while the attempt is running: the copy and the move are both still noted. An action
  // that was struck off before its outcome was known would be lost here.
  assert.equal(readDeferredActions<unknown>().at(-1)?.items.length, 2, 'an end of the app costs nothing')
  await asking

  const phone = await account.other()
  await phone.mailboxOpen('INBOX')
  // The other device files the mail itself. The copy must still be made from the new place, but
  // the move into the trash that was noted before no longer applies.
  await phone.messageMove('1', 'Bills', { uid: true })
  await account.sync()
  archive.proxy.clear()
  // Together with the first shift the clock is now 15 minutes ahead, which is past the longer wait
  // after a second failure.
  skippedMs += 600_000
  await processDeferredAutomationQueue()
  // One “March” is the late copy in the other account. The other is the mail where the phone has
  // put it, not in the trash.
  assert.deepEqual(
    [await subjectsIn(archive, 'Bills'), await subjectsIn(account, 'Bills')],
    [['March'], ['March']],
  )
})

for (const place of ['another account', 'Local Folders']) {
  test(`a copy that a rule makes in ${place} while the user moves the mail is not lost`, async t => {
    const [account, archive] = [await syncedAccount('March'), await syncedAccount()]
    const kept = createLocalMailbox(`Beside ${place}`)
    assert.ok(kept.ok)
    const target = place === 'Local Folders' ? kept.mailbox.id : archive.mailboxId('Bills')
    replaceAutomationRules([testRule([], [['copy_to_mailbox', target]], { id: 'beside' })])
    const [mail] = account.rows('INBOX') as [StoredMail]
    // The server has moved the mail, but its answer takes two seconds. During these the app still
    // takes the mail to be in the inbox, where it can no longer be fetched.
    account.proxy.onAnswer(/ OK .*Move completed/, { delay: 2_000 }, 1)
    const moving = moveOneToMailbox(mail.pid, 'Archive')
    await until(async () => (await account.onServer('INBOX')).length === 0)
    // Run inside that gap, the rule finds nothing at the old place. This must count as a reason to
    // try again and not as a mail that is gone.
    await requests['automation-rules:run-on-mails'](event, { ruleId: 'beside', mailPids: [mail.pid] })
    await processDeferredAutomationQueue()
    assert.ok(await moving)

    const clock = performance.now.bind(performance)
    t.mock.method(performance, 'now', () => clock() + 300_000)
    await processDeferredAutomationQueue()
    // Both places are read by their mailbox id from the database, which works for a folder on a
    // server and for a local one alike.
    const copies = db.prepare('SELECT subject FROM mails WHERE mailbox_id = ?').pluck().all(target)
    assert.deepEqual([copies, await subjectsIn(account, 'Archive')], [['March'], ['March']])
  })
}

test('an action that meets a locked database holds up those behind it, and is given up after three attempts', async t => {
  const account = await syncedAccount('One')
  const { pid } = account.rows('INBOX')[0]!
  const tagId = db
    .prepare("INSERT INTO tags (name, color_hex) VALUES ('Brief', 'aa0000')")
    .run().lastInsertRowid
  // The failing action is in the middle, so the tag tells how far the rule has got: 1 after the
  // first action, 0 after the third.
  replaceAutomationRules([
    testRule(
      [],
      [
        ['add_tag', tagId],
        ['set_note', 'Late'],
        ['remove_tag', tagId],
      ],
      { id: 'locked' },
    ),
  ])
  // The trigger makes every new note fail with the message of a locked database, which is a
  // failure that may pass and is worth another attempt.
  db.exec(
    "CREATE TRIGGER locked BEFORE INSERT ON mail_note_metadata BEGIN SELECT raise(ABORT, 'database is locked'); END",
  )
  t.after(() => db.exec('DROP TRIGGER locked'))
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'locked', mailPids: [pid] })

  const clock = performance.now.bind(performance)
  let skippedMs = 0
  t.mock.method(performance, 'now', () => clock() + skippedMs)
  // The shifts add up: the three calls below look at 0, 30 and 60 seconds.
  const tagsAfter = async (ms: number) => {
    skippedMs += ms
    await processDeferredAutomationQueue()
    return getMailForMailPid(pid)!.tags.length
  }
  // At 0 and 30 seconds the note is still being tried and the tag is there, as its removal waits
  // behind it. At 60 seconds the note is given up, the tag goes, and the user is told once that an
  // action was not saved.
  assert.deepEqual([await tagsAfter(0), await tagsAfter(30_000), await tagsAfter(30_000)], [1, 1, 0])
  assert.equal(toasts(translate('mainProcess.automation.automationActionNotSaved')).length, 1)
})

test('a rule that is paused still keeps its mails from later ones, and no others', async () => {
  const account = await syncedAccount()
  // The target folder does not exist, so this rule cannot act. Were it simply passed over,
  // “Client” would fall to the next rule and into the trash, although the user meant to keep it
  // apart.
  replaceAutomationRules([
    testRule([['subject', 'contains', 'Client']], [['move_to_mailbox', account.mailboxId('Gone')]], {
      stopProcessing: true,
    }),
    testRule([], [['move_to_trash']]),
  ])
  for (const subject of ['Client', 'Offer']) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  await settleArrivals()
  // “Client” is held by the paused rule and stays. “Offer” does not fit that one and is trashed by
  // the second.
  assert.deepEqual(
    [await subjectsIn(account, 'INBOX'), await subjectsIn(account, 'Trash')],
    [['Client'], ['Offer']],
  )
})

test('a catastrophic pattern is told of once, and a rule whose folder is gone pauses and says why', async () => {
  const account = await syncedAccount()
  // A pattern with nested repetition takes exponential time on a long row of z that ends in
  // something else. It has to be broken off undecided. Under NONE, an undecided condition that
  // counted as “does not match” would put both mails into the trash.
  replaceAutomationRules([
    testRule([['subject', 'matches', '(z+)+$']], [['move_to_trash']], { matchMode: 'NONE' }),
    testRule([], [['mark_as_read'], ['move_to_mailbox', account.mailboxId('Gone')]], { id: 'paused' }),
  ])
  // The loop goes over the two characters of the string, which makes two mails of 60 z with a
  // digit at the end.
  for (const end of '12') await account.append('INBOX', testMail({ subject: `${'z'.repeat(60)}${end}` }))
  await account.sync()
  await settleArrivals()
  // Neither mail is marked as read. A paused rule leaves out all its actions, also those that come
  // before the one with the lost folder.
  assert.deepEqual(
    (await account.onServer('INBOX')).map(mail => mail.flags.has('\\Seen')),
    [false, false],
  )
  // Two mails ran into the pattern, but one toast is enough.
  assert.equal(toasts('(z+)+$').length, 1)
  assert.deepEqual(await requests['automation-rules:attention'](event), {
    paused: { reason: 'missing-folders', labels: [], folders: [`Gone (${account.user})`] },
  })
  // Running the rule by hand is refused as a whole, before it matters which mails were asked for.
  assert.equal(
    (await requests['automation-rules:run-on-mails'](event, { ruleId: 'paused', mailPids: [1] })).reason,
    'missing_folder',
  )
})

test('a run over a folder changes exactly the mails of its preview', async () => {
  const account = await syncedAccount('Bill 1', 'Bill 2', 'Hello')
  replaceAutomationRules([
    testRule(
      [['body', 'contains', 'of bill']],
      [['move_to_mailbox', account.mailboxId('Bills')], ['mark_as_read'], ['notify']],
      { id: 'bills' },
    ),
  ])
  const request = { ruleId: 'bills', mailboxId: account.mailboxId('INBOX') }
  const preview = await requests['automation-rules:folder-preview'](event, request)
  assert.ok('count' in preview)
  // A notification makes no sense for mails that are already there, so the preview names this
  // action as one that the run leaves out.
  assert.deepEqual([preview.count, preview.skipped], [2, ['notify']])
  // The third mail is changed to fit the rule after the preview was shown. It must be left alone,
  // as the user agreed to two mails.
  db.prepare("UPDATE mails SET body_search_text = 'of bill' WHERE pid = ?").run(account.rows('INBOX')[2]!.pid)

  const result = await requests['automation-rules:run-on-folder'](event, {
    ...request,
    jobId: 'job',
    previewId: preview.previewId,
  })
  // Compared in full, so the answer must have no further keys when nothing was skipped and no
  // integration failed.
  assert.deepEqual(result, { jobId: 'job', total: 2, done: 2, failed: 0, cancelled: false })
  assert.deepEqual(await subjectsIn(account, 'INBOX'), ['Hello'])
  assert.deepEqual(
    (await account.onServer('Bills')).map(mail => mail.flags.has('\\Seen')),
    [true, true],
  )
})

test('how a run over a folder ended is told where its window was closed meanwhile', async () => {
  const account = await syncedAccount('Bill 1', 'Bill 2')
  replaceAutomationRules([testRule([['subject', 'contains', 'Bill']], [['mark_as_read']], { id: 'bills' })])
  const mailboxId = account.mailboxId('INBOX')
  // The open window comes first, since the list of toasts is not emptied between the rounds. An
  // open page shows the result itself and gets no toast; for a closed one the toast is the only
  // sign of it.
  for (const isClosed of [false, true]) {
    const run = { jobId: 'job', ruleId: 'bills', mailboxId }
    await requests['automation-rules:run-on-folder'](eventOf(isClosed), run)
    assert.equal(toasts('Finished: 2 of 2 done.').length, isClosed ? 1 : 0)
  }
})

test('what a run over a folder still has to do with the mails that it moves is left to the next start', async () => {
  const account = await syncedAccount('Bill 1', 'Bill 2')
  const isBill: [string, string, string] = ['subject', 'contains', 'Bill']
  const toBills: [string, string] = ['move_to_mailbox', account.mailboxId('Bills')]
  // The first rule flags the mails after it has moved them, and by then a new run over the inbox
  // would not find them. The second rule takes the flags off again later.
  replaceAutomationRules([
    testRule([isBill], [toBills, ['set_flag_color', 'red']], { id: 'file' }),
    testRule([isBill], [['clear_flag_color']], { id: 'clear' }),
  ])
  const noted = () => readDeferredActions().filter(({ accountId }) => accountId === account.id)
  let leftByKill: ReturnType<typeof noted> = []
  // Keeps the notes as they are when the server has moved the mails and the flags are still to
  // come.
  const edit = (answer: string) => {
    leftByKill = noted()
    return answer
  }
  account.proxy.onAnswer(/ OK .*Move completed/, { edit }, 1)
  const run = (ruleId: string, path: string) =>
    requests['automation-rules:run-on-folder'](event, {
      jobId: 'job',
      ruleId,
      mailboxId: account.mailboxId(path),
    })
  await run('file', 'INBOX')
  // A run that has ended leaves no notes for this account.
  assert.deepEqual(noted(), [])
  // Without the flags it can be seen whether the restored notes bring them back.
  await run('clear', 'Bills')

  // The kept rows are written back and read as on a start after a crash. Both mails are flagged
  // again, so the notes held all that was left to do.
  for (const actions of leftByKill) keepDeferredActions(actions)
  loadDeferredActions()
  await processDeferredAutomationQueue()
  assert.deepEqual(
    (await account.onServer('Bills')).map(mail => mail.flags.has('\\Flagged')),
    [true, true],
  )
})

test('a run over a folder does its work though the full disk takes no note of it', async t => {
  const account = await syncedAccount('Bill 1', 'Bill 2')
  const actions: [string, string?][] = [['move_to_mailbox', account.mailboxId('Bills')], ['mark_as_read']]
  replaceAutomationRules([testRule([['subject', 'contains', 'Bill']], actions, { id: 'file' })])
  // ROLLBACK ends the whole transaction and not just the failing insert, as SQLite does when the
  // disk is full. The run has to cope with both, as the note is a precaution and not a condition
  // of the work.
  db.exec(
    "CREATE TRIGGER full BEFORE INSERT ON automation_deferred_actions BEGIN SELECT raise(ROLLBACK, 'disk is full'); END",
  )
  t.after(() => db.exec('DROP TRIGGER full'))
  const run = { jobId: 'full', ruleId: 'file', mailboxId: account.mailboxId('INBOX') }
  assert.partialDeepStrictEqual(await requests['automation-rules:run-on-folder'](event, run), { done: 2 })
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['Bill 1', 'Bill 2'])
})

test('a mail that another device has snoozed meets the rules, and stays snoozed', async () => {
  const account = await syncedAccount()
  // The folder is made by the other device, and a mail in it counts as snoozed there.
  await (await account.other()).mailboxCreate('Snoozed')
  replaceAutomationRules([
    testRule(
      [['subject', 'contains', 'Bill']],
      [
        ['set_flag_color', 'red'],
        ['move_to_mailbox', account.mailboxId('Bills')],
      ],
    ),
  ])
  await account.append('Snoozed', testMail({ subject: 'Bill' }))
  await account.sync()
  // The flag shows that the rule has met the mail. The move comes after it in the same rule, so it
  // has had its turn.
  await until(async () => (await account.onServer('Snoozed'))[0]?.flags.has('\\Flagged'))
  // A move that was merely put off would be carried out here and fail the checks below.
  await processDeferredAutomationQueue()
  assert.deepEqual(await subjectsIn(account, 'Snoozed'), ['Bill'])
  assert.deepEqual(await subjectsIn(account, 'Bills'), [])
})

test('what the user has filed on another device stays there, and what a server or a program files meets the rules', async () => {
  const account = await syncedAccount()
  const toBills = ['move_to_mailbox', account.mailboxId('Bills')] as [string, string]
  // The first rule names no folder, the second asks for Archive. That decides what may happen to a
  // mail which the user seems to have filed.
  replaceAutomationRules([
    testRule([['subject', 'contains', 'Bill']], [['set_flag_color', 'red'], toBills]),
    testRule(
      [
        ['mailbox', 'equals', account.mailboxId('Archive')],
        ['subject', 'equals', 'Report'],
      ],
      [toBills],
    ),
  ])
  // Four cases: a read mail in the inbox, a read one in Archive, which passes for filed by the
  // user, an unread one there, which passes for filed by a server or a program, and a report that
  // is read but fits the rule made for Archive. All but the second are to be moved.
  await account.append('INBOX', testMail({ subject: 'Bill, read' }), ['\\Seen'])
  await account.append('Archive', testMail({ subject: 'Bill, filed' }), ['\\Seen'])
  await account.append('Archive', testMail({ subject: 'Bill, unread' }))
  await account.append('Archive', testMail({ subject: 'Report' }), ['\\Seen'])
  await account.sync()
  await until(async () => (await account.onServer('Bills')).length === 3)
  // The filed mail still gets its flag. The rules do judge it, and it is just the move that they
  // leave out.
  await until(async () => (await account.onServer('Archive'))[0]?.flags.has('\\Flagged'))
  await processDeferredAutomationQueue()
  assert.deepEqual(await subjectsIn(account, 'Archive'), ['Bill, filed'])
})

test('a mail whose copy did not land is not moved away, and a run can be cancelled', async () => {
  const account = await syncedAccount('One', 'Two')
  replaceAutomationRules([
    testRule(
      [['from', 'contains', 'bob']],
      [['copy_to_mailbox', account.mailboxId('Bills')], ['move_to_trash']],
      { id: 'copy' },
    ),
  ])
  // Another client deletes the folder, and the app still believes in it. The copy therefore fails
  // on the server and not at an earlier check.
  await (await account.other()).mailboxDelete('Bills')
  const run = () =>
    requests['automation-rules:run-on-folder'](event, {
      jobId: 'job',
      ruleId: 'copy',
      mailboxId: account.mailboxId('INBOX'),
    })

  // The run is started but not awaited, so that the cancellation under the same job id comes
  // before its first mail.
  const cancelled = run()
  cancelBulkScopeAction('job')
  assert.partialDeepStrictEqual(await cancelled, { done: 0, cancelled: true })
  // Both copies fail, which must count as failed mails. The move into the trash is left out for
  // each, and the same holds for the run on single mails below.
  assert.partialDeepStrictEqual(await run(), { done: 0, failed: 2 })
  await requests['automation-rules:run-on-mails'](event, {
    ruleId: 'copy',
    mailPids: account.rows('INBOX').map(row => row.pid),
  })
  assert.deepEqual(await subjectsIn(account, 'INBOX'), ['One', 'Two'])
})

test('the user hears once why a rule cannot move mails into a folder that the account lacks, and each time that it failed', async () => {
  const account = await syncedAccount('Spam 1', 'Spam 2')
  // Removing the row makes an account that has no junk folder as far as the app knows.
  db.prepare('DELETE FROM mailboxes WHERE id = ?').run(account.mailboxId('Junk'))
  const [rule] = replaceAutomationRules([testRule([['subject', 'contains', 'Spam']], [['move_to_junk']])])
  const mailPids = account.rows('INBOX').map(mail => mail.pid)
  const result = await requests['automation-rules:run-on-mails'](event, { ruleId: rule!.id, mailPids })
  // The rule was applied to two mails and failed for both. The result counts each of them, while
  // the user sees the reason once.
  assert.partialDeepStrictEqual(result, { applied: 2, failed: 2 })
  assert.equal(toasts('has such a folder').length, 1)
})

test('a copy is not made beside the mail itself, unless that goes elsewhere', async () => {
  const account = await syncedAccount()
  await account.append('Bills', testMail({ subject: 'Bill' }))
  await account.sync()
  const mailboxId = account.mailboxId('Bills')
  const copy: [string, string] = ['copy_to_mailbox', mailboxId]
  const isBill: [string, string, string] = ['subject', 'equals', 'Bill']
  // Both rules copy into the folder where the mail already is. For the first that would be a plain
  // duplicate. For the second the copy has a purpose, as the original leaves for Archive.
  replaceAutomationRules([
    testRule([isBill], [copy], { id: 'copy' }),
    testRule([isBill], [copy, ['move_to_mailbox', account.mailboxId('Archive')]], { id: 'both' }),
  ])
  const run = (ruleId: string) =>
    requests['automation-rules:run-on-folder'](event, { jobId: 'job', ruleId, mailboxId })
  const mailPids = account.rows('Bills').map(row => row.pid)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'copy', mailPids })
  await processDeferredAutomationQueue()
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['Bill'])
  // The mail counts as done and not as failed, as there was nothing to do for it.
  assert.partialDeepStrictEqual(await run('copy'), { done: 1, failed: 0 })
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['Bill'])
  // Now the copy is made and the original is moved, which leaves one mail in each folder.
  await run('both')
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['Bill'])
  assert.deepEqual(await subjectsIn(account, 'Archive'), ['Bill'])
})

test('a webhook that does not answer holds up no other mail, and what follows on it still comes in order', async t => {
  // Holds the way to answer each slow call, so that the test decides when the service replies.
  // Calls for “quick” are answered at once.
  const answers: (() => void)[] = []
  const server = createServer(({ url }, response) =>
    url === '/quick' ? response.end() : answers.push(() => response.end()),
  )
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const endpoint = (id: string) => ({ id, name: id, url: url + id, enabled: true })
  saveConfig('webhooks', true, { endpoints: [endpoint('slow'), endpoint('quick')] })
  const account = await syncedAccount()
  const toBills = ['move_to_mailbox', account.mailboxId('Bills')] as [string, string]
  // The slow webhook is called before and after the move, so that its second call can prove the
  // order. The second rule fits the same mail and has to wait behind all of that.
  replaceAutomationRules([
    testRule([['subject', 'equals', 'Slow']], [['send_webhook', 'slow'], toBills, ['send_webhook', 'slow']]),
    testRule([['subject', 'equals', 'Slow']], [['mark_as_read']], { id: 'mark' }),
    testRule([['subject', 'equals', 'Quick']], [['send_webhook', 'quick'], toBills]),
  ])
  // Each mail has a sync of its own, so the first one's webhook is already pending when the second
  // one arrives.
  for (const subject of ['Slow', 'Quick']) {
    await account.append('INBOX', testMail({ subject }))
    await account.sync()
  }
  await until(async () => (await subjectsIn(account, 'Bills')).includes('Quick'))
  assert.deepEqual(await subjectsIn(account, 'INBOX'), ['Slow'])
  const mailPids = account.rows('INBOX').map(row => row.pid)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'mark', mailPids })
  const waiting = readDeferredActions<{ action: RuleAction }>().find(({ pid }) => pid === mailPids[0])
  // The first webhook call is on its way and no longer noted, so a start after a crash does not
  // repeat it. Behind it come the rest of the first rule, the second rule for the arriving mail,
  // and the same rule once more by hand.
  assert.deepEqual(
    waiting?.items.map(({ action }) => action.type),
    ['move_to_mailbox', 'send_webhook', 'mark_as_read', 'mark_as_read'],
    'after a crash it is not called again',
  )
  // A call that has gone out is waited for when the app quits. The race gives that promise one
  // turn of the event loop in which it must not be settled.
  const quit = workBeforeExitEnded().then(() => 'left it')
  assert.equal(await Promise.race([quit, setImmediate('waits')]), 'waits')
  answers[0]!()
  await until(() => answers.length === 2)
  // The second call has come in and the mail is already in Bills, so the move was made between the
  // two calls.
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['Quick', 'Slow'])
  // The second call is answered too, or it would stay open after the test.
  answers[1]!()
})

for (const away of ['the network', 'the service', 'the right address']) {
  test(`a mail is handed over, and only then filed, once ${away} is back`, async t => {
    const account = await syncedAccount('Order 1', 'Order 2')
    const server = createServer((_request, response) => response.end())
    await once(server.listen(0, '127.0.0.1'), 'listening')
    t.after(() => server.close())
    const { port } = server.address() as AddressInfo
    const url = `http://127.0.0.1:${port}/`
    // Goes through the request that the settings page uses and not straight to the stored
    // configuration, because saving has to wake the mails that wait for this service.
    const saveAddress = (address: string, enabled = true) =>
      integrationsSubsystem.requests['integrations:save'](event, 'webhooks', true, {
        endpoints: [{ id: 'desk', name: 'Desk', url: address, enabled }],
      })
    await saveAddress(away === 'the right address' ? 'http://127.0.0.1:1/' : url)
    replaceAutomationRules([
      testRule(
        [],
        [
          ['send_webhook', 'desk'],
          ['move_to_mailbox', account.mailboxId('Bills')],
        ],
        { id: 'order' },
      ),
    ])
    const clock = performance.now.bind(performance)
    const skip = (ms: number) => t.mock.method(performance, 'now', () => clock() + ms)
    // This is the way back for the wrong address: the right one is saved but switched off, and ten
    // minutes later the mails still have to wait. They may go out only when it is switched on.
    let comeBack: () => unknown = async () => {
      await saveAddress(url, false)
      skip(600_000)
      await processDeferredAutomationQueue()
      await setTimeout(100)
      await saveAddress(url)
    }
    if (away === 'the network') comeBack = goOffline(t)
    // The port is closed and later opened again under the same number, so the saved address stays
    // right all along.
    if (away === 'the service') {
      await promisify(server.close.bind(server))()
      comeBack = () => server.listen(port, '127.0.0.1')
    }
    const mailPids = account.rows('INBOX').map(row => row.pid)
    await requests['automation-rules:run-on-mails'](event, { ruleId: 'order', mailPids })
    await setTimeout(500)
    await workBeforeExitEnded()
    // The calls have been tried and have ended in vain. The mails must not have been filed without
    // being handed over.
    assert.equal(account.rows('INBOX').length, 2)

    let calls = 0
    server.on('request', () => calls++)
    await comeBack()
    // Nothing tells the app that a service is back, so its next attempt has to become due. The
    // network and a saved address give a sign of their own.
    if (away === 'the service') skip(300_000)
    await account.sync()
    await until(() => account.rows('Bills').length === 2)
    // Counted from the moment before the return: one call for each of the two mails, none of them
    // repeated.
    assert.equal(calls, 2)
  })
}

test('a webhook that is gone keeps a mail for a day, and its failure then names the mail', async t => {
  saveConfig('webhooks', true, {
    endpoints: [{ id: 'gone', name: 'Gone', url: 'http://127.0.0.1:1/', enabled: true }],
  })
  const account = await syncedAccount('Order 77')
  const toBills = ['move_to_mailbox', account.mailboxId('Bills')] as [string, string]
  replaceAutomationRules([testRule([], [['send_webhook', 'gone'], toBills], { id: 'gone' })])
  const mailPids = account.rows('INBOX').map(row => row.pid)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'gone', mailPids })
  const [clock, now] = [performance.now.bind(performance), Date.now()]
  // The check comes before the clock is moved, so it sees the state at 0, 1 and 23 hours: no
  // complaint, and the mail in its place. The round that moves to 25 hours passes the limit of a
  // day, which is judged after the loop.
  for (const hours of [1, 23, 25]) {
    await setTimeout(100)
    await workBeforeExitEnded()
    assert.deepEqual([toasts('“Order 77”').length, account.rows('INBOX').length], [0, 1])
    t.mock.method(performance, 'now', () => clock() + hours * 3_600_000)
    t.mock.method(Date, 'now', () => now + hours * 3_600_000)
    await processDeferredAutomationQueue()
  }
  // With the webhook given up, the rule goes on to the move.
  await until(async () => (await subjectsIn(account, 'Bills')).length === 1)
  // Many mails can wait for the same service, so the message has to say which one was not handed
  // over. A timeout of 0 goes with an error that the user should not overlook.
  assert.partialDeepStrictEqual(toasts('“Order 77”'), [{ type: 'error', timeoutMs: 0 }])
})

test('the windows hear of a note that a rule sets', async () => {
  const account = await syncedAccount('March')
  const mailPids = account.rows('INBOX').map(row => row.pid)
  replaceAutomationRules([testRule([], [['set_note', 'To pay']], { id: 'note' })])
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'note', mailPids })
  const told = world.sent('mail-note-updated').map(({ mailPid, note }) => [mailPid, note])
  // The last message is taken, as earlier tests have set notes as well.
  assert.deepEqual(told.at(-1), [mailPids[0], 'To pay'])
})

test('a rule that has waited for a service spares the note that the user has written meanwhile, and the next one goes on from there', async t => {
  const service = await startWebService({ 'POST /': () => 200 })
  t.after(service.stop)
  const saveAddress = (url: string) =>
    integrationsSubsystem.requests['integrations:save'](event, 'webhooks', true, {
      endpoints: [{ id: 'board', name: 'Board', url, enabled: true }],
    })
  // Nothing answers at this address, so both mails get stuck at the first action of the rule.
  await saveAddress('http://127.0.0.1:1/')
  const account = await syncedAccount('Noted', 'Filed')
  const moveTo = (path: string) => ['move_to_mailbox', account.mailboxId(path)] as [string, string]
  replaceAutomationRules([
    testRule([], [['send_webhook', 'board'], ['set_note', 'On the board'], moveTo('Bills')], { id: 'board' }),
    testRule([], [['set_note', 'Done'], moveTo('Archive')], { id: 'done' }),
  ])
  const [noted, filed] = ['Noted', 'Filed'].map(
    subject => account.rows('INBOX').find(mail => mail.subject === subject)!.pid,
  ) as [number, number]
  const run = (ruleId: string, ...mailPids: number[]) =>
    requests['automation-rules:run-on-mails'](event, { ruleId, mailPids })
  await run('board', noted, filed)
  await setTimeout(100)
  await workBeforeExitEnded()
  // The user writes on the first mail while its rule is waiting, and so before the rule gets to
  // its own note.
  setNoteForMail(noted, 'Ask Bob first')
  // The second mail gets another rule that has to wait behind the first.
  await run('done', filed)

  await saveAddress(service.url)
  await until(() => account.rows('INBOX').length === 0)
  await processDeferredAutomationQueue()
  const notes = (path: string) => account.rows(path).map(({ pid }) => getNoteForPid(pid)?.note)
  // “Noted” keeps the words of the user and is moved by the first rule. “Filed” gets “On the
  // board” and then “Done”: a note that a rule has just set is not one to be spared, so the second
  // rule may replace it and move the mail on to Archive.
  assert.deepEqual([notes('Bills'), notes('Archive')], [['Ask Bob first'], ['Done']])
})

for (const isBack of [true, false]) {
  test(`a mail waits for its task service while that is ${isBack ? 'signed in to again' : 'signed out, for a day'}`, async t => {
    // The service takes the new token and answers 401 to any other, as it would after the sign-in
    // has run out.
    const service = await startWebService({
      'POST /ex/jira/site/rest/api/3/issue': ({ headers }) =>
        headers.authorization === 'Bearer new' ? {} : 401,
    })
    t.after(service.stop)
    settings().set('integrationServers.atlassianApi', service.url)
    // Settings are patched first and then saved through the request, which makes the waiting mails
    // try again. The short wait lets these calls start, and the next line lets them end, so each
    // step below begins from a settled state.
    const change = async (changes: object) => {
      patchSettings('jira', changes)
      await integrationsSubsystem.requests['integrations:save'](event, 'jira', true, {})
      await setTimeout(100)
      await workBeforeExitEnded()
    }
    await change({ token: 'old', connectionId: 'first', cloudId: 'site' })
    const account = await syncedAccount('Order')
    const target = { cloudId: 'site', projectId: 'p', issueTypeId: 't' }
    const toBills = ['move_to_mailbox', account.mailboxId('Bills')] as [string, string]
    replaceAutomationRules([testRule([], [['send_to_jira', target], toBills], { id: 'order' })])
    const mailPids = account.rows('INBOX').map(row => row.pid)
    await requests['automation-rules:run-on-mails'](event, { ruleId: 'order', mailPids })

    // Saving without a change causes another attempt with the refused token, which must not use up
    // the mail's patience.
    await change({})
    await change({ token: '', connectionId: '', cloudId: '' })
    // The user has signed in, but no site is chosen yet. The mail must go on waiting, as the next
    // check shows.
    if (isBack) await change({ token: 'new', connectionId: 'second' })
    assert.deepEqual(await subjectsIn(account, 'INBOX'), ['Order'])
    const now = Date.now()
    // One hour over a day: the mail is then given up for the service and filed without a task.
    if (!isBack) t.mock.method(Date, 'now', () => now + 25 * 3_600_000)
    await change(isBack ? { cloudId: 'site' } : {})
    await until(async () => (await subjectsIn(account, 'Bills')).length === 1)
    const made = service.received.filter(({ headers }) => headers.authorization === 'Bearer new')
    // Only calls with the new token could have made anything: one if the user came back, none
    // otherwise.
    assert.equal(made.length, isBack ? 1 : 0)
  })
}

test('what waits for a service goes by what its rule says by then, unless the user has run that by hand', async t => {
  const called: string[] = []
  const server = createServer((request, response) => {
    called.push(request.url!)
    response.end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const { port } = server.address() as AddressInfo
  // The server was opened just to get a free port. It is closed now, and the addresses below lead
  // nowhere until it listens there again.
  await promisify(server.close.bind(server))()
  const endpoints = ['wrong', 'right'].map(id => ({
    id,
    name: id,
    url: `http://127.0.0.1:${port}/${id}`,
    enabled: true,
  }))
  saveConfig('webhooks', true, { endpoints })
  const account = await syncedAccount('By hand')
  const toBills = ['move_to_mailbox', account.mailboxId('Bills')] as [string, string]
  const names = ['Deleted', 'Switched off', 'Off and on', 'Corrected', 'Used for others']
  // Each rule takes the mail whose subject is its own name, so the names in the results tell what
  // became of which rule.
  const ruleOf = (name: string, webhook = 'wrong', enabled = true) =>
    testRule([['subject', 'equals', name]], [['send_webhook', webhook], toBills], { id: name, enabled })
  replaceAutomationRules(['By hand', ...names].map(name => ruleOf(name)))
  const mailPids = account.rows('INBOX').map(row => row.pid)
  await requests['automation-rules:run-on-mails'](event, { ruleId: 'By hand', mailPids })
  for (const subject of names) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  const waiting = () => readDeferredActions().filter(({ accountId }) => accountId === account.id).length
  // Six mails wait: one that the user ran by hand and five that met their rules on arrival.
  await until(() => settleArrivals().then(() => waiting() === 6))
  await workBeforeExitEnded()

  await once(server.listen(port, '127.0.0.1'), 'listening')
  // “By hand” and “Deleted” are not on the list and so are removed. “Used for others” keeps its id
  // but has a new condition and action, and its old webhook must not be called in the name of the
  // new rule.
  const changed = [
    ruleOf('Switched off', 'wrong', false),
    ruleOf('Corrected', 'right'),
    testRule([['subject', 'equals', 'Advertisement']], [['move_to_trash']], { id: 'Used for others' }),
  ]
  const clock = performance.now.bind(performance)
  const skip = (minutes: number) => t.mock.method(performance, 'now', () => clock() + minutes * 60_000)
  // With the last rule off, two calls go out: “By hand”, which holds although its rule is gone,
  // and “Corrected” to its new address. Switched on again, that rule adds the third.
  for (const [isOn, calls] of [
    [false, 2],
    [true, 3],
  ] as const) {
    await until(async () => {
      await requests['automation-rules:replace'](event, [...changed, ruleOf('Off and on', 'wrong', isOn)])
      return called.length === calls
    })
    skip(10)
    // Of the six, two have been called and two are dropped as their rules no longer want it, which
    // leaves 2. After “Off and on” has been called too, “Switched off” alone is waiting.
    await until(() => processDeferredAutomationQueue().then(() => waiting() === (isOn ? 1 : 2)))
  }
  skip(100)
  const now = Date.now()
  t.mock.method(Date, 'now', () => now + 25 * 3_600_000)
  // After more than a day the last one is given up as well.
  await until(() => processDeferredAutomationQueue().then(() => waiting() === 0))
  assert.deepEqual(called.sort(), ['/right', '/wrong', '/wrong'])
  assert.deepEqual(await subjectsIn(account, 'Bills'), ['By hand', 'Corrected', 'Off and on'])
  // None of these three was handed over, so none was filed either.
  assert.deepEqual(await subjectsIn(account, 'INBOX'), ['Deleted', 'Switched off', 'Used for others'])
})

for (const fate of ['switched off', 'deleted']) {
  test(`a rule that is run by hand on a mail does not wait for one that is ${fate} by then`, async () => {
    saveConfig('webhooks', true, {
      endpoints: [{ id: 'away', name: 'Away', url: 'http://127.0.0.1:1/', enabled: true }],
    })
    const account = await syncedAccount()
    const ruleWith = (enabled: boolean) =>
      testRule([['from', 'contains', 'bob']], [['send_webhook', 'away']], { id: 'waiting', enabled })
    const file = testRule([], [['move_to_mailbox', account.mailboxId('Bills')]], { id: 'file' })
    replaceAutomationRules([ruleWith(true)])
    await account.append('INBOX', testMail({ subject: 'March' }))
    await account.sync()
    // The away time on the first item shows that the webhook has been tried in vain and the mail
    // is really waiting. Without this check the rule might change before its first attempt.
    const hasTried = () =>
      readDeferredActions<{ awayMs?: number }>().some(
        ({ accountId, items }) => accountId === account.id && items[0]?.awayMs,
      )
    await until(() => settleArrivals().then(hasTried))

    // In one case the waiting rule stays on the list but is disabled, in the other it is gone.
    // Either way it must not stand in front of what the user asks for now.
    const rules = fate === 'deleted' ? [file] : [ruleWith(false), file]
    await requests['automation-rules:replace'](event, rules)
    await processDeferredAutomationQueue()
    const mailPids = account.rows('INBOX').map(row => row.pid)
    await requests['automation-rules:run-on-mails'](event, { ruleId: 'file', mailPids })
    await until(async () => (await subjectsIn(account, 'Bills')).length === 1)
  })
}

test('a webhook is called for an arriving mail, and no more than five times in a row in vain over a folder', async t => {
  let calls = 0
  // The first call, for the arriving mail, succeeds. From the second on the service answers 404.
  const server = createServer((_request, response) => response.writeHead(++calls === 1 ? 200 : 404).end())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  // Without retries each failed mail means one call, so failures and calls can be counted alike.
  saveConfig('webhooks', true, {
    endpoints: [{ id: 'hook', name: 'Hook', url, enabled: true, retryCount: 0 }],
  })
  // The string is spread into its characters, which makes six mails. They are synced before the
  // rule exists, so it does not act on them until the folder run.
  const account = await syncedAccount(...'123456')
  replaceAutomationRules([
    testRule([['from', 'contains', 'bob']], [['send_webhook', 'hook']], { id: 'hook' }),
  ])
  await account.append('INBOX', testMail())
  await account.sync()
  await until(() => calls === 1)
  const result = await requests['automation-rules:run-on-folder'](event, {
    jobId: 'job',
    ruleId: 'hook',
    mailboxId: account.mailboxId('INBOX'),
  })
  // With the arriving mail the folder holds seven. Five failures in a row stop the webhook, and
  // the other two are skipped without a call. All seven count as done, as a failed webhook does
  // not make the mail fail.
  assert.partialDeepStrictEqual(result, { done: 7, extra: { integrationFailures: 5, integrationSkipped: 2 } })
})

test('mails that are deleted during a run over a folder do not end the calls of its webhook', async t => {
  const account = await syncedAccount(...'1234567')
  let calls = 0
  const server = createServer(async (request, response) => {
    const called = await json(request)
    // The run takes the mails in no particular order.
    const others = account.rows('INBOX').filter(({ subject }) => subject !== called)
    // During the first call five of the other mails vanish from the database, while the one being
    // sent is spared. Of the seven, one is under way and one is left.
    if (++calls === 1)
      for (const { pid } of others.slice(0, 5)) db.prepare('DELETE FROM mails WHERE pid = ?').run(pid)
    response.end()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  // The payload is the subject alone, by which the service knows the mail of the call.
  const endpoint = { id: 'all', name: 'All', url, enabled: true, payloadTemplate: '{{subject}}' }
  saveConfig('webhooks', true, { endpoints: [endpoint] })
  replaceAutomationRules([testRule([['from', 'contains', 'bob']], [['send_webhook', 'all']], { id: 'all' })])
  const result = await requests['automation-rules:run-on-folder'](event, {
    jobId: 'job',
    ruleId: 'all',
    mailboxId: account.mailboxId('INBOX'),
  })
  // The five failures lie with the mails and not with the webhook. Their streak has a limit of 25
  // in place of 5, so the last mail is still sent and nothing is skipped.
  assert.partialDeepStrictEqual(result, { done: 7, extra: { integrationFailures: 5 } })
  // One call for the mail that was under way and one for the mail that was left; the deleted ones
  // caused none.
  assert.equal(calls, 2)
})

// The last one, as from then on no request leaves the app.
test('a webhook that has not reached its service when the app quits is called after the next start', async t => {
  const sockets: Socket[] = []
  // Takes connections but never says a word. For an https address the handshake then does not end,
  // so the request itself has not gone out.
  const silent = createTcpServer(socket => sockets.push(socket))
  await once(silent.listen(0, '127.0.0.1'), 'listening')
  t.after(() => {
    silent.close()
    // A server that is closed still waits for its open connections, so these are ended here.
    for (const socket of sockets) socket.destroy()
  })
  const urls = {
    silent: `https://127.0.0.1:${(silent.address() as AddressInfo).port}/`,
    refused: 'http://127.0.0.1:1/',
  }
  const endpoints = Object.entries(urls).map(([id, url]) => ({
    id,
    name: id,
    url,
    enabled: true,
    retryCount: 3,
  }))
  saveConfig('webhooks', true, { endpoints })
  const accountIds: number[] = []
  // Each round sets up an account anew, and that clears the rule of the round before. The work
  // noted for the first mail must remain all the same, as it was started by hand.
  for (const ruleId of Object.keys(urls)) {
    const account = await syncedAccount('Order')
    replaceAutomationRules([testRule([], [['send_webhook', ruleId], ['move_to_trash']], { id: ruleId })])
    const mailPids = account.rows('INBOX').map(row => row.pid)
    await requests['automation-rules:run-on-mails'](event, { ruleId, mailPids })
    accountIds.push(account.id)
  }
  await until(() => sockets.length > 0)

  // As on quitting: requests that have not reached their service are broken off, also those that
  // would be retried. The wait after it is limited to half a second.
  giveUpUnsentRequests()
  await Promise.race([workBeforeExitEnded(), setTimeout(500)])
  const left = readDeferredActions<{ action: RuleAction }>().filter(({ accountId }) =>
    accountIds.includes(accountId),
  )
  // The webhook is still noted in front of the move for both accounts. Since no service has got
  // the call, it can be repeated after the next start without being made twice.
  assert.deepEqual(
    left.map(({ items }) => items.map(({ action }) => action.type)),
    accountIds.map(() => ['send_webhook', 'move_to_trash']),
  )
})
