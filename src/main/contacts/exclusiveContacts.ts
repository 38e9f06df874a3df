import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { RECIPIENT_COLUMNS } from '#main/database/textMatching.ts'
import { deleteContactsForGood } from './contactChanges.ts'
import { getMaxMailPidAsync } from './contactSyncCursor.ts'
import { addressesInMailsSql } from './list/listQuery.ts'
import { IS_LIVE_SQL, IS_USERS_OWN_SQL } from './store/contactSql.ts'

const PID_WINDOW = 5_000

const IN_WINDOW = 'm.pid > @from AND m.pid <= @to AND (m.mail_account_id IS @accountId) = @isOwn'

const CONTACTS_IN_MAILS = `
  SELECT DISTINCT c.id FROM contact_emails e JOIN contacts c ON c.id = e.contact_id
  WHERE ${IS_LIVE_SQL} AND NOT ${IS_USERS_OWN_SQL} AND e.email IN (
    SELECT sender_email FROM mails m WHERE ${IN_WINDOW}
    UNION SELECT first_recipient_email FROM mails m WHERE ${IN_WINDOW}
    UNION ${addressesInMailsSql(RECIPIENT_COLUMNS, IN_WINDOW)})`

/**
 * Deletes the contacts that only this account's mails know, so it must run while they are there. They go for good:
 * marked ones would not come back when the account is added again.
 */
export async function deleteContactsExclusiveToAccount(
  accountId: number,
  onProgress?: (done: number, total: number) => void,
): Promise<number> {
  const total = await getMaxMailPidAsync()
  const own = new Set<number>()
  const elsewhere = new Set<number>()
  for (let from = 0; from < total; from += PID_WINDOW) {
    const to = Math.min(from + PID_WINDOW, total)
    for (const [found, isOwn] of [
      [own, 1],
      [elsewhere, 0],
    ] as const) {
      const rows = await dbAsync.all<{ id: number }>(CONTACTS_IN_MAILS, [{ from, to, accountId, isOwn }])
      for (const { id } of rows) found.add(id)
    }
    onProgress?.(to, total)
  }
  return deleteContactsForGood([...own.difference(elsewhere)])
}
