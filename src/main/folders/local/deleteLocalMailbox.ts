import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  deleteAccountSql,
  deleteFoldersSql,
  deleteMailsWithTracesSql,
} from '#main/localCopy/mails/deletions.ts'
import { settleThreads } from '#main/localCopy/mails/ThreadSettle.ts'
import { folderContext, isInUse } from '../operations/folderContext.ts'

const IN_FOLDERS = 'IN (SELECT value FROM json_each(?))'

const DELETE_FOLDERS = [
  ...deleteMailsWithTracesSql(`SELECT pid FROM mails WHERE mailbox_id ${IN_FOLDERS}`, 'go'),
  `DELETE FROM mailbox_state WHERE id ${IN_FOLDERS}`,
  deleteFoldersSql('SELECT value FROM json_each(?)'),
]

/**
 * Deletes a folder of Local Folders with the folders below it and all their mails; with the last folder the account
 * goes. Returns the ids of the folders, or null when nothing was deleted, as while mails are moved. The store's cleanup removes the files.
 */
export function deleteLocalMailbox(
  mailboxId: string,
  accountId: number,
  onThreadsSettled?: (counts: Record<string, number>) => void,
): string[] | null {
  const context = folderContext(mailboxId)
  if (!context?.isLocal || context.accountId !== accountId || isInUse(context)) return null
  const ids = context.subtree.map(folder => folder.id)
  const remove = db.transaction(() => {
    const threads = db
      .prepare<[string], string>(`SELECT DISTINCT thread_id FROM mails WHERE mailbox_id ${IN_FOLDERS}`)
      .pluck()
      .all(JSON.stringify(ids))
    for (const sql of DELETE_FOLDERS) db.prepare(sql).run(JSON.stringify(ids))
    if (context.rows.length === ids.length) {
      db.prepare('DELETE FROM mail_account_credentials WHERE mail_account_id = ?').run(accountId)
      db.prepare(deleteAccountSql('?')).run(accountId)
    }
    return threads
  })
  const threads = guarded('deleteLocalMailbox tx error:', () => remove())
  if (!threads) return null
  guarded('deleteLocalMailbox: settling the thread counts failed:', () => {
    const counts = db.transaction(() => settleThreads(db, threads))()
    if (threads.length > 0) onThreadsSettled?.(counts)
  })
  return ids
}
