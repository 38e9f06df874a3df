import { noteSyncCycleEnded } from '#main/connections/AccountSyncSoon.ts'
import { endFolderOperation, joinFolderOperation } from '#main/connections/FolderOperationHold.ts'
import { betweenWorkerWrites } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import {
  moveMailsOfFolder,
  noteNewIds,
  type RenamedFolder,
  unfinishedRenames,
  whileMailsFollow,
} from '#main/localCopy/folders/renamedFolders.ts'
import { deleteFoldersSql } from '#main/localCopy/mails/deletions.ts'
import { dropMovedGhostRows, placeMovedRow } from '#main/queue/MovedRowPlacement.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

/**
 * Brings the mails of renamed folders to where their folders are, also those that the last run of the app has left. No sync
 * of their accounts starts before: it would take them for missing, and fetch them again.
 */
export function moveMailsOfRenamedFolders(): Promise<void> {
  const folders = unfinishedRenames()
  if (folders.length === 0) return Promise.resolve()
  noteNewIds(folders)
  const accountIds = new Set(folders.map(({ accountId }) => accountId))
  for (const accountId of accountIds) joinFolderOperation(accountId)
  return whileMailsFollow(async () => {
    await guarded('[folder-ops] the mails of a renamed folder did not follow:', moveAll)
    for (const accountId of accountIds) {
      endFolderOperation(accountId)
      noteSyncCycleEnded(accountId)
    }
  })
}

async function moveAll(): Promise<void> {
  const folders = unfinishedRenames()
  for (const folder of folders) {
    if (findFolder(folder.toId) && (await moveMailsOfFolder(folder))) await placeOthers(folder)
    if (isLeaving()) return
    // Those of an account that was removed meanwhile are gone.
    await betweenWorkerWrites(() => db.prepare(deleteFoldersSql(IF_EMPTY)).run(folder))
  }
  await refreshMailboxCounters(folders.map(({ toId }) => toId))
  broadcast('refresh-all-mail-data-from-db')
}

const IF_EMPTY = `SELECT id FROM mailboxes WHERE id = @fromId AND mail_account_id IS NULL
  AND (@accountId NOT IN (SELECT id FROM mail_accounts)
    OR NOT EXISTS (SELECT 1 FROM mails WHERE mailbox_id = @fromId))`

/** The mails whose Message-ID or UID another one has in the folder by now. */
async function placeOthers({ accountId, fromId, toId }: RenamedFolder): Promise<void> {
  const left = db
    .prepare<[string], { pid: number; uid: number; uidValidity: number }>(
      `SELECT pid, uid, uid_validity AS uidValidity FROM mails
       WHERE mailbox_id = ? AND mailbox_id IN (SELECT id FROM mailboxes WHERE mail_account_id IS NULL)`,
    )
    .all(fromId)
  const { path } = parseMailboxId(toId)!
  const place = db.transaction((mails: typeof left) => {
    for (const mail of mails) {
      const placed = placeMovedRow(db, { ...mail, mailboxId: toId, mailboxPath: path })
      // It was fetched again, and has a row there.
      if (!placed.ok && placed.reason === 'uid-taken')
        dropMovedGhostRows(db, accountId, [{ ...mail, mailboxId: fromId }])
    }
  })
  await writeInPortions(left, place)
}
