import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'

const TIMEOUT_MS = 30_000
const TIMEOUT_PER_ROW_MS = 50

export interface RepairFolder {
  accountId: number
  mailboxId: string
  path: string
  pidsByUid: Map<number, number>
}

/** The mails on a server that meet an SQL condition over `mails AS m`, by folder. */
export async function findServerMails(condition: string): Promise<RepairFolder[]> {
  const rows = await dbAsync.all<Omit<RepairFolder, 'pidsByUid'> & { mails: string }>(`
    SELECT m.mail_account_id AS accountId, m.mailbox_id AS mailboxId, folder.path,
      json_group_array(json_array(m.uid, m.pid)) AS mails
    FROM mails AS m JOIN mailboxes AS folder ON folder.id = m.mailbox_id
    WHERE CAST(m.uid AS INTEGER) > 0 AND (${condition})
    GROUP BY m.mailbox_id`)
  return rows.map(({ mails, ...folder }) => ({ ...folder, pidsByUid: new Map(JSON.parse(mails)) }))
}

/** One transaction on the write worker, with time for all its rows. Returns how many were changed. */
export async function writeRows(sql: string, paramsList: unknown[][]): Promise<number> {
  if (paramsList.length === 0) return 0
  const results = await dbAsync.preparedBatch(
    sql,
    paramsList,
    'run',
    TIMEOUT_MS + TIMEOUT_PER_ROW_MS * paramsList.length,
  )
  return results.reduce((sum, { changes }) => sum + changes, 0)
}

/** Puts bodies back to be fetched again, unless they no longer meet the condition over `mails AS m`. */
export function resetBodies(pids: readonly number[], condition: string): Promise<number> {
  return writeRows(
    `UPDATE mails AS m SET mail_body = '${METADATA_BODY_PLACEHOLDER}', body_search_text = ''
     WHERE m.pid = ? AND (${condition})`,
    pids.map(pid => [pid]),
  )
}
