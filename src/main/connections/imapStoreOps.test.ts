/*
 * Runs the store operations against real Dovecot servers, so that the direct commands and their
 * substitutes of COPY, STORE and EXPUNGE are both exercised. The client under test talks through a
 * line proxy that can refuse, cut or delay chosen commands, while a second client connects
 * directly to prepare mails and to read what is left. Deletion records live in one in-memory set,
 * which is emptied together with the mailboxes before each test.
 */
import assert from 'node:assert/strict'
import type { Socket } from 'node:net'
import { after, before, beforeEach, mock, test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { provideTestAccounts } from '#test/mailAccounts.ts'
import { type Dovecot, startDovecot } from '#test/servers/dovecot.ts'
import { type LineProxy, startLineProxy } from '#test/servers/lineProxy.ts'
import { buildImapClientAsync } from './imapClientBuilder.ts'
import { selectedHighestModseq, serverSupportsMove } from './imapMailbox.ts'
import {
  CopyLandedError,
  ImapCommandConnectionLostError,
  ImapCommandRejectedError,
} from './imapStoreErrors.ts'
import {
  clearForeignDeletedMarks,
  type DeleteSource,
  deleteUidsChunkedOrThrow,
  type FlaggedDeletionLedger,
  moveMessages,
  moveOrThrowReplacingTarget,
  moveViaCopy,
  runImapCommandChecked,
  storeFlagsChunkedOrThrow,
} from './imapStoreOps.ts'
import { isNetworkError } from './networkErrors.ts'

/** A server with MOVE, UIDPLUS and CONDSTORE, and one without any of them. */
const servers: { server: Dovecot; proxy: LineProxy }[] = []
const accounts = provideTestAccounts()
const user = 'alice@example.test'
const recorded = new Set<number>()
const source: DeleteSource = { accountId: 1, path: 'INBOX', ledger: ledgerOf(recorded) }

before(async () => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
  // The order matters: `servers[0]` has the extensions and `servers[1]` lacks them, and the tests
  // pick a server or an expected outcome by that index.
  for (const withoutExtensions of [false, true]) {
    const server = await startDovecot({ withoutExtensions, quota: '1M' })
    servers.push({ server, proxy: await startLineProxy(server.port) })
  }
})
// Rules left in the proxy by an earlier test would hit the next one. The expunge removes mails but
// not folders, so a folder that one test creates is still there for later ones.
beforeEach(async () => {
  recorded.clear()
  for (const { proxy, server } of servers) {
    proxy.clear()
    await server.doveadm('expunge', '-u', user, 'mailbox', '*', 'all')
  }
})
after(async () => {
  for (const { proxy, server } of servers) await Promise.all([proxy.stop(), server.stop()])
})

/**
 * A ledger over a single set that ignores account, path, UIDVALIDITY and time. These tests
 * therefore show which UIDs are recorded and dropped, not under which key.
 */
function ledgerOf(uids: Set<number>): FlaggedDeletionLedger {
  const forget = (gone: number[]) => {
    for (const uid of gone) uids.delete(uid)
  }
  return {
    // A copy, so that a later `record` or `forget` does not change a set already handed out.
    held: () => new Set(uids),
    record: (_account, _path, _validity, added) => {
      for (const uid of added) uids.add(uid)
    },
    forget: (_account, _path, _validity, gone) => forget(gone),
    // Drops what is recorded but no longer marked: with 2 and 3 recorded and only 3 still flagged,
    // 2 goes.
    prune: (_account, _path, _validity, flagged) => forget([...uids.difference(flagged)]),
  }
}

/**
 * The port is saved into the account first, because the client is built from the account; the same
 * account thus reaches either the server directly or its proxy.
 */
async function open(port: number, readOnly = false): Promise<ImapFlow> {
  accounts.save(1, { incoming_port: port })
  const client = (await buildImapClientAsync(1))!
  // An `error` event without a listener would be thrown and end the test run, and some tests cut
  // the connection on purpose.
  client.on('error', () => {})
  await client.connect()
  await client.mailboxOpen('INBOX', { readOnly })
  return client
}

/** Fills the INBOX and returns a client that has it open, with the new UIDs. */
async function openWithMails(
  { server, proxy }: (typeof servers)[number],
  count: number,
): Promise<{ client: ImapFlow; uids: number[]; other: ImapFlow }> {
  // Goes past the proxy, so that refusals and cuts meant for the client under test never touch the
  // preparation or the checks.
  const other = await open(server.port)
  for (let i = 0; i < count; i++) await other.append('INBOX', `Subject: ${i}\r\n\r\nHello`)
  // Opened only after the appends, so that its count of mails in the folder includes them from the
  // start; the delete compares that count before and after.
  const client = await open(proxy.port)
  return { client, other, uids: await uidsIn(other, 'INBOX') }
}

async function uidsIn(client: ImapFlow, path: string): Promise<number[]> {
  // Selects the folder anew for a current view and leaves the client on it. Later calls on the
  // same client, such as a search or a flag change, work on this folder.
  await client.mailboxOpen(path)
  const found = await client.search({ all: true }, { uid: true })
  assert.ok(found)
  return found
}

/**
 * Chooses between MOVE and COPY with delete by what the server offers, and creates the target when
 * it turns out to be missing. `onCreated` lets a test count those creations.
 */
function move(client: ImapFlow, uids: number[], target: string, onCreated?: () => void) {
  const detail = `${uids.length} uids`
  return moveOrThrowReplacingTarget(
    client,
    target,
    detail,
    path =>
      serverSupportsMove(client) ? moveMessages(client, uids, path) : moveViaCopy(client, uids, path, source),
    async () => {
      onCreated?.()
      return (await client.mailboxCreate(target)).path
    },
  )
}

test('a delete never takes along what somebody else marked', async () => {
  for (const [index, offered] of servers.entries()) {
    const { client, other, uids } = await openWithMails(offered, 5)
    // Confirms that the second server really lacks CONDSTORE, so that the two branches below are
    // not tested against the same kind of server.
    assert.equal(selectedHighestModseq(client) === undefined, index === 1)
    const [foreign, ...own] = uids as [number, number, number, number, number]
    await other.messageFlagsAdd([foreign], ['\\Deleted'], { uid: true })

    const outcome = await deleteUidsChunkedOrThrow(client, own.slice(0, 2), source)
    const left = await uidsIn(other, 'INBOX')
    if (index === 0) {
      assert.equal(outcome, 'expunged')
      assert.deepEqual(left, [foreign, ...own.slice(2)])
      continue
    }
    assert.equal(outcome, 'flagged-only')
    assert.deepEqual(left, uids)
    assert.deepEqual([...recorded], own.slice(0, 2))

    // With the foreign mark gone, the two mails left over from the first delete and the new one
    // are the only marked mails, and all three are recorded. The folder-wide EXPUNGE may now run:
    // it takes the three, keeps the other two and clears the records.
    await other.messageFlagsRemove([foreign], ['\\Deleted'], { uid: true })
    assert.equal(await deleteUidsChunkedOrThrow(client, [own[2]], source), 'expunged')
    assert.deepEqual(await uidsIn(other, 'INBOX'), [foreign, own[3]])
    assert.equal(recorded.size, 0)
  }
})

test('renaming the selected folder expunges nothing', async () => {
  for (const [index, offered] of servers.entries()) {
    const { client, other, uids } = await openWithMails(offered, 1)
    // The copy carries the mark along. IMAP's CLOSE expunges marked mails, so leaving the selected
    // folder that way for the rename would lose this one.
    await other.messageFlagsAdd(uids, ['\\Deleted'], { uid: true })
    const paths = [`Old ${index}`, `Renamed ${index}`] as const
    await client.mailboxCreate(paths[0])
    await client.messageCopy(uids, paths[0], { uid: true })
    await client.mailboxOpen(paths[0])
    await client.mailboxRename(...paths)
    assert.equal((await uidsIn(other, paths[1])).length, 1)
  }
})

test('a move lands once and creates a folder that is missing', async () => {
  for (const [index, offered] of servers.entries()) {
    const { client, other, uids } = await openWithMails(offered, 3)
    const onCreated = mock.fn()
    // A new name for each server, since the test expects exactly one creation. The `&` is the
    // shift character of IMAP's encoding for folder names and has to be escaped on the way.
    const target = `New & ${index}`
    const { uidMap } = await move(client, uids.slice(0, 2), target, onCreated)
    assert.equal(uidMap?.size, 2)
    assert.equal(onCreated.mock.callCount(), 1)
    assert.deepEqual(await uidsIn(other, 'INBOX'), uids.slice(2))
    assert.deepEqual(await uidsIn(other, target), [...uidMap.values()])
  }
})

test('a move that the server gave up because a mail is gone loses none', async () => {
  for (const offered of servers) {
    const { client, other, uids } = await openWithMails(offered, 3)
    // Removed behind the client's back: it still asks for three UIDs of which only two exist.
    await other.messageDelete([uids[1]!], { uid: true })
    await move(client, uids, 'Archive')
    assert.deepEqual(await uidsIn(other, 'INBOX'), [])
    assert.equal((await uidsIn(other, 'Archive')).length, 2)
  }
})

test('a STORE or EXPUNGE refused because some mails are gone is not done, and may be tried again', async () => {
  const offered = servers[0]!
  const { client, uids } = await openWithMails(offered, 2)
  const refuse = 'NO Some of the requested messages no longer exist'
  const refused = { name: 'ImapCommandRejectedError', permanent: false }
  // The client marks the mails before it sends the EXPUNGE, so this refusal comes when the marks
  // are already set. The empty search below shows that they were taken off again.
  offered.proxy.onCommand(/ UID EXPUNGE /, { refuse })
  await assert.rejects(deleteUidsChunkedOrThrow(client, uids, source), refused)
  assert.deepEqual(await client.search({ deleted: true }, { uid: true }), [])
  // Added only now: refusing STORE any earlier would have stopped the marking, and the removal of
  // the marks with it.
  offered.proxy.onCommand(/ UID STORE /, { refuse })
  await assert.rejects(storeFlagsChunkedOrThrow(client, uids, ['\\Seen'], 'add'), refused)
  offered.proxy.clear()
})

test('a refused command is no success and leaves the mails alone', async () => {
  for (const offered of servers) {
    const { proxy } = offered
    const { client, other, uids } = await openWithMails(offered, 2)
    const refused = { name: 'ImapCommandRejectedError', permanent: true }
    // A refusal with a code, a BAD, and a line that is no valid answer must all end as a permanent
    // rejection.
    for (const refuse of ['NO [NOPERM] Not yours', 'BAD What?', 'WHATEVER [42] (((']) {
      proxy.clear()
      proxy.onCommand(/ UID (MOVE|COPY|STORE|EXPUNGE) /, { refuse })
      await assert.rejects(move(client, uids, 'Archive'), refused)
      await assert.rejects(deleteUidsChunkedOrThrow(client, uids, source), refused)
      await assert.rejects(storeFlagsChunkedOrThrow(client, uids, ['\\Seen'], 'add'), refused)
    }
    assert.deepEqual(await uidsIn(other, 'INBOX'), uids)
    assert.deepEqual(await other.search({ or: [{ seen: true }, { deleted: true }] }, { uid: true }), [])
    // A record is made only after its STORE went through, so refused ones leave none.
    assert.equal(recorded.size, 0)

    proxy.clear()
    // Refused once and only for the moment, so the second attempt, after a pause of one second,
    // succeeds.
    proxy.onCommand(/ UID (MOVE|COPY) /, { refuse: 'NO [INUSE] Later' }, 1)
    await move(client, uids, 'Archive')
    assert.deepEqual(await uidsIn(other, 'INBOX'), [])
  }
})

test('a line that breaks or falls silent in the middle of a command is a network failure', async () => {
  for (const action of [{ cut: 'before' }, { cut: 'after' }, { delay: 60_000 }] as const) {
    for (const offered of servers) {
      const { client, uids } = await openWithMails(offered, 1)
      offered.proxy.onCommand(/ UID (MOVE|COPY) /, action, 1)
      // In place of the two minutes after which a silent server is given up.
      if ('delay' in action) (client as unknown as { socket: Socket }).socket.setTimeout(200)
      // Turns a rejection into a value; a move that wrongly succeeded would return its result and
      // fail the `instanceof` check.
      const lost = await move(client, uids, 'Archive').catch(error => error)
      assert.ok(lost instanceof ImapCommandConnectionLostError)
      assert.ok(isNetworkError(lost))
    }
  }
})

test('a copy that landed is told from a move that failed', async () => {
  const offered = servers[1]!
  const { client, other, uids } = await openWithMails(offered, 1)
  // The COPY passes and the STORE that begins the delete is refused. The error has no network
  // code, so `network` is false; the cut connection further down makes it true.
  offered.proxy.onCommand(/ UID STORE /, { refuse: 'NO [LIMIT] Enough' }, 1)
  const refused = await move(client, uids, 'Archive').catch(error => error)
  assert.ok(refused instanceof CopyLandedError && !refused.network)
  assert.equal(refused.copyResult.uidMap?.size, 1)

  offered.proxy.onCommand(/ UID STORE /, { cut: 'before' }, 1)
  const lost = await move(client, uids, 'Archive').catch(error => error)
  assert.ok(lost instanceof CopyLandedError && lost.network)
  assert.deepEqual(await uidsIn(other, 'INBOX'), uids)
})

test('a folder that permits no deletion is not half emptied', async () => {
  const offered = servers[1]!
  const { uids, other } = await openWithMails(offered, 1)
  // Opened read-only, the folder permits no flags. The move has to stop before its COPY, or the
  // mails would end up in both folders.
  const client = await open(offered.proxy.port, true)
  await assert.rejects(move(client, uids, 'Archive'), { operation: 'delete' })
  assert.equal(await deleteUidsChunkedOrThrow(client, uids, source), 'not-permitted')
  assert.equal(await storeFlagsChunkedOrThrow(client, uids, ['\\Seen'], 'add'), 'not-permitted')
  assert.deepEqual(await uidsIn(other, 'Archive'), [])
})

test("only another program's deletion marks come off before a move", async () => {
  const { client, other, uids } = await openWithMails(servers[1]!, 3)
  await other.messageFlagsAdd(uids, ['\\Deleted'], { uid: true })
  // Makes the first mail count as marked by this app, so only the other two marks are foreign.
  recorded.add(uids[0]!)
  assert.deepEqual(await clearForeignDeletedMarks(client, uids, source), uids.slice(1))
  await other.mailboxOpen('INBOX')
  assert.deepEqual(await other.search({ deleted: true }, { uid: true }), uids.slice(0, 1))
  // INBOX is selected, not Archive, so the call returns before any STORE; these UIDs would mean
  // other mails there.
  assert.deepEqual(await clearForeignDeletedMarks(client, uids, { ...source, path: 'Archive' }), [])
})

test('thousands of mails go in few commands', async () => {
  const { proxy } = servers[1]!
  const { client } = await openWithMails(servers[1]!, 1)
  // Forgets the login and the opening of the folder, so that only the commands of the delete are
  // compared.
  proxy.commands.length = 0
  // None of these mails exist. 2,500 UIDs make chunks of 1,000, 1,000 and 500, and as the search
  // then finds nothing marked, no EXPUNGE follows.
  const uids = Array.from({ length: 2_500 }, (_, index) => 10_000 + index)
  assert.equal(await deleteUidsChunkedOrThrow(client, uids, source), 'flagged-only')
  assert.deepEqual(
    proxy.commands.map(command => command.replace(/^\w+ /, '')),
    [
      'UID STORE 10000:10999 +FLAGS (\\Deleted)',
      'UID STORE 11000:11999 +FLAGS (\\Deleted)',
      'UID STORE 12000:12499 +FLAGS (\\Deleted)',
      'UID SEARCH DELETED',
    ],
  )
  // No entry is a positive whole number, so nothing is left to delete and that counts as done.
  assert.equal(await deleteUidsChunkedOrThrow(client, [0, -1, 0.5], source), 'expunged')
})

test("a refusal carries the server's reason, an earlier one does not", async () => {
  const { client } = await openWithMails(servers[0]!, 1)
  // Returns a function instead of starting the command, because the mark that tells new refusals
  // from old ones must be taken before it is sent.
  const store = (flag: string) => () => client.messageFlagsAdd('1:*', [flag], { uid: true })
  servers[0]!.proxy.onCommand(/ UID STORE /, { refuse: 'NO [UNAVAILABLE] Later' }, 1)
  const refusal = { permanent: false, serverReason: { code: 'UNAVAILABLE', text: 'Later' } }
  await assert.rejects(runImapCommandChecked(client, 'store add', '1 uid', store('\\Seen')), refusal)
  // Answers with nothing and sends no command. The UNAVAILABLE refusal from before the mark must
  // not be taken for its reason, and without a reason the error counts as permanent.
  const unexplained = await runImapCommandChecked(client, 'append', undefined, async () => null).catch(e => e)
  assert.ok(unexplained instanceof ImapCommandRejectedError)
  assert.deepEqual([unexplained.permanent, unexplained.serverReason], [true, undefined])
})
