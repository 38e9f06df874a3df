import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { db as mainConnection } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { noteThreadsCounted } from '#main/localCopy/mails/ThreadSettle.ts'
import { builderThreadId } from './joinRules.ts'
import {
  aloneInThread,
  copiesOf,
  findReplyParent,
  mailNamed,
  mailOfPid,
  repliesTo,
  rootAnswers,
  type ThreadedMail,
  threadOfCopy,
} from './replyLookups.ts'

// A mail that is stored by itself joins its conversation at once, under the id that the next build
// gives it too. The trees written here are flat; that build writes the real ones.

/**
 * Puts a stored row into the thread of another copy, else of the mail that it answers, else into one of its own,
 * and takes in the replies that came before it. All or nothing: throws on a database error.
 */
export function threadArrivingRow(db: Connection, accountId: number, pid: number): void {
  db.transaction(() => {
    const mail = mailOfPid(db, accountId, pid)
    if (!mail) return
    const threadId =
      threadOfCopy(db, accountId, mail) ??
      joinReplyParent(db, accountId, mail) ??
      ensureThread(db, accountId, mail)
    if (threadId) gatherAround(db, accountId, mail.pid, threadId)
  })()
}

/** Threads a mail only as far as its headers or earlier replies lead. True when it has a thread; never throws. */
export function assignMailToThreadByInReplyTo(
  accountId: number,
  messageId: string | null | undefined,
  pid?: number | null,
): boolean {
  const db = mainConnection
  const assign = () => {
    const mail = pid ? mailOfPid(db, accountId, pid) : mailNamed(db, accountId, messageId ?? '')
    if (!mail) return false
    const isRoot = () => mail.thread_id !== null || repliesTo(db, accountId, mail).length > 0
    const threadId =
      joinReplyParent(db, accountId, mail) ?? (isRoot() ? ensureThread(db, accountId, mail) : null)
    if (threadId) gatherAround(db, accountId, mail.pid, threadId)
    return threadId !== null
  }
  return guarded('assignMailToThreadByInReplyTo failed:', () => db.transaction(assign)(), false)
}

/** Opens a thread for a row, or lets the thread of that id take it in. A row that has a thread keeps it. */
export function openOwnThread(
  db: Connection,
  accountId: number,
  pid: number,
  threadId: string,
  uid?: number | null,
  date?: number | null,
): void {
  const now = Date.now()
  prepared(
    db,
    `
    INSERT OR IGNORE INTO threads (thread_id, root_uid, number_of_mails, created_at, updated_at, mail_account_id)
    VALUES (@threadId, @uid, 0, @now, @now, @accountId)
  `,
  ).run({ threadId, uid: uid ?? 0, now, accountId })
  prepared(db, 'UPDATE mails SET thread_id = ? WHERE pid = ? AND thread_id IS NULL').run(threadId, pid)
  ensureNode(db, threadId, pid, date ?? now)
  recount(db, threadId)
}

/** Removes a thread that has no mail left; its history goes to the other, which must exist. True when it went. */
function retireEmptyThread(db: Connection, oldThreadId: string, intoThreadId: string): boolean {
  if (oldThreadId === intoThreadId) return false
  if (prepared(db, 'SELECT 1 FROM mails WHERE thread_id = ?').get(oldThreadId)) return false
  prepared(db, 'UPDATE thread_events SET thread_id = ? WHERE thread_id = ?').run(intoThreadId, oldThreadId)
  prepared(db, 'DELETE FROM threads WHERE thread_id = ?').run(oldThreadId)
  return true
}

/** The row's thread, opened when it has none or names one without a row; null for a row without any id. */
function ensureThread(db: Connection, accountId: number, mail: ThreadedMail): string | null {
  const threadId = mail.thread_id ?? builderThreadId(accountId, mail.message_id, mail.pid)
  if (threadId) openOwnThread(db, accountId, mail.pid, threadId, mail.uid, mail.date)
  return threadId
}

/** Returns the parent's thread, or null when the mail has no parent. */
function joinReplyParent(db: Connection, accountId: number, mail: ThreadedMail): string | null {
  const parent = findReplyParent(db, accountId, mail)
  const threadId = parent ? ensureThread(db, accountId, parent) : null
  if (!threadId || mail.thread_id === threadId) return threadId
  // The root of a thread takes its replies along.
  if (mail.thread_id && mail.thread_id === builderThreadId(accountId, mail.message_id, mail.pid))
    mergeThread(db, accountId, mail.thread_id, threadId)
  else moveRow(db, mail, threadId)
  return threadId
}

/** Each costs a tenth of a millisecond or more, in which no window answers. */
const MAX_GATHERED = 200

/**
 * Brings the mail's copies and earlier replies into its thread. A reply that had to make do with an older
 * reference meanwhile leaves that thread, with what answers it. Of very many, the rest is left to the next build.
 */
function gatherAround(db: Connection, accountId: number, pid: number, threadId: string): void {
  const arrived = mailOfPid(db, accountId, pid)!
  bringCopiesIntoThread(db, accountId, arrived, threadId)
  const parents = [arrived]
  let gathered = 0
  for (const parent of parents) {
    for (const { pid: replyPid, thread_id } of repliesTo(db, accountId, parent)) {
      if (thread_id === threadId) continue
      if (gathered++ === MAX_GATHERED) return recount(db, threadId)
      // Read again: it may have come along with an earlier reply.
      const reply = mailOfPid(db, accountId, replyPid)!
      if (reply.thread_id === threadId) continue
      if (reply.thread_id && rootAnswers(db, accountId, reply.thread_id, parent)) {
        mergeThread(db, accountId, reply.thread_id, threadId)
      } else {
        moveRow(db, reply, threadId)
        ensureNode(db, threadId, reply.pid, null)
        parents.push(reply)
      }
    }
  }
  recount(db, threadId)
}

/** A copy that shares another thread with other mails stays there; the next build decides. */
function bringCopiesIntoThread(
  db: Connection,
  accountId: number,
  mail: ThreadedMail,
  threadId: string,
): void {
  const copies = copiesOf(db, accountId, mail).sort(
    (a, b) => Number(b.pid === mail.pid) - Number(a.pid === mail.pid),
  )
  for (const copy of copies) {
    if (copy.thread_id !== threadId) {
      if (copy.thread_id && !aloneInThread(db, copy)) continue
      moveRow(db, copy, threadId)
    }
    ensureNode(db, threadId, copy.pid, null)
  }
}

function moveRow(db: Connection, mail: ThreadedMail, threadId: string): void {
  prepared(db, 'UPDATE mails SET thread_id = ? WHERE pid = ?').run(threadId, mail.pid)
  if (!mail.thread_id) return
  prepared(db, 'DELETE FROM thread_messages WHERE thread_id = ? AND mail_pid = ?').run(
    mail.thread_id,
    mail.pid,
  )
  if (!retireEmptyThread(db, mail.thread_id, threadId)) recount(db, mail.thread_id)
}

/** Whether thread `@into` has a node for the message of row `m`, on whichever copy. */
const MESSAGE_HAS_NODE = `EXISTS (
  SELECT 1 FROM mails AS copy CROSS JOIN thread_messages AS held ON held.mail_pid = copy.pid
  WHERE copy.mail_account_id = m.mail_account_id AND copy.mail_identity = m.mail_identity
    AND instr(m.mail_identity, '@') > 0 AND held.thread_id = @into)`

function mergeThread(db: Connection, accountId: number, from: string, into: string): void {
  const params = { accountId, from, into }
  prepared(
    db,
    'UPDATE mails SET thread_id = @into WHERE thread_id = @from AND mail_account_id = @accountId',
  ).run(params)
  prepared(
    db,
    `
    UPDATE OR IGNORE thread_messages SET thread_id = @into
    WHERE thread_id = @from AND EXISTS (
      SELECT 1 FROM mails AS m WHERE m.pid = thread_messages.mail_pid AND m.thread_id = @into AND NOT ${MESSAGE_HAS_NODE}
    )
  `,
  ).run(params)
  retireEmptyThread(db, from, into)
}

function ensureNode(db: Connection, into: string, pid: number, sortOrder: number | null): void {
  prepared(
    db,
    `
    INSERT OR IGNORE INTO thread_messages (thread_id, mail_pid, sort_order)
    SELECT @into, m.pid, @sortOrder FROM mails AS m WHERE m.pid = @pid AND m.thread_id = @into AND NOT ${MESSAGE_HAS_NODE}
  `,
  ).run({ into, pid, sortOrder })
}

function recount(db: Connection, threadId: string): void {
  noteThreadsCounted([threadId])
  prepared(
    db,
    `
    UPDATE threads
    SET number_of_mails = (SELECT count(*) FROM thread_messages WHERE thread_id = @threadId), updated_at = @now
    WHERE thread_id = @threadId
  `,
  ).run({ threadId, now: Date.now() })
}
