import { activeMoves } from '#main/actions/move/activeMoves.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { TOO_LARGE_PLACEHOLDER, UNAVAILABLE_MAIL_BODY } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { buildMailUpdateByPidQueries } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { rowsOnUids } from '#main/localCopy/mails/rowLookups.ts'
import { flaggedDeletionUids } from '#main/localCopy/queue/FlaggedDeletions.ts'
import { queuedAwayUids, queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { firstUids } from '../pipeline/batchWrite.ts'
import { BODYLESS } from './placeholderQueries.ts'

// A row that a queued move put into a folder still has the uid of its source folder. What the server says about
// that uid here concerns another mail, so such a row is neither fetched for nor marked.

export interface HydrationFolder {
  accountId: number
  mailboxId: string
  mailboxPath: string
  uidValidity: number
}

const WAITING_ROWS = `
  SELECT m.pid, m.uid FROM json_each(?) AS wanted CROSS JOIN mails AS m
  WHERE m.mailbox_id = ? AND m.uid = wanted.value AND ${BODYLESS}`

/** By folder generation, the uids that the server answered and no row took. */
const unmatchedUids = new Map<string, Set<number>>()

/** The uids that are not worth fetching: deleted by the user, about to be moved away, or without a waiting row. */
export function hydrationSkips(folder: HydrationFolder, uids: readonly number[]): Set<number> {
  const { accountId, mailboxId, mailboxPath, uidValidity } = folder
  const deleted = flaggedDeletionUids(db, accountId, mailboxPath, uidValidity)
  const leaving = queuedAwayUids(db, accountId, mailboxPath)
  const waiting = guarded(
    '[hydration] could not read the rows of the folder, fetching every queued uid:',
    () => new Set(ownWaitingRows(mailboxId, uids).map(row => row.uid)),
    new Set(uids),
  )
  return new Set(uids.filter(uid => deleted.has(uid) || leaving.has(uid) || !waiting.has(uid)))
}

function ownWaitingRows(mailboxId: string, uids: readonly number[]): { pid: number; uid: number }[] {
  const moving = queuedMovePidsForSync(db)
  const rows = prepared(db, WAITING_ROWS).all(JSON.stringify(uids), mailboxId) as {
    pid: number
    uid: number
  }[]
  return rows.filter(row => !moving.has(row.pid))
}

/** Whether the rows on these uids were all stored under another UIDVALIDITY than the folder has now. */
export function isRenumbered(
  { accountId, mailboxId, uidValidity }: HydrationFolder,
  uids: readonly number[],
): boolean {
  const rows = rowsOnUids(accountId, mailboxId, uids).filter(row => row.uid_validity)
  return uidValidity > 0 && rows.length > 0 && rows.every(row => row.uid_validity !== uidValidity)
}

/** Gives up on bodies that the server does not deliver. Only the repair of broken bodies brings them back. */
export function markBodiesUnfetchable(folder: HydrationFolder, uids: readonly number[]): Promise<void> {
  return markWaitingRows(folder, uids, { mail_body: UNAVAILABLE_MAIL_BODY, mail_preview: '' })
}

/** Only a fetch that the user asks for replaces this marker. */
export async function markBodiesTooLarge(folder: HydrationFolder, uids: readonly number[]): Promise<void> {
  if (uids.length === 0) return
  console.info(
    `[Background Hydration] ${uids.length} mail(s) over 50MB without separate text in ${maskName(folder.mailboxId)}: left for loading in full`,
  )
  await markWaitingRows(folder, uids, { mail_body: TOO_LARGE_PLACEHOLDER })
}

async function markWaitingRows({ mailboxId }: HydrationFolder, uids: readonly number[], updates: MailRow) {
  if (uids.length === 0) return
  // A mail that is being moved leaves the server's folder before its row does; its body waits in the target.
  const staying = ownWaitingRows(mailboxId, uids).filter(({ pid }) => !activeMoves.has(pid))
  const items = staying.map(({ pid }) => ({ pid, updates }))
  // A body that arrived meanwhile stays.
  await dbAsync.batch(buildMailUpdateByPidQueries(items, `AND ${BODYLESS}`))
}

export function unmatchedHydrationUids({ mailboxId, uidValidity }: HydrationFolder): ReadonlySet<number> {
  return unmatchedUids.get(`${uidValidity} ${mailboxId}`) ?? new Set()
}

/** They are not fetched again in this run of the app; opening such a mail fetches its body. */
export function noteUnmatchedHydration(folder: HydrationFolder, uids: readonly number[]): void {
  const known = unmatchedHydrationUids(folder)
  if (uids.every(uid => known.has(uid))) return
  unmatchedUids.set(`${folder.uidValidity} ${folder.mailboxId}`, new Set([...known, ...uids]))
  console.warn(
    `[Background Hydration] ${uids.length} mail(s) in ${maskName(folder.mailboxPath)} came back from the server ` +
      `but match no row of the folder, left for opening (uid ${firstUids(uids)})`,
  )
}
