import { isShuttingDown } from '#main/connections/SyncState.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { readFolderRowsAsync } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import {
  deleteAccountSql,
  deleteFoldersSql,
  deleteMailsWithTracesSql,
  deleteViewsOfAccountSql,
} from '#main/localCopy/mails/deletions.ts'
import { settleThreadsAsync, threadIdsOfPids } from '#main/localCopy/mails/ThreadSettle.ts'
import { pidsIn } from '../operations/deleteFolder.ts'
import { type FolderContext, folderContext, isInUse } from '../operations/folderContext.ts'
import { moveMailsOfRenamedFolders } from '../operations/renamedMails.ts'

/** Whatever else writes waits for so many. */
const MAILS_AT_ONCE = 50

const IN_LIST = 'SELECT value FROM json_each(?)'
/** The user may have taken one out of the folder meanwhile. */
const STILL_THERE = `SELECT pid FROM mails WHERE pid IN (${IN_LIST}) AND +mailbox_id = ?`
const DELETE_MAILS = deleteMailsWithTracesSql(STILL_THERE, 'go')

/**
 * Deletes a folder of Local Folders with the folders below it and all their mails; with the last folder the account
 * goes. Returns the ids of the folders, or null when they stay: while mails are moved, or with what came in since the user
 * was asked about these mails. The store's cleanup removes the files.
 */
export async function deleteLocalMailbox(
  mailboxId: string,
  accountId: number,
  onThreadsSettled?: (counts: Record<string, number>) => void,
  askedAbout?: ReadonlySet<number>,
): Promise<string[] | null> {
  const freeFolder = () => {
    const context = folderContext(mailboxId)
    return context?.isLocal && context.accountId === accountId && !isInUse(context) ? context : null
  }
  // Also of the folders below it.
  await moveMailsOfRenamedFolders()
  const context = freeFolder()
  if (!context) return null
  const asked = askedAbout ?? pidsIn(context)
  return guarded(
    'deleteLocalMailbox error:',
    async () => {
      for (const { id } of context.subtree) {
        const pids = (await readFolderRowsAsync(id)).map(row => row.pid).filter(pid => asked.has(pid))
        for (const chunk of chunkArray(pids, MAILS_AT_ONCE)) {
          if (isShuttingDown()) return null
          const counts = await deleteMails(chunk, id)
          onThreadsSettled?.(counts)
        }
      }
      const emptied = freeFolder()
      return emptied && deleteFolders(emptied)
    },
    null,
  )
}

/** Returns the counts of their conversations. */
async function deleteMails(pids: number[], mailboxId: string): Promise<Record<string, number>> {
  const threads = threadIdsOfPids(db, pids)
  await dbAsync.batch(DELETE_MAILS.map(sql => ({ sql, params: [JSON.stringify(pids), mailboxId] })))
  return settleThreadsAsync(dbAsync, threads)
}

function deleteFolders({ subtree, rows, accountId }: FolderContext): string[] | null {
  const ids = subtree.map(folder => folder.id)
  const list = JSON.stringify(ids)
  const remove = db.transaction(() => {
    if (db.prepare(`SELECT 1 FROM mails WHERE mailbox_id IN (${IN_LIST})`).get(list)) return null
    db.prepare(`DELETE FROM mailbox_state WHERE id IN (${IN_LIST})`).run(list)
    db.prepare(deleteFoldersSql(IN_LIST)).run(list)
    if (rows.length === ids.length) {
      db.prepare('DELETE FROM mail_account_credentials WHERE mail_account_id = ?').run(accountId)
      db.prepare(deleteViewsOfAccountSql('?')).run(accountId)
      db.prepare(deleteAccountSql('?')).run(accountId)
    }
    return ids
  })
  return remove()
}
