import { db } from '#main/database/sqliteDatabase.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { mailboxPathSql, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { uidsAreMatched } from '#main/localCopy/folders/UidRemapSync.ts'

/**
 * Where a mail lies on its server, always read from the database: a UID that a window holds may name another mail
 * after a move or a sync, and a keyword stored under it would mark that mail for good.
 */
export interface TagTarget {
  pid: number
  /** 0 for a mail that is not on a server. */
  uid: number
  uidValidity: number
  /** 0 when it cannot be told. */
  mailAccountId: number
  mailboxPath: string
  messageId?: string
}

export interface TagChanges {
  addItems?: readonly TagTarget[]
  removeItems?: readonly TagTarget[]
  /** The mails that came with their conversation: the history gets one entry for each conversation. */
  threadScopedPids?: ReadonlySet<number>
}

interface TargetRow {
  pid: number
  uid: number | null
  uid_validity: number | null
  account_id: number | null
  mailbox_id: string | null
  mailbox_path: string | null
  message_id: string | null
}

const TARGETS = `
  SELECT m.pid, m.uid, m.uid_validity, m.mailbox_id, m.message_id, ifnull(mb.path, ${mailboxPathSql('m.mailbox_id')}) AS mailbox_path,
    CASE WHEN m.mail_account_id > 0 THEN m.mail_account_id ELSE mb.mail_account_id END AS account_id
  FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id`

export const NAMED_PIDS = 'SELECT value FROM json_each(@pids)'

// The plus keeps the planner on the thread's index.
export const PIDS_IN_THREADS = `
  SELECT member.pid FROM mails anchor
  CROSS JOIN mails member ON member.thread_id = anchor.thread_id AND +member.mail_account_id = anchor.mail_account_id
  WHERE anchor.pid IN (${NAMED_PIDS}) AND anchor.thread_id <> ''`

/** A pid without a row gives nothing. */
export function resolveTagTargetsForPids(pids: Iterable<number>): TagTarget[] {
  return readTargets(NAMED_PIDS, pids)
}

/** Every mail of the conversation, in every folder of the account; nothing for a mail without one. */
export function resolveTagTargetsForThread(anyPid: number): TagTarget[] {
  return readTargets(PIDS_IN_THREADS, [anyPid])
}

/** Here a mail without a conversation stands for itself. */
function resolveTagTargetsForThreadsOf(pids: Iterable<number>): TagTarget[] {
  return readTargets(`${PIDS_IN_THREADS} UNION ${NAMED_PIDS}`, pids)
}

/**
 * A mail that is named by itself keeps its own direction; among conversations the first to take a mail decides.
 * The windows get their turn between the mails.
 */
export async function readTagChanges(request: {
  add?: readonly number[]
  remove?: readonly number[]
  addThreadsOf?: readonly number[]
  removeThreadsOf?: readonly number[]
}): Promise<TagChanges> {
  await uidsAreMatched(Object.values(request).flat())
  const addItems: TagTarget[] = []
  const removeItems: TagTarget[] = []
  const sides = new Map<number, TagTarget[]>()
  const take = (target: TagTarget, side: TagTarget[]): boolean => {
    if (!sides.has(target.pid)) {
      sides.set(target.pid, side)
      side.push(target)
    }
    return sides.get(target.pid) === side
  }
  const read = async (resolve: typeof resolveTagTargetsForPids, pids: readonly number[] = []) =>
    (await inPortions(pids, resolve)).flat()
  for (const target of await read(resolveTagTargetsForPids, request.add)) take(target, addItems)
  for (const target of await read(resolveTagTargetsForPids, request.remove)) take(target, removeItems)
  const added = await read(resolveTagTargetsForThreadsOf, request.addThreadsOf)
  const removed = await read(resolveTagTargetsForThreadsOf, request.removeThreadsOf)
  const withConversation = [
    ...added.filter(target => take(target, addItems)),
    ...removed.filter(target => take(target, removeItems)),
  ]
  return { addItems, removeItems, threadScopedPids: new Set(withConversation.map(target => target.pid)) }
}

function readTargets(pidsSql: string, pids: Iterable<number>): TagTarget[] {
  return db
    .prepare<{ pids: string }, TargetRow>(`${TARGETS} WHERE m.pid IN (${pidsSql})`)
    .all({ pids: JSON.stringify(Array.from(pids, Number)) })
    .map(targetOf)
}

function targetOf(row: TargetRow): TagTarget {
  // Gmail's All Mail may have no row in `mailboxes`, yet receives every archived mail.
  const folder = parseMailboxId(row.mailbox_id)
  return {
    pid: row.pid,
    uid: row.uid ?? 0,
    uidValidity: uidValidityOf(row.uid_validity),
    mailAccountId: row.account_id || folder?.accountId || 0,
    mailboxPath: row.mailbox_path || folder?.path || '',
    ...(row.message_id !== null && { messageId: row.message_id }),
  }
}
