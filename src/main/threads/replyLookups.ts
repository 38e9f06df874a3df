import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { IS_SECOND_DELIVERY_SQL } from '#main/identity/knownMails.ts'
import {
  isFallbackMessageId,
  NAMESAKE_MARKER,
  plainMessageId,
  stripDupUidSuffix,
} from '#main/identity/storedId.ts'
import {
  findParent,
  fitsBelow,
  isThreadReport,
  MAX_NAMESAKES,
  type Message,
  namedIdsOf,
  type ReportColumns,
  threadSubjectKey,
} from './joinRules.ts'

// The copies, parent and replies of one stored mail. Nothing here writes.

const MAX_FORECAST_MAILS = 200

interface MailColumns extends ReportColumns {
  pid: number
  uid: number | null
  date: number | null
  subject: string | null
  message_id: string | null
  mail_identity: string | null
  thread_id: string | null
  in_reply_to: unknown
  mail_references: unknown
}

export interface ThreadedMail extends MailColumns, Message {}

const SELECT_MAILS = `
  SELECT pid, uid, date, subject, message_id, mail_identity, thread_id, in_reply_to, mail_references,
    is_reaction, is_bounce, is_read_receipt
  FROM mails`

function readMails(db: Connection, condition: string, ...params: unknown[]): ThreadedMail[] {
  return prepared<MailColumns>(db, `${SELECT_MAILS} WHERE ${condition}`)
    .all(...params)
    .map(row => ({ ...row, isReport: isThreadReport(row), subjectKey: threadSubjectKey(row.subject) }))
}

export function mailOfPid(db: Connection, accountId: number, pid: number): ThreadedMail | undefined {
  return readMails(db, 'pid = ? AND mail_account_id = ?', pid, accountId)[0]
}

/** A row of the message that a header names; none for a made-up id that several rows carry. */
export function mailNamed(db: Connection, accountId: number, messageId: string): ThreadedMail | undefined {
  const rows = rowsOfIdentity(db, accountId, stripDupUidSuffix(messageId))
  if (rows.length > 1 && isFallbackMessageId(messageId)) return undefined
  return rows.find(row => row.thread_id) ?? rows[0]
}

function rowsOfIdentity(db: Connection, accountId: number, identity: string): ThreadedMail[] {
  return readMails(db, 'mail_account_id = ? AND mail_identity = ? ORDER BY +pid', accountId, identity)
}

/** The mails that a header may mean: the one under this Message-ID first, then those that only share it. */
function mailsNamed(db: Connection, accountId: number, messageId: string): ThreadedMail[] {
  const named = mailNamed(db, accountId, messageId)
  if (isFallbackMessageId(messageId)) return named ? [named] : []
  const condition = `mail_account_id = @accountId AND mail_identity > @first AND mail_identity < @first || ':'
    ORDER BY mail_identity LIMIT ${MAX_NAMESAKES}`
  const first = `${stripDupUidSuffix(messageId)}${NAMESAKE_MARKER}`
  return [...(named ? [named] : []), ...readMails(db, condition, { accountId, first })]
}

/** What the copies of one message share; null for a row that stands for itself alone. */
function copyIdentityOf({ mail_identity }: Pick<ThreadedMail, 'mail_identity'>): string | null {
  return mail_identity && !isFallbackMessageId(mail_identity) ? mail_identity : null
}

/** The row itself is among them. */
export function copiesOf(db: Connection, accountId: number, mail: ThreadedMail): ThreadedMail[] {
  const identity = copyIdentityOf(mail)
  return identity ? rowsOfIdentity(db, accountId, identity) : [mail]
}

/** The thread that another copy of the mail is in; one with an id of the builder's form comes first. */
export function threadOfCopy(db: Connection, accountId: number, mail: ThreadedMail): string | null {
  const exists = prepared(db, 'SELECT 1 FROM threads WHERE thread_id = ?')
  const threadIds = copiesOf(db, accountId, mail).flatMap(({ pid, thread_id }) =>
    pid !== mail.pid && thread_id && exists.get(thread_id) ? [thread_id] : [],
  )
  return threadIds.find(id => id.startsWith(`${accountId}:`)) ?? threadIds[0] ?? null
}

/** Whether the mail's thread holds nothing but copies of this message. */
export function aloneInThread(db: Connection, mail: ThreadedMail): boolean {
  const other = prepared(
    db,
    `
    SELECT 1 FROM mails
    WHERE thread_id = @threadId AND pid <> @pid AND (@identity IS NULL OR mail_identity IS NOT @identity)
  `,
  )
  return !other.get({ threadId: mail.thread_id, pid: mail.pid, identity: copyIdentityOf(mail) })
}

export function findReplyParent(
  db: Connection,
  accountId: number,
  mail: ThreadedMail,
): ThreadedMail | undefined {
  const named = (id: string) =>
    mailsNamed(db, accountId, id).map(found => (found.mail_identity === mail.mail_identity ? mail : found))
  const isSecondDelivery = prepared(db, `SELECT 1 FROM mails m WHERE pid = ? AND ${IS_SECOND_DELIVERY_SQL}`)
  const names = namedIdsOf(mail.message_id, mail, isSecondDelivery.get(mail.pid) !== undefined)
  return findParent(mail, names, named).parent
}

function answers(db: Connection, accountId: number, reply: ThreadedMail, mail: ThreadedMail): boolean {
  return findReplyParent(db, accountId, reply)?.mail_identity === mail.mail_identity
}

/** The stored mails that name this one in In-Reply-To under a fitting subject. */
export function repliesTo(db: Connection, accountId: number, mail: ThreadedMail): ThreadedMail[] {
  const identity = copyIdentityOf(mail)
  if (!identity) return []
  const messageId = plainMessageId(identity)
  const condition =
    'in_reply_to = @messageId AND +mail_account_id = @accountId AND mail_identity IS NOT @identity'
  return readMails(db, condition, { messageId, identity, accountId }).filter(
    // What goes by another id than its headers' has a namesake, which they may mean.
    reply => fitsBelow(reply, mail) && (messageId === identity || answers(db, accountId, reply, mail)),
  )
}

/** Whether the root of a thread answers the mail, so that the whole thread belongs below it. */
export function rootAnswers(
  db: Connection,
  accountId: number,
  threadId: string,
  mail: ThreadedMail,
): boolean {
  const prefix = `${accountId}:`
  if (!threadId.startsWith(prefix)) return false
  const key = threadId.slice(prefix.length)
  const madeUp = /^[^@]+#(\d+)$/.exec(key)
  const rows = madeUp ? [mailOfPid(db, accountId, Number(madeUp[1]))] : rowsOfIdentity(db, accountId, key)
  const root = rows.find(row => row?.thread_id === threadId)
  return root !== undefined && answers(db, accountId, root, mail)
}

/**
 * How many messages the mail's conversation will have once it is threaded, for the rules that run before that.
 * Undefined when the mail is gone; throws on a database error.
 */
export function forecastThreadMailCount(db: Connection, accountId: number, pid: number): number | undefined {
  const mail = mailOfPid(db, accountId, pid)
  if (!mail) return undefined
  const threadOf = (row: ThreadedMail) => row.thread_id ?? threadOfCopy(db, accountId, row)
  const keyOf = (row: Pick<ThreadedMail, 'pid' | 'mail_identity'>) => copyIdentityOf(row) ?? row.pid
  const ownThread = threadOf(mail)
  const threads = new Set(ownThread ? [ownThread] : [])
  const messages = new Set([keyOf(mail)])
  const unthreaded = new Map([[pid, mail]])
  const follow = (row: ThreadedMail) => {
    messages.add(keyOf(row))
    if (unthreaded.size < MAX_FORECAST_MAILS) unthreaded.set(row.pid, row)
  }

  for (const row of unthreaded.values()) {
    const parent = row === mail && ownThread ? null : findReplyParent(db, accountId, row)
    const parentThread = parent && threadOf(parent)
    if (parentThread) threads.add(parentThread)
    else if (parent) follow(parent)

    for (const [index, reply] of repliesTo(db, accountId, row).entries()) {
      if (!reply.thread_id) follow(reply)
      else if (index >= MAX_FORECAST_MAILS) messages.add(keyOf(reply))
      else if (rootAnswers(db, accountId, reply.thread_id, row)) threads.add(reply.thread_id)
      else if (aloneInThread(db, reply)) messages.add(keyOf(reply))
    }
  }

  const rowsOfThread = prepared<Pick<ThreadedMail, 'pid' | 'mail_identity'>>(
    db,
    'SELECT pid, mail_identity FROM mails WHERE thread_id = ? AND mail_account_id = ?',
  )
  for (const threadId of threads)
    for (const row of rowsOfThread.all(threadId, accountId)) messages.add(keyOf(row))
  return messages.size
}
