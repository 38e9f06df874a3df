/*
 * Runs whole migrations through the request handlers, between accounts on a test mail server, and
 * compares what arrives byte for byte. `pair` creates the accounts and the config, `migrate`
 * starts a run and waits for its completion message, and a proxy in front of each account cuts,
 * delays, refuses or edits chosen lines. The internal date of a mail carries its number, so a
 * pattern on an APPEND's date picks out one mail. The tests share one world and one state folder,
 * so each adds accounts of its own and lets its run end before the next test begins.
 */
import assert from 'node:assert/strict'
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { after, type TestContext, test } from 'node:test'
import { removeMailAccountInSteps } from '#main/app/AccountRemoval.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { unfinishedWorkOf } from '#main/owed/removals.ts'
import type { RequestEvent } from '#platform/types.ts'
import { startGmail } from '#test/servers/gmail.ts'
import { startMailWorld, type TestAccount, testMail, until } from '#test/syncedAccount.ts'
import { deleteDeltaStatesForAccount } from './deltaState.ts'
import { imapMigrationRequests as requests, stopImapMigration } from './imapMigrationRequests.ts'
import type { ImapMigrationConfig } from './imapModel.ts'

const world = await startMailWorld()
after(world.close)
const event = {} as RequestEvent
const stateFolder = join(world.database.folder, 'imap-migration-state')

/** Two accounts, the first with mails in its inbox; every third has no Message-ID. */
async function pair(count: number, changes: Partial<ImapMigrationConfig> = {}) {
  const [from, to] = [await world.addAccount(), await world.addAccount()]
  // Mail n is dated n + 1 January 2020 and, as the inbox starts out empty, is expected under UID n
  // + 1. The mails of 2, 5 and 8 January have no Message-ID; those of even days carry `\Seen` and
  // the keyword `garden`.
  for (let n = 0; n < count; n++) {
    const mail = testMail({ body: `Grüße ${n}`, headers: n % 3 === 1 ? { 'Message-ID': null } : {} })
    await (await from.other()).append(
      'INBOX',
      mail,
      n % 2 ? ['\\Seen', 'garden'] : [],
      new Date(Date.UTC(2020, 0, n + 1)),
    )
  }
  // The source is an account of the app and the destination a typed-in login, so most runs go
  // through both kinds of endpoint. A batch of 4 means fetches such as `1:4` and `5:8`, which some
  // tests look for.
  const config: ImapMigrationConfig = {
    source: { mode: 'existing', accountId: from.id },
    destination: {
      mode: 'manual',
      host: '127.0.0.1',
      port: to.proxy.port,
      secure: false,
      username: to.user,
      password: 'secret',
    },
    folderMappings: [
      { sourcePath: 'INBOX', destinationPath: 'Old/Inbox', enabled: true, sourceMessageCount: count },
    ],
    deltaMode: true,
    batchSize: 4,
    maxRetries: 3,
    ...changes,
  }
  const original = await contentOf(from, 'INBOX')
  const isCopiedOnce = async () => {
    // Copies may arrive in another order, so both lists are sorted; a mail that came twice makes
    // them differ in length. The source is compared unsorted, to show that the run left it
    // untouched, flags included.
    assert.deepEqual((await contentOf(to, 'Old/Inbox')).sort(), original.toSorted())
    assert.deepEqual(await contentOf(from, 'INBOX'), original)
  }
  return { from, to, config, isCopiedOnce }
}

async function contentOf(account: TestAccount, path: string): Promise<string[]> {
  const mails = await (await account.other(path)).fetchAll('1:*', {
    source: true,
    flags: true,
    internalDate: true,
  })
  // `\Recent` is set by the server for a session and cannot be copied, so it is left out. Flags
  // are sorted because their order means nothing.
  return mails.map(({ source, flags, internalDate }) =>
    JSON.stringify([internalDate, [...flags!].filter(flag => flag !== '\\Recent').sort(), String(source)]),
  )
}

function migrate(config: ImapMigrationConfig, channel: 'start' | 'retry-failed' = 'start') {
  const started = requests[`imap-migrate:${channel}`](event, config)
  assert.ok(started.ok)
  // Messages of earlier runs stay in the list, so the result is picked by the session id of the
  // run just started.
  return until(() =>
    world.sent('imap-migrate:complete').find(({ sessionId }) => sessionId === started.sessionId),
  )
}

const wait = () => requests['imap-migrate:session']()?.progress?.connectionWait

/** Holds the APPEND of that day's mail back; resolves once it was sent. */
function heldAppend({ proxy }: TestAccount, day: number) {
  // The day may be written as `3` or `03`, hence the optional zero. The list of commands is
  // searched from its beginning: an APPEND of the same day from an earlier run would end the wait
  // at once.
  const append = new RegExp(` APPEND .*\\b0?${day}-Jan-2020`)
  proxy.onCommand(append, { delay: 3_000 }, 1)
  return until(() => proxy.commands.some(line => append.test(line)))
}

/** Returns the function by which the test tells the next run whether there is a network. */
function takeOverNetwork(t: TestContext) {
  let isOnline = true
  t.mock.getter(networkMonitor, 'isOnline', () => isOnline)
  const onChange = t.mock.method(networkMonitor, 'onChange')
  return (verdict: boolean) => {
    isOnline = verdict
    // The verdict goes to the listener registered last, so a run must have started after the
    // takeover and before this is called.
    onChange.mock.calls.at(-1)!.arguments[0](verdict)
  }
}

test('every mail arrives once with bytes, flags and date, although both lines are cut', async () => {
  const { from, to, config, isCopiedOnce } = await pair(10)
  // A cut `before` is meant to lose the command, a cut `after` just its answer, so that the server
  // may already hold the mail. The second of January has no Message-ID and the fourth has one, so
  // the search for a possible copy is tried both ways.
  from.proxy.onCommand(/ SEARCH /, { cut: 'before' }, 1)
  from.proxy.onAnswer(/^\* 7 FETCH/, { cut: 'before' }, 2)
  to.proxy.onCommand(/ APPEND .*\b0?2-Jan-2020/, { cut: 'after' }, 1)
  to.proxy.onCommand(/ APPEND .*\b0?4-Jan-2020/, { cut: 'after' }, 1)
  to.proxy.onCommand(/ APPEND .*\b0?6-Jan-2020/, { cut: 'before' }, 1)
  const logins = (await world.server()).logins(to.user)
  assert.partialDeepStrictEqual(await migrate(config), { success: true, totalMigrated: 10, totalFailed: 0 })
  // One login to start with, and one more for each of the three cut APPENDs.
  assert.equal((await world.server()).logins(to.user) - logins, 4)
  await isCopiedOnce()

  // With the state of the first run, just the two new mails are looked at: one is copied, and the
  // one flagged `\Deleted` is counted apart. The source then holds 10 + 2 = 12.
  await from.append('INBOX', testMail())
  await from.append('INBOX', testMail(), ['\\Deleted'])
  assert.partialDeepStrictEqual(await migrate(config), {
    success: true,
    totalMigrated: 1,
    totalDeletedSkipped: 1,
  })
  assert.equal((await contentOf(from, 'INBOX')).length, 12)
})

test('what a full destination refused is retried, also after the source was renumbered', async () => {
  const { from, to, config, isCopiedOnce } = await pair(4)
  // Without a limit on its uses the refusal holds until `clear`: days 1 and 3 fail, days 2 and 4
  // arrive.
  to.proxy.onCommand(/ APPEND .*\b0?[13]-Jan-2020/, { refuse: 'NO [OVERQUOTA] Mailbox is full' })
  const full = await migrate(config)
  assert.partialDeepStrictEqual(full, { success: false, totalMigrated: 2, totalFailed: 2, pendingFailed: 2 })
  assert.match(full.errors[0]!.error, /Mailbox is full/)

  to.proxy.clear()
  // The failed mails were noted with UIDs of the old numbering, so the retry has to find them
  // another way.
  await (await world.server()).setUidValidity(from.user, 'INBOX', 77)
  const remembered = requests['imap-migrate:session']()!.config
  assert.doesNotMatch(JSON.stringify(remembered), /secret/)
  // The remembered config comes without its password. The unchanged destination can still be used
  // for the retry below, but one that differs in `starttls` is treated as a new login that lacks a
  // password.
  const elsewhere = { ...remembered.destination, starttls: true }
  assert.partialDeepStrictEqual(await requests['imap-migrate:validate-connection'](event, elsewhere), {
    error: 'Enter the server, port, user name and password.',
  })
  assert.partialDeepStrictEqual(await migrate(remembered, 'retry-failed'), {
    success: true,
    totalMigrated: 2,
    pendingFailed: 0,
  })
  await isCopiedOnce()
})

test('a retry does not say that everything is copied while other mails wait, left by a run or new', async () => {
  const { from, to, config, isCopiedOnce } = await pair(9)
  const later = { sourcePath: 'Sent', destinationPath: 'Sent', enabled: true, sourceMessageCount: 1 }
  to.proxy.onCommand(/ APPEND .*\b0?1-Jan-2020/, { refuse: 'NO [OVERQUOTA] Mailbox is full' }, 1)
  const run = migrate(config)
  await heldAppend(to, 3)
  requests['imap-migrate:cancel']()
  assert.partialDeepStrictEqual(await run, { success: false, pendingFailed: 1 })
  // The one refused mail arrives, yet the run is no success, since the cancel left mails behind
  // that no run has come to.
  const retry = { success: false, totalMigrated: 1, pendingFailed: 0 }
  assert.partialDeepStrictEqual(await migrate(config, 'retry-failed'), retry)
  assert.partialDeepStrictEqual(await migrate(config), { success: true })
  await isCopiedOnce()
  const more = { ...config, folderMappings: [...config.folderMappings, later] }
  await from.append('Sent', testMail())
  assert.partialDeepStrictEqual(await migrate(more, 'retry-failed'), { success: false }, 'ticked since')

  // The inbox is done by now, so the first APPEND is that of the mail in `Sent`, which is refused
  // and left for the retry.
  to.proxy.onCommand(/ APPEND /, { refuse: 'NO [OVERQUOTA] Mailbox is full' }, 1)
  assert.partialDeepStrictEqual(await migrate(more), { success: false, pendingFailed: 1 })
  await from.append('INBOX', testMail())
  assert.partialDeepStrictEqual(await migrate(more, 'retry-failed'), retry, 'arrived since')
  assert.partialDeepStrictEqual(await migrate(more), { success: true, totalMigrated: 1 })
})

test('a full destination ends the run before all mails are downloaded for nothing', async () => {
  const { from, to, config, isCopiedOnce } = await pair(20)
  // The pattern covers days 3 to 20 and leaves room for two mails.
  to.proxy.onCommand(/ APPEND .*\b(0?[3-9]|[12]\d)-Jan-2020/, { refuse: 'NO [OVERQUOTA] Mailbox is full' })
  const full = await migrate(config)
  // Two arrive and nine are listed as failed; the other nine of the twenty are neither, because
  // the run ended early. The last batch, `17:20`, must not even have been fetched.
  assert.partialDeepStrictEqual(full, { success: false, totalMigrated: 2, pendingFailed: 9 })
  assert.match(full.errors.at(-1)!.error, /has no room for more mail/)
  assert.ok(!from.proxy.commands.some(line => / FETCH 17:20 /.test(line)))
  to.proxy.clear()
  assert.partialDeepStrictEqual(await migrate(config), { success: true })
  await isCopiedOnce()
})

test("the folders in which Gmail shows other folders' mails again are told by their role", async t => {
  const gmail = await startGmail()
  t.after(gmail.stop)
  const { user: username, ...login } = gmail.login
  const endpoint = { ...login, mode: 'manual', host: '127.0.0.1', secure: false, username } as const
  const answer = await requests['imap-migrate:validate-connection'](event, endpoint)
  assert.ok(answer.ok)
  const roles = Object.fromEntries(answer.folders.map(({ path, specialUse }) => [path, specialUse]))
  assert.partialDeepStrictEqual(roles, {
    '[Gmail]/All Mail': '\\All',
    '[Gmail]/Important': '\\Important',
    Work: '',
  })
})

test('a refused mail is retried although another one with its Message-ID has arrived', async () => {
  const { from, to, config } = await pair(1)
  // The twins differ in body and date but share their Message-ID. Day 2 arrives and day 3 is
  // refused, so a retry that went by the Message-ID alone would take the second for copied.
  for (const day of [2, 3]) {
    const mail = testMail({ body: `Twin ${day}`, headers: { 'Message-ID': '<twin@example.org>' } })
    await (await from.other()).append('INBOX', mail, [], new Date(Date.UTC(2020, 0, day)))
  }
  to.proxy.onCommand(/ APPEND .*\b0?3-Jan-2020/, { refuse: 'NO [OVERQUOTA] Mailbox is full' })
  assert.partialDeepStrictEqual(await migrate(config), { totalMigrated: 2, totalFailed: 1 })
  to.proxy.clear()
  assert.partialDeepStrictEqual(await migrate(config, 'retry-failed'), { success: true, totalMigrated: 1 })
})

test('a later run copies a new mail under an old Message-ID, and none again from a renumbered folder', async () => {
  const { from, to, config } = await pair(1)
  const append = (subject: string, id: string | null) =>
    from.append('INBOX', testMail({ subject, headers: { 'Message-ID': id } }))
  await append('first', '<twin@example.org>')
  await append('scan', null)
  // One mail from `pair`, the first twin, and the scan without a Message-ID.
  assert.partialDeepStrictEqual(await migrate(config), { totalMigrated: 3 })
  await append('second', '<twin@example.org>')
  assert.partialDeepStrictEqual(await migrate(config), { totalMigrated: 1 })
  await (await world.server()).setUidValidity(from.user, 'INBOX', 78)
  // The new numbering makes the saved cursor worthless, so all four mails are looked at again and
  // recognised, the scan without a Message-ID among them.
  assert.partialDeepStrictEqual(await migrate(config), { totalMigrated: 0, totalSkipped: 4 })
  assert.equal((await contentOf(to, 'Old/Inbox')).length, 4)
})

test('an APPEND that stayed without an answer is looked for by the next run', async () => {
  // Without retries the first loss already fails the mail, which leaves the question of whether it
  // arrived to the next run.
  const { to, config, isCopiedOnce } = await pair(3, { maxRetries: 0 })
  to.proxy.onCommand(/ APPEND .*\b0?2-Jan-2020/, { cut: 'after' }, 1)
  assert.partialDeepStrictEqual(await migrate(config), {
    totalFailed: 1,
    errors: [{ uid: 2, retryable: true }],
  })
  assert.partialDeepStrictEqual(await migrate(config), { success: true, totalMigrated: 1 })
  await isCopiedOnce()
})

test('a mail that always breaks the line is given up, and the others arrive', async () => {
  const { from, config } = await pair(5, { maxRetries: 1 })
  // The cut has no limit, so mail 2 breaks each connection that asks for it. After its one retry
  // it is given up, and the other four are copied.
  from.proxy.onAnswer(/^\* 2 FETCH/, { cut: 'before' })
  assert.partialDeepStrictEqual(await migrate(config), {
    totalMigrated: 4,
    pendingFailed: 1,
    errors: [{ uid: 2, retried: 1 }],
  })
})

for (const [how, answer] of [
  ['leaves out', 'OK Fetch completed'],
  ['refuses', 'NO Some messages could not be FETCHed (Failure)'],
] as const) {
  test(`a mail that the source ${how} fails alone, and is copied once it can be read`, async () => {
    const { from, config, isCopiedOnce } = await pair(5)
    let ending = ''
    // Mail 2 is answered under UID 99, so the client gets nothing for the UID it asked for. The
    // untagged line also sets `ending`, which replaces the next completion line and is then
    // cleared, so fetches without mail 2 keep their own ending.
    const edit = (line: string) => {
      const edited = line.replace('(UID 2 ', '(UID 99 ').replace(/OK Fetch.*/, ended => ending || ended)
      ending = line.startsWith('*') ? answer : ''
      return edited
    }
    from.proxy.onAnswer(/^\* 2 FETCH|OK Fetch/, { edit })
    assert.partialDeepStrictEqual(await migrate(config), {
      success: false,
      totalMigrated: 4,
      pendingFailed: 1,
      errors: [{ uid: 2, retryable: true }],
    })
    from.proxy.clear()
    assert.partialDeepStrictEqual(await migrate(config, 'retry-failed'), { success: true, totalMigrated: 1 })
    await isCopiedOnce()
  })
}

test('the rest of a run that copies everything anew is all that it has not copied', async () => {
  const { to, config } = await pair(5)
  assert.partialDeepStrictEqual(await migrate(config), { success: true })
  // Otherwise `heldAppend` would find the first run's APPEND of day 3 and the cancel would come
  // too early.
  to.proxy.commands.length = 0
  const anew = migrate({ ...config, deltaMode: false })
  await heldAppend(to, 3)
  requests['imap-migrate:cancel']()
  await anew
  assert.partialDeepStrictEqual(await migrate(config), { success: true })
  // Five copies from the first run and five from the one that copied anew. Had the last run
  // started over, or taken the old copies for new ones, the sum would differ.
  assert.equal((await contentOf(to, 'Old/Inbox')).length, 10)
})

for (const [how, stop] of [
  ['a cancel', requests['imap-migrate:cancel']],
  ['quitting', stopImapMigration],
] as const) {
  test(`a run that starts right after ${how} goes on where that one stopped`, async () => {
    const { to, config, isCopiedOnce } = await pair(9)
    // The held APPEND keeps the first run busy while a second start and a dismissal are tried;
    // both must be turned down.
    to.proxy.onCommand(/ APPEND .*\b0?5-Jan-2020/, { delay: 500 }, 1)
    const first = migrate(config)
    assert.equal(requests['imap-migrate:start'](event, config).ok, false)
    await until(() => to.proxy.commands.some(line => /APPEND .*\b0?5-Jan-2020/.test(line)))
    assert.equal(requests['imap-migrate:dismiss'](), false)
    await stop()
    // The second run starts before the first one's result has been read. The first reports no
    // failure, as a mail interrupted by a stop is not a failed one.
    const second = migrate(config)
    assert.partialDeepStrictEqual(await first, { success: false, totalFailed: 0 })
    assert.partialDeepStrictEqual(await second, { success: true })
    await isCopiedOnce()
  })
}

test('a missing folder fails alone, a refused sign-in ends the run, and a removed account leaves no state', async () => {
  const { from, to, config } = await pair(2)
  const missing = {
    sourcePath: 'constructor',
    destinationPath: 'constructor',
    enabled: true,
    sourceMessageCount: 0,
  }
  assert.partialDeepStrictEqual(
    await migrate({ ...config, folderMappings: [missing, ...config.folderMappings] }),
    {
      success: false,
      folderResults: [{ folderError: true }, { migrated: 2 }],
    },
  )
  const refused = await migrate({ ...config, destination: { ...config.destination, password: 'wrong' } })
  // The error names the side that refused, since the user has two logins to choose from.
  assert.ok(refused.errors[0]!.error.startsWith(`${to.user} (127.0.0.1): `))
  assert.equal(world.sent('imap-migrate:progress').at(-1)!.phase, 'error')

  const before = readdirSync(stateFolder)
  deleteDeltaStatesForAccount(from.id)
  const removed = before.filter(name => !existsSync(join(stateFolder, name)))
  // An account of the app is named by its id, a typed-in side by host and user, where characters
  // such as `@` become `_`.
  assert.deepEqual(removed, [`account-${from.id}__127.0.0.1_${to.user.replace('@', '_')}.json`])
})

test('what was copied before a backup was restored, or by another computer, is copied again only if it was deleted', async () => {
  const { from, to, config } = await pair(5)
  assert.partialDeepStrictEqual(await migrate(config), { totalMigrated: 5 })
  deleteDeltaStatesForAccount(from.id)
  await from.append('INBOX', testMail())
  // Flagged but not expunged, this copy counts as deleted. Of the six source mails four are
  // recognised; the new one and this one are copied, which makes 5 + 2 = 7 in the destination.
  await (await to.other('Old/Inbox')).messageFlagsAdd('1', ['\\Deleted'])
  assert.partialDeepStrictEqual(await migrate(config), { success: true, totalMigrated: 2, totalSkipped: 4 })
  assert.equal((await contentOf(to, 'Old/Inbox')).length, 7)
})

test('while the disk refuses the state of earlier runs, nothing is copied a second time', async () => {
  const { to, config, isCopiedOnce } = await pair(2)
  assert.partialDeepStrictEqual(await migrate(config), { success: true })
  const state = join(
    stateFolder,
    readdirSync(stateFolder).find(name => name.includes(to.user.replace('@', '_')))!,
  )
  renameSync(state, `${state}.away`)
  // A directory under the file's name exists but cannot be read as a file, so loading the state
  // throws. The run has to stop there: with an empty state it would look as if nothing had been
  // copied yet.
  mkdirSync(state)
  assert.partialDeepStrictEqual(await migrate(config), { success: false, totalMigrated: 0 })
  rmdirSync(state)
  renameSync(`${state}.away`, state)
  assert.partialDeepStrictEqual(await migrate(config), { success: true, totalMigrated: 0 })
  await isCopiedOnce()
})

test('mails whose copies were deleted, with their folder or in it, do not pass for copied in silence', async () => {
  const { to, config, isCopiedOnce } = await pair(2)
  assert.partialDeepStrictEqual(await migrate(config), { success: true })
  assert.deepEqual(
    requests['imap-migrate:earlier-targets'](event, config.source, config.destination),
    [['INBOX', 'Old/Inbox']],
    'the wizard proposes the same folder again',
  )
  await (await world.server()).doveadm('mailbox', 'delete', '-u', to.user, 'Old/Inbox')
  const again = await migrate(config)
  assert.partialDeepStrictEqual(again, { success: false, totalMigrated: 0 })
  assert.match(again.errors[0]!.error, /“Old\/Inbox” no longer exists/)
  // Copying everything anew is the way out in both cases, as it does not go by what earlier runs
  // have noted.
  const anew = { ...config, deltaMode: false }
  assert.partialDeepStrictEqual(await migrate(anew), { success: true, errors: [] })
  await isCopiedOnce()

  await (await to.other('Old/Inbox')).messageDelete('1:*')
  const emptied = await migrate(config)
  // An emptied folder may be intended, so the run succeeds and mentions it in its errors; the
  // deleted folder above made it fail.
  assert.partialDeepStrictEqual(emptied, { success: true, totalMigrated: 0 })
  assert.match(emptied.errors[0]!.error, /“Old\/Inbox” is empty/)
  assert.partialDeepStrictEqual(await migrate(anew), { success: true, errors: [] })
  await isCopiedOnce()
})

test('no folder is copied into itself, also when the account is typed in on the other side', async () => {
  const { from, config } = await pair(1)
  const folderMappings = [{ ...config.folderMappings[0]!, destinationPath: 'INBOX' }]
  const destination = {
    ...config.destination,
    port: from.proxy.port,
    username: from.user.toUpperCase(),
  }
  assert.partialDeepStrictEqual(
    requests['imap-migrate:start'](event, { ...config, destination, folderMappings }),
    { ok: false, error: 'A folder can’t be copied into itself. Choose another destination.' },
  )
})

test('what went to one mailbox does not count as copied to another that has its account id now', async () => {
  const { from, to, config } = await pair(3)
  const next = await world.addAccount()
  const into = (accountId: number): ImapMigrationConfig => ({
    ...config,
    destination: { mode: 'existing', accountId },
  })
  assert.partialDeepStrictEqual(await migrate(into(to.id)), { success: true, totalMigrated: 3 })
  const stateOf = (id: number) => join(stateFolder, `account-${from.id}__account-${id}.json`)
  // Stands in for an account id that has come to mean another mailbox. The state under the new
  // name still tells whose mail it was written for, so it is ignored and all three mails are
  // copied; the run then saves its own, and the next has nothing to do.
  cpSync(stateOf(to.id), stateOf(next.id))
  assert.partialDeepStrictEqual(await migrate(into(next.id)), { success: true, totalMigrated: 3 })
  assert.partialDeepStrictEqual(await migrate(into(next.id)), { success: true, totalMigrated: 0 })
})

test('a side that stays away is waited for, until the user cancels', async () => {
  const { to, config } = await pair(3)
  to.proxy.onCommand(/ APPEND .*\b0?2-Jan-2020/, { delay: 5_000 })
  const run = migrate(config)
  await until(() => to.proxy.commands.some(line => /APPEND .*\b0?2-Jan-2020/.test(line)))
  // With every greeting cut, no new connection comes about, so the run stays in recovery until the
  // cancel.
  to.proxy.onAnswer(/^\* OK/, { cut: 'before' })
  to.proxy.cut()
  // Which of the two shows first depends on how the network monitor judges the failed dials.
  await until(() => wait()?.nextAttemptAt || wait()?.offline)
  assert.equal(wait()!.side, 'dest')
  requests['imap-migrate:cancel']()
  // The mail in flight at the cut counts neither as copied nor as failed.
  assert.partialDeepStrictEqual(await run, { success: false, totalMigrated: 1, totalFailed: 0 })
  assert.equal(world.sent('imap-migrate:progress').at(-1)!.phase, 'cancelled')
})

test('an account is not removed unasked while a copy of its mails is running, was stopped or has left some out', async () => {
  const { from, to, config } = await pair(3)
  const later = { sourcePath: 'Later', destinationPath: 'Later', enabled: true, sourceMessageCount: 1 }
  await (await from.other()).mailboxCreate('Later')
  await from.append('Later', testMail())
  const whole = { ...config, folderMappings: [...config.folderMappings, later] }
  const notCopied = () => unfinishedWorkOf(from.id).copying
  const run = migrate(whole)
  await heldAppend(to, 2)
  // Three mails in the inbox and one in `Later`, as planned at the start of the run. After the
  // cancel three are left, and after the next run just the refused one.
  assert.equal(notCopied(), 4)
  assert.equal(await removeMailAccountInSteps(from.id), false)
  requests['imap-migrate:cancel']()
  await run
  assert.equal(notCopied(), 3)

  to.proxy.clear()
  to.proxy.onCommand(/ APPEND .*\b0?3-Jan-2020/, { refuse: 'NO [OVERQUOTA] Mailbox is full' })
  assert.partialDeepStrictEqual(await migrate(whole), { totalFailed: 1 })
  assert.equal(notCopied(), 1)
  to.proxy.clear()
  assert.partialDeepStrictEqual(await migrate(whole, 'retry-failed'), { success: true })
  assert.equal(notCopied(), 0)
})

test('offline nobody dials and no loss counts, and the copy goes on with the network', async t => {
  const setOnline = takeOverNetwork(t)
  // With no retries allowed, a single loss that counted would fail the mail of day 3, and fewer
  // than nine would arrive.
  const { from, to, config, isCopiedOnce } = await pair(9, { maxRetries: 0 })
  const run = migrate(config)
  await heldAppend(to, 3)
  const commands = () => from.proxy.commands.length + to.proxy.commands.length
  const before = commands()
  setOnline(false)
  await until(() => wait()?.offline)
  // No command has reached either proxy since the network went away.
  assert.equal(commands(), before)
  setOnline(true)
  assert.partialDeepStrictEqual(await run, { success: true, totalMigrated: 9 })
  await isCopiedOnce()
})

test('a side is given up after ten dials, and the next run copies the rest', async t => {
  const setOnline = takeOverNetwork(t)
  const { to, config, isCopiedOnce } = await pair(5)
  const run = migrate(config)
  await heldAppend(to, 3)
  to.proxy.onAnswer(/^\* OK/, { cut: 'before' })
  to.proxy.cut()
  let last: number | undefined
  // Nine pauses lie between ten dials. Each is announced by a new `nextAttemptAt`, which is how
  // the loop tells it from the one before.
  for (const seconds of [5, 10, 20, 40, 60, 60, 60, 60, 60]) {
    const next = await until(() => [wait()?.nextAttemptAt].find(at => at !== last))
    const pause = next - Date.now()
    // Some of the pause has passed by the time it is seen, so anything from half of it up to the
    // full length is accepted.
    assert.ok(pause <= seconds * 1000 && pause > seconds * 500, `${pause} ms for ${seconds} s`)
    last = next
    // Word of the network ends the pause.
    setOnline(true)
  }
  assert.partialDeepStrictEqual(await run, {
    success: false,
    totalFailed: 0,
    interrupted: { server: `${to.user} (127.0.0.1)`, remaining: 3 },
  })
  to.proxy.clear()
  assert.partialDeepStrictEqual(await migrate(config), { success: true, totalMigrated: 3 })
  await isCopiedOnce()
})

test('the copies of a run that never saved are found, also when the next run is cancelled', async () => {
  const { from, to, config, isCopiedOnce } = await pair(9)
  const killed = migrate(config)
  await heldAppend(to, 7)
  // Saves the state as it is in the middle of the run and puts it back after the cancel, as if the
  // process had been killed before it could save. The destination then holds copies that the state
  // does not know.
  cpSync(stateFolder, `${stateFolder}-then`, { recursive: true })
  requests['imap-migrate:cancel']()
  await killed
  cpSync(`${stateFolder}-then`, stateFolder, { recursive: true })
  const copies = await to.other('Old/Inbox')
  // This copy is on its way out, so its mail has to be copied again, while the other copies must
  // be found and not doubled.
  await copies.messageFlagsAdd('1', ['\\Deleted'])

  from.proxy.commands.length = 0
  // Holds back the second batch, so that the cancel comes when the four mails of the first are
  // settled. The last run then accounts for the other 9 − 4 = 5.
  from.proxy.onCommand(/ FETCH 5:8 /, { delay: 3_000 }, 1)
  const cancelled = migrate(config)
  await until(() => from.proxy.commands.some(line => line.includes(' FETCH 5:8 ')))
  requests['imap-migrate:cancel']()
  assert.partialDeepStrictEqual(await cancelled, { success: false, totalMigrated: 4 })
  assert.partialDeepStrictEqual(await migrate(config), { success: true, totalMigrated: 5 })
  // Removes the flagged copy; what remains must be each mail once.
  await copies.messageDelete({ deleted: true })
  await isCopiedOnce()
})

test('a cut APPEND is looked for on a server that keeps its folders below a prefix', async () => {
  const { to, config } = await pair(3)
  // Makes the server appear to keep personal folders below `INBOX/`. The search for the cut APPEND
  // has to look in the prefixed folder too, or the mail of day 2 could arrive twice and the count
  // be 4.
  to.proxy.onAnswer(/^\* NAMESPACE/, { edit: line => line.replace('((""', '(("INBOX/"') })
  to.proxy.onCommand(/ APPEND .*\b0?2-Jan-2020/, { cut: 'after' }, 1)
  assert.partialDeepStrictEqual(await migrate(config), { success: true })
  assert.equal((await contentOf(to, 'INBOX/Old/Inbox')).length, 3)
})
