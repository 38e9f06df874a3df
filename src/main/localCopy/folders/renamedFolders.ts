import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { writeInBackground } from '#main/database/writeInPortions.ts'
import { formatMailboxId, mailboxPathSql, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { deleteFoldersSql } from '../mails/deletions.ts'

// A folder's id is made of its path, so a rename gives each of its mails another one, and thousands take seconds. The
// folder gets its new name and newest mails at once, the others follow in portions. Until then they lie under the old id,
// whose row belongs to no account and has the new path. A rename that the app did not live to finish is known by it.

export interface RenamedFolder {
  accountId: number
  fromId: string
  toId: string
}

/** Of all folders that are renamed together. */
const MAILS_AT_ONCE = 100

const IS_REST = `mail_account_id IS NULL AND path <> ${mailboxPathSql('id')}`

const MOVE_NEWEST = `
  UPDATE OR IGNORE mails SET mailbox_id = @toId
  WHERE pid IN (SELECT pid FROM mails WHERE mailbox_id = @fromId ORDER BY date DESC LIMIT @count)`

const LEAVE_REST = `
  INSERT INTO mailboxes (id, path, name, delimiter) SELECT @fromId, path, name, delimiter FROM mailboxes
  WHERE id = @toId AND EXISTS (SELECT 1 FROM mails WHERE mailbox_id = @fromId)`

/** For the transaction that renames the folders, once they have their new rows. */
export function beginToMoveMails(folders: readonly Omit<RenamedFolder, 'accountId'>[]): Statement[] {
  const count = Math.ceil(MAILS_AT_ONCE / folders.length)
  return folders.flatMap(({ fromId, toId }) => [
    { sql: MOVE_NEWEST, params: [{ fromId, toId, count }] },
    { sql: LEAVE_REST, params: [{ fromId, toId }] },
  ])
}

export function unfinishedRenames(): RenamedFolder[] {
  return db
    .prepare<[], { id: string; path: string }>(`SELECT id, path FROM mailboxes WHERE ${IS_REST}`)
    .all()
    .map(({ id, path }) => {
      const { accountId } = parseMailboxId(id)!
      return { accountId, fromId: id, toId: formatMailboxId(path, accountId) }
    })
}

/** While mails follow their folders. */
let lastMoves: Promise<void> | undefined

/** After those before. Until it is over, whoever needs one of the mails, or all of a folder, waits for it. */
export function whileMailsFollow(work: () => Promise<void>): Promise<void> {
  const moves = Promise.resolve(lastMoves).then(work)
  lastMoves = moves
  void moves.then(() => {
    if (lastMoves === moves) lastMoves = undefined
  })
  return moves
}

/**
 * For a folder that has just been renamed, and for its old name, which may be wanted again. Nothing for a folder that has
 * all its mails: who asks may have to act in the same turn.
 */
export function folderIsWhole(mailboxId: string): Promise<void> | undefined {
  const isPart =
    lastMoves && unfinishedRenames().some(({ fromId, toId }) => [fromId, toId].includes(mailboxId))
  return isPart ? lastMoves : undefined
}

/** For whoever asks which mails do not lie in some folder. */
export const foldersAreWhole = (): Promise<void> | undefined => lastMoves

/**
 * For a folder that is about to be stored under this id. Whatever mails a renamed one has left there go after it at once:
 * later nobody could tell them from those of the new folder.
 */
export function freeOldName(mailboxId: string): void {
  const rename = unfinishedRenames().find(({ fromId }) => fromId === mailboxId)
  if (!rename) return
  db.transaction(() => {
    db.prepare('UPDATE OR IGNORE mails SET mailbox_id = @toId WHERE mailbox_id = @fromId').run(rename)
    db.prepare(deleteFoldersSql('?')).run(mailboxId)
  })()
}

/** The server has them in the renamed folder already, and their rows do not say so yet. */
export async function mailsAreInTheirFolder(pids: readonly number[]): Promise<void> {
  const isUnderWay = `SELECT 1 FROM mails WHERE pid IN (SELECT value FROM json_each(?))
    AND mailbox_id IN (SELECT id FROM mailboxes WHERE ${IS_REST})`
  if (lastMoves && db.prepare(isUnderWay).get(JSON.stringify(pids))) await lastMoves
}

/** By the ids that folders had in this run, their next ones. */
const newIds = new Map<string, string>()

export function noteNewIds(folders: readonly Omit<RenamedFolder, 'accountId'>[]): void {
  for (const { fromId, toId } of folders) {
    newIds.delete(toId)
    newIds.set(fromId, toId)
  }
}

/** Where a mail lies whose row, or whose window, still names its folder as before. */
export function currentPathOf(mailboxId: string): string {
  return parseMailboxId(currentFolderId(mailboxId))?.path ?? ''
}

function currentFolderId(id: string): string {
  const newId = newIds.get(id)
  const isTaken = 'SELECT 1 FROM mailboxes WHERE id = ? AND mail_account_id IS NOT NULL'
  return newId === undefined || prepared(db, isTaken).get(id) ? id : currentFolderId(newId)
}

/**
 * The newest first. A mail stays whose Message-ID or UID another one has in the folder by now. False when the app ended in
 * between.
 */
export async function moveMailsOfFolder({
  fromId,
  toId,
}: Omit<RenamedFolder, 'accountId'>): Promise<boolean> {
  const mails = await dbAsync.all<{ pid: number }>(
    'SELECT pid FROM mails WHERE mailbox_id = ? ORDER BY date DESC',
    [fromId],
  )
  const sql = `UPDATE OR IGNORE mails SET mailbox_id = @toId
    WHERE pid IN (SELECT value FROM json_each(@pids)) AND +mailbox_id = @fromId
      AND NOT EXISTS (SELECT 1 FROM mailboxes WHERE id = @fromId AND mail_account_id IS NOT NULL)`
  const move = (portion: { pid: number }[]) =>
    dbAsync.run(sql, [{ fromId, toId, pids: JSON.stringify(portion.map(({ pid }) => pid)) }])
  return writeInBackground(mails, move, () => !isLeaving())
}
