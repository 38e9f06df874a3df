import { createHash } from 'node:crypto'
import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { FLAGS_WITH_TAGS_SQL, noteLeavingMailsSql } from '#main/identity/knownMails.ts'
import { withDupUidSuffix } from '#main/identity/storedId.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { deleteMailsWithTracesSql } from '#main/localCopy/mails/deletions.ts'
import { HAND_SNOOZE_OVER_SQL } from '#main/localCopy/mails/snoozeRows.ts'
import { settleThreads, threadIdsOfPids } from '#main/localCopy/mails/ThreadSettle.ts'
import { hasUnfinishedMoveForPid } from '#main/localCopy/queue/movingMails.ts'
import { idOf } from '#main/localCopy/queue/payloads.ts'
import { readActionsFor } from '#main/localCopy/queue/queueRows.ts'
import { mailsInUse } from '#main/owed/removals.ts'

// Where the row of a moved mail lands. It keeps its pid, and with it its snooze, history and body. Two server
// mails with one Message-ID in one folder are two rows; the second carries its uid in `message_id`.

interface PlacementTarget {
  pid: number
  mailboxId: string
  mailboxPath: string
  /** None for a queued move, whose row goes ahead under its uid in the source folder. */
  uid?: number | null
  uidValidity?: unknown
  /** Only for a move into another account. */
  mailAccountId?: number
}

/** "twin": the target holds a row that may be this very mail, so the row stays until the server has moved it. */
type Placement = { ok: true; renamed: boolean } | { ok: false; reason: 'gone' | 'uid-taken' | 'twin' }

interface MovedRow {
  id: string | null
  accountId: number
  uid: number | null
  message_id: string | null
  identity: string | null
  server_id: string | null
  isLocal: number | null
}

const ROW_WITH_ID_AND_UID = `
  SELECT 1 FROM mails WHERE id = @id AND uid = @uid AND mailbox_id = @mailboxId AND mail_account_id = @accountId
    AND pid <> @pid`

/** Points a row at the target folder. `aheadPids` move together with it. Throws on a database error. */
export function placeMovedRow(
  db: Connection,
  target: PlacementTarget,
  aheadPids?: ReadonlySet<number>,
): Placement {
  const { pid, mailboxId, uid } = target
  const row = prepared<MovedRow>(
    db,
    `
    SELECT id, mail_account_id AS accountId, uid, message_id, mail_identity AS identity, server_id,
      (SELECT account_type = 'local' FROM mail_accounts WHERE id = mail_account_id) AS isLocal
    FROM mails WHERE pid = ?
  `,
  ).get(pid)
  if (!row) return { ok: false, reason: 'gone' }
  const accountId = target.mailAccountId ?? row.accountId
  if (uid && rowHoldingUid(db, accountId, mailboxId, { ...target, uid }, pid, aheadPids))
    return { ok: false, reason: 'uid-taken' }

  const twin = rowNamed(db, accountId, mailboxId, row.identity, pid)
  // No server tells of the mails of Local Folders, so two rows are two mails.
  const isLocalTwin = twin && row.isLocal && accountId === row.accountId
  const messageId = isLocalTwin
    ? freeLocalName(db, accountId, mailboxId, row.identity!, pid)
    : twin
      ? withDupUidSuffix(row.identity!, uid ?? row.uid ?? 0)
      : row.identity
  const columns: Record<string, unknown> = { mailbox_id: mailboxId }
  if (uid) {
    const generation = uidValidityOf(target.uidValidity) || targetUidValidity(db, mailboxId)
    Object.assign(columns, { uid }, generation && { uid_validity: generation })
    if (twin) columns.id = clientMailId(row.server_id, target.mailboxPath, generation, uid)
  } else if (twin && !isLocalTwin) {
    // Gmail keeps one message under several labels.
    const isSameMail = row.server_id && row.server_id === twin.server_id && accountId === row.accountId
    const isNameTaken = rowNamed(db, accountId, mailboxId, messageId, pid)
    const isAhead = !aheadPids?.has(twin.pid) && hasUnfinishedMoveForPid(db, twin.pid)
    if (!idOf(row.uid) || isSameMail || isNameTaken || isAhead) return { ok: false, reason: 'twin' }
  }
  // Folders of two accounts may have one name and one UIDVALIDITY, and give their mails the same ids.
  const place = { pid, mailboxId, accountId, id: columns.id ?? row.id, uid: uid || row.uid }
  if (prepared(db, ROW_WITH_ID_AND_UID).get(place))
    columns.id = clientMailId(null, `${mailboxId}/${pid}`, row.accountId, place.uid ?? 0)
  // Every column that is written costs its indexes.
  const renamed = messageId !== row.message_id
  if (renamed) columns.message_id = messageId
  if (accountId !== row.accountId) columns.mail_account_id = accountId
  const assignments = Object.keys(columns).map(column => `${column} = @${column}`)
  prepared(db, `UPDATE mails SET ${assignments} WHERE pid = @pid`).run({ ...columns, pid })
  return { ok: true, renamed }
}

/** The name for one more mail of a folder of Local Folders: its id, with a suffix where that is taken. */
export function freeLocalName(
  db: Connection,
  accountId: number,
  mailboxId: string,
  messageId: string,
  pid: number,
): string {
  let name = messageId
  for (let number = pid; rowNamed(db, accountId, mailboxId, name, pid); number++)
    name = withDupUidSuffix(messageId, number)
  return name
}

/** The row of a folder, other than `pid`, that is stored under this `message_id`. */
export function rowNamed(
  db: Connection,
  accountId: number,
  mailboxId: string,
  messageId: string | null,
  pid: number,
) {
  return prepared<{ pid: number; server_id: string | null; uid_validity: number | null }>(
    db,
    `
    SELECT pid, server_id, uid_validity FROM mails
    WHERE message_id = ? AND mail_account_id = ? AND mailbox_id = ? AND pid <> ?
  `,
  ).get(messageId, accountId, mailboxId, pid)
}

/**
 * The pid of another row that stands for this uid of the folder. A row that ran ahead of its queued move does not: its
 * number is of another folder. `aheadPids` names more such rows. Nor does one of before the folder was renumbered, or
 * deleted and created again: that is another mail.
 */
export function rowHoldingUid(
  db: Connection,
  accountId: number,
  mailboxId: string,
  { uid, uidValidity }: { uid: number; uidValidity?: unknown },
  pid: number,
  aheadPids: ReadonlySet<number> = new Set(),
): number | undefined {
  const holders = prepared<{ pid: number }>(
    db,
    `
    SELECT pid FROM mails
    WHERE mail_account_id = @accountId AND mailbox_id = @mailboxId AND uid = @uid AND pid <> @pid
      AND (@generation = 0 OR ifnull(uid_validity, 0) IN (0, @generation))
  `,
  ).all({ accountId, mailboxId, uid, pid, generation: uidValidityOf(uidValidity) })
  return holders.find(holder => !aheadPids.has(holder.pid) && !hasUnfinishedMoveForPid(db, holder.pid))?.pid
}

/** The folder's UIDVALIDITY as the sync knows it. */
function targetUidValidity(db: Connection, mailboxId: string): number | null {
  return prepared<{ generation: number | null }>(
    db,
    `
    SELECT coalesce(
      (SELECT uid_validity FROM mailbox_state WHERE id = @mailboxId AND uid_validity > 0),
      (SELECT uid_validity FROM mailboxes WHERE id = @mailboxId AND uid_validity > 0)
    ) AS generation
  `,
  ).get({ mailboxId })!.generation
}

/** The id that the IMAP client gives a fetched mail, stored as `mails.id`. The sync finds a second copy by it. */
export function clientMailId(
  serverId: string | null | undefined,
  path: string,
  uidValidity: number | bigint | null | undefined,
  uid: number,
): string {
  if (serverId) return serverId
  const wirePath = /[^\x00-\x7f]/.test(path) ? modifiedUtf7(path) : path
  return createHash('md5').update([wirePath, uidValidity, uid].join(':')).digest('hex')
}

function modifiedUtf7(text: string): string {
  const base64 = (run: string) => Buffer.from(run, 'utf16le').swap16().toString('base64')
  return text
    .replaceAll('&', '&-')
    .replace(/[^ -~]+/g, run => `&${base64(run).replaceAll('/', ',').replaceAll('=', '')}-`)
}

export interface GhostRow {
  pid: number
  /** Where the row is expected to be; one that is elsewhere by now stays. */
  mailboxId: string
  uid: number
  /** The row that holds the same mail. */
  holderPid?: number
}

/**
 * Removes rows of `mails` whose message another row stands for, and returns those it removed. Snoozes and history
 * pass to that row. A row that is still needed stays. Throws on a database error, so run it in a transaction.
 */
export function dropMovedGhostRows(
  db: Connection,
  accountId: number,
  ghosts: readonly GhostRow[],
  neededPids: ReadonlySet<number> = mailsInUse(
    ghosts.map(ghost => ghost.pid),
    'merged',
  ),
): { pid: number; mailboxId: string }[] {
  if (ghosts.length === 0) return []
  const doomed = new Set(ghosts.map(ghost => ghost.pid))
  const threadIds = threadIdsOfPids(db, doomed)
  const dropped = ghosts.filter(
    ghost => !neededPids.has(ghost.pid) && dropGhost(db, accountId, ghost, doomed),
  )
  if (dropped.length > 0 && threadIds.length > 0) settleThreads(db, threadIds)
  return dropped.map(({ pid, mailboxId }) => ({ pid, mailboxId }))
}

function dropGhost(db: Connection, accountId: number, ghost: GhostRow, doomed: ReadonlySet<number>): boolean {
  const row = db
    .prepare(`
      SELECT mail_identity AS identity FROM mails
      WHERE pid = @pid AND mail_account_id = @accountId AND mailbox_id = @mailboxId AND uid = @uid
    `)
    .get({ pid: ghost.pid, accountId, mailboxId: ghost.mailboxId, uid: ghost.uid }) as
    | { identity: string | null }
    | undefined
  if (!row) return false

  const survivor = survivorOf(db, accountId, ghost, row.identity, doomed)
  if (survivor !== undefined) handOver(db, ghost.pid, survivor)
  // Another device has moved it, and a sync finds it there. What still waits to be done to it follows.
  if (survivor === undefined || readActionsFor(db, [ghost.pid]).length > 0)
    prepared(db, noteLeavingMailsSql('?', FLAGS_WITH_TAGS_SQL)).run(ghost.pid)
  const results = deleteMailsWithTracesSql('?', 'stay').map(sql => prepared(db, sql).run(ghost.pid))
  return results.at(-1)!.changes > 0
}

function survivorOf(
  db: Connection,
  accountId: number,
  ghost: GhostRow,
  identity: string | null,
  doomed: ReadonlySet<number>,
): number | undefined {
  const isAlive = db.prepare('SELECT 1 FROM mails WHERE pid = ? AND mail_account_id = ?')
  const { holderPid } = ghost
  if (holderPid !== undefined && !doomed.has(holderPid) && isAlive.get(holderPid, accountId)) return holderPid
  // A made-up id may be shared by different mails.
  if (!identity?.includes('@')) return undefined
  const twins = db
    .prepare('SELECT pid FROM mails WHERE mail_account_id = ? AND mail_identity = ? ORDER BY pid')
    .pluck()
    .all(accountId, identity) as number[]
  return twins.find(pid => !doomed.has(pid))
}

/** Gives the row `survivor` what hangs off another row of its mail. */
export function handOver(db: Connection, ghost: number, survivor: number): void {
  const pids = { ghost, survivor }
  db.prepare(HAND_SNOOZE_OVER_SQL).run(pids)
  db.prepare(`
    UPDATE thread_events SET mail_pid = @survivor
    WHERE mail_pid = @ghost AND NOT (event_type = 'reaction' AND EXISTS (
      SELECT 1 FROM thread_events WHERE mail_pid = @survivor AND event_type = 'reaction'
    ))
  `).run(pids)
}
