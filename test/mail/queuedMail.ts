/*
 * Sets up accounts on real servers, queues actions as an offline user would, and runs the queue
 * against them. The hooks start two servers with a proxy in front of each; the maker then hands
 * out accounts that talk to the server through the proxy, while a second connection looks at the
 * server directly. Tests store mails, change rows and queue the matching action together, drain
 * the queue, and compare the rows with the server. Accounts are numbered from one shared counter,
 * and what a test leaves in the queue is cleared after it.
 */
import assert from 'node:assert/strict'
import { after, afterEach, before, mock } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { markAccountAsDeleted } from '#main/connections/SyncState.ts'
import { cleanupAllImapConnections } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { generateFallbackFullMessageId, getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { placeMovedRow } from '#main/queue/MovedRowPlacement.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { openTestDatabase, type TestDatabase } from '../database.ts'
import { provideTestAccounts } from '../mailAccounts.ts'
import { type Dovecot, startDovecot } from '../servers/dovecot.ts'
import { type LineProxy, startLineProxy } from '../servers/lineProxy.ts'
import { connectOtherProgram } from '../servers/otherProgram.ts'

/**
 * Upper limit for the accounts of one `useQueueAccounts` call: the servers know user1 to user120,
 * and each account uses up one.
 */
const USERS = 120
const FOLDERS = ['INBOX', 'Archive', 'Trash', 'Junk']

export interface QueueAccount {
  id: number
  /** Between the app and the server; shared by the accounts of one server. */
  proxy: LineProxy
  /** Another program, past the proxy. */
  other: ImapFlow
  /** Stores a mail on the server and gives it a row, as a sync would. Its subject is its name in the tests. */
  receive(subject: string, options?: MailOptions): Promise<number>
  /** Gives a mail of the server a row. */
  fetchRow(path: string, uid: number): Promise<number>
  /** "folder/subject" of every mail on the server that is not flagged as deleted, sorted. */
  onServer(): Promise<string[]>
  /**
   * Keyed by subject, so of two mails with the same subject the later one counts. Mails flagged as
   * deleted are included here, and \Recent is left out.
   */
  flagsOnServer(path: string): Promise<Record<string, string[]>>
  /** Every mail on the server has one row with its folder, uid and generation, and there is no other row. */
  assertRowsAgree(): Promise<void>
  /**
   * Hands the folder a uid validity of 77. Rows written before keep the generation they were
   * stored with.
   */
  renumber(path: string): Promise<void>
}

interface MailOptions {
  path?: string
  /** Null for a mail without one. */
  messageId?: string | null
  body?: string
  flags?: string[]
}

/**
 * For tests of the offline queue alone: two real servers, with and without extensions, and the real database, but no
 * sync that would repair what the queue gets wrong. Returns the maker of accounts, each with a mailbox of its own.
 */
export function useQueueAccounts(): (options?: { plain?: boolean }) => Promise<QueueAccount> {
  // Registers hooks, so it has to be called while the tests are being declared; the function it
  // returns works once `before` has run.
  const accounts = provideTestAccounts()
  const servers: { server: Dovecot; proxy: LineProxy }[] = []
  const others: ImapFlow[] = []
  let database: TestDatabase
  let lastId = 0

  before(async () => {
    for (const level of ['debug', 'info', 'warn', 'error'] as const) mock.method(console, level, () => {})
    database = openTestDatabase()
    const users = Object.fromEntries(
      Array.from({ length: USERS }, (_, index) => [userOf(index + 1), 'secret']),
    )
    // The order matters: the maker uses `Number(plain)` as the index, 0 for the server with
    // extensions and 1 for the one without.
    for (const withoutExtensions of [false, true]) {
      const server = await startDovecot({ users, withoutExtensions, quota: '200K' })
      servers.push({ server, proxy: await startLineProxy(server.port) })
    }
  })
  afterEach(async () => {
    // Accounts, mailboxes and mails stay in the database; tests keep apart by making new accounts.
    // Actions left in the queue would run in the next test.
    db.exec('DELETE FROM pending_actions; DELETE FROM replay_uid_overrides')
    // `splice(0)` empties the list as it is read, so a connection is not closed again after the
    // next test.
    for (const other of others.splice(0)) other.close()
    for (const { proxy } of servers) {
      proxy.clear()
      // Emptied in place, because the array belongs to the proxy, which lives on across tests.
      proxy.commands.length = 0
    }
    await cleanupAllImapConnections()
  })
  after(async () => {
    // Proxies and servers go first, the database last.
    for (const { proxy, server } of servers) await Promise.all([proxy.stop(), server.stop()])
    await database.close()
  })

  return async ({ plain = false } = {}) => {
    // The id also makes the user name, which is what gives each account a mailbox of its own.
    const id = ++lastId
    const { server, proxy } = servers[Number(plain)]!
    accounts.save(id, { incoming_port: proxy.port, incoming_username: userOf(id) })
    db.prepare(`INSERT INTO mail_accounts (id, email_address, account_type) VALUES (?, ?, 'imap')`).run(
      id,
      userOf(id),
    )
    // Keeps the syncs that the queue asks for away.
    markAccountAsDeleted(id)
    for (const path of FOLDERS) {
      db.prepare('INSERT INTO mailboxes (id, path, name, mail_account_id) VALUES (?, ?, ?, ?)').run(
        formatMailboxId(path, id),
        path,
        path,
        id,
      )
    }
    const other = await connectOtherProgram(server.port, userOf(id))
    others.push(other)
    return createAccount(id, proxy, other, server)
  }
}

function userOf(id: number): string {
  return `user${id}@example.test`
}

function createAccount(id: number, proxy: LineProxy, other: ImapFlow, server: Dovecot): QueueAccount {
  // Reads a folder with its current uid validity, which becomes the generation of the mails. An
  // empty folder is not fetched, since 1:* would name no message there.
  const mailsIn = async (path: string) => {
    const { exists, uidValidity } = await other.mailboxOpen(path)
    const mails = exists === 0 ? [] : await other.fetchAll('1:*', { uid: true, envelope: true, flags: true })
    // Leaves the folder again, so that the next look selects it anew and learns its present count
    // and uid validity. "Sent" is not among `FOLDERS`.
    await other.mailboxOpen('Sent')
    return mails.map(({ uid, envelope = {}, flags = new Set<string>() }) => ({
      path,
      uid,
      envelope,
      flags,
      generation: Number(uidValidity),
    }))
  }
  const allMails = async () => {
    const mails = []
    // Folders marked \Noselect are mere containers and cannot be opened.
    for (const { path, flags } of await other.list())
      if (!flags.has('\\Noselect')) mails.push(...(await mailsIn(path)))
    return mails.filter(mail => !mail.flags.has('\\Deleted'))
  }
  const fetchRow = async (path: string, uid: number) => {
    // Throws when the folder holds no mail with that uid.
    const { envelope, generation, flags } = (await mailsIn(path)).find(mail => mail.uid === uid)!
    const identity = getSanitizedMessageId(envelope.messageId) || generateFallbackFullMessageId(envelope)
    const mailboxId = formatMailboxId(path, id)
    // A second copy of a message in the same folder gets a suffix, so that folder and message id
    // still tell the rows apart: uid 7 turns "a" into "a__dup_uid7".
    const isSecond = db
      .prepare('SELECT 1 FROM mails WHERE mailbox_id = ? AND message_id = ?')
      .get(mailboxId, identity)
    const insert = db.prepare(`
      INSERT INTO mails (id, uid, uid_validity, mailbox_id, mail_account_id, message_id, subject, sender_email, date, flags)
      VALUES (?, ?, ?, ?, ?, ?, ?, 'bob@example.org', ?, ?)
    `)
    const messageId = isSecond ? `${identity}__dup_uid${uid}` : identity
    // Turns the server's form into the stored one: \Seen becomes "seen".
    const stored = JSON.stringify([...flags].map(flag => flag.replace('\\', '').toLowerCase()))
    const values = [
      `${mailboxId}:${uid}`,
      uid,
      generation,
      mailboxId,
      id,
      messageId,
      envelope.subject,
      Number(envelope.date),
      stored,
    ]
    return Number(insert.run(values).lastInsertRowid)
  }

  return {
    id,
    proxy,
    other,
    fetchRow,
    async receive(
      subject,
      { path = 'INBOX', messageId = `${subject}@example.org`, body = 'Hello', flags } = {},
    ) {
      const headers = [
        'From: bob@example.org',
        `Subject: ${subject}`,
        'Date: Mon, 05 Jan 2026 10:00:00 +0000',
      ]
      // Without the header, `fetchRow` falls back to an identity generated from the envelope.
      if (messageId) headers.push(`Message-ID: <${messageId}>`)
      await other.append(path, `${headers.join('\r\n')}\r\n\r\n${body}\r\n`, flags)
      // Fetched by sequence, the mails come in ascending uid order, so the last is the one just
      // appended, provided nothing else writes to the folder meanwhile.
      return fetchRow(path, (await mailsIn(path)).at(-1)!.uid)
    },
    onServer: async () => (await allMails()).map(mail => `${mail.path}/${mail.envelope.subject}`).sort(),
    flagsOnServer: async path =>
      Object.fromEntries(
        (await mailsIn(path)).map(mail => [
          mail.envelope.subject,
          [...mail.flags].filter(flag => flag !== '\\Recent').sort(),
        ]),
      ),
    async assertRowsAgree() {
      // Both sides become strings such as "3-INBOX 7 1 subject". `concat_ws` skips nulls, so a row
      // without a uid cannot match its mail.
      const rows = db
        .prepare(
          `SELECT concat_ws(' ', mailbox_id, uid, uid_validity, subject) FROM mails WHERE mail_account_id = ?`,
        )
        .pluck()
        .all(id)
      const mails = (await allMails()).map(
        mail => `${id}-${mail.path} ${mail.uid} ${mail.generation} ${mail.envelope.subject}`,
      )
      // Sorting removes the order but keeps duplicates, so a surplus row fails too.
      assert.deepEqual(rows.sort(), mails.sort())
    },
    renumber: path => server.setUidValidity(userOf(id), path, 77),
  }
}

/**
 * Adds the parts of the mailbox id, such as `path` and `accountId`, to the columns; undefined when
 * the row is gone.
 */
export function rowOf(pid: number) {
  const row = db.prepare('SELECT uid, mailbox_id, message_id, flags FROM mails WHERE pid = ?').get(pid) as
    | { uid: number; mailbox_id: string; message_id: string; flags: Set<string> }
    | undefined
  return row && { ...row, ...parseMailboxId(row.mailbox_id)! }
}

/** What a move does while offline: the rows go ahead, and the server's half is queued. */
export function queueMove(
  pids: number[],
  path: string,
  more: { to_mail_account_id?: number; [key: string]: unknown } = {},
): number {
  // Has to be read before the rows are placed, because the payload needs the uids and folders that
  // the server still has.
  const rows = pids.map(pid => rowOf(pid)!)
  // The action belongs to the account of the first mail, so `pids` must not be empty and should
  // not mix accounts.
  const { accountId } = rows[0]!
  const id = enqueueAction('move_to_mailbox', accountId, {
    mailUids: rows.map(row => row.uid),
    mailPids: pids,
    message_ids: rows.map(row => row.message_id),
    current_mailbox_paths: rows.map(row => row.path),
    target_mailbox_path: path,
    ...more,
  })
  // For a move to another account the rows go to that account, while the action stays with the
  // source.
  const mailAccountId = more.to_mail_account_id ?? accountId
  for (const pid of pids)
    placeMovedRow(db, {
      pid,
      mailboxId: formatMailboxId(path, mailAccountId),
      mailboxPath: path,
      mailAccountId,
    })
  return id
}

export function queueFlags(
  type: Parameters<typeof enqueueAction>[0],
  pids: number[],
  more: object = {},
): number {
  // The folder and the account come from the first mail, so the others must lie in the same
  // folder. The flags in the rows are left as they are.
  const rows = pids.map(pid => rowOf(pid)!)
  const payload = {
    mailbox_path: rows[0]!.path,
    mail_uids: rows.map(row => row.uid),
    mailPids: pids,
    ...more,
  }
  return enqueueAction(type, rows[0]!.accountId, payload)
}

export function queueDelete(pid: number): number {
  const { accountId, path, uid } = rowOf(pid)!
  const id = enqueueAction('delete', accountId, { mailUids: [uid], mailPids: [pid], mailbox_path: path })
  // Comes last, since uid, folder and account are taken from the row.
  db.prepare('DELETE FROM mails WHERE pid = ?').run(pid)
  return id
}

/** Runs the queue until nothing is pending, without its waits, and returns the errors of what has failed. */
export async function drainQueue(): Promise<(string | null)[]> {
  while (readActions(db, `status <> 'failed'`).length > 0) {
    // Compared after the round to see whether it changed anything in the queue.
    const before = JSON.stringify(readActions(db))
    // Failures of the last round would otherwise make the next one wait.
    BackoffManager.clearAll()
    await processQueue()
    // Lets callbacks that are already due run before the queue is read again.
    await new Promise(setImmediate)
    // A failed action at the head can hold up those behind it. If a round changes nothing and no
    // action is being processed, further rounds would loop forever, so the loop ends with actions
    // still pending.
    const isHeldUp = before === JSON.stringify(readActions(db)) && readActions(db)[0]?.status === 'failed'
    if (isHeldUp && readActions(db, `status = 'processing'`).length === 0) break
  }
  return readActions(db, `status = 'failed'`).map(action => action.last_error)
}
