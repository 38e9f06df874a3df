import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { pidsWithUnfinishedMoves } from '../queue/movingMails.ts'

// A row that must not stand for the mail on its UID any more loses that UID. A full comparison then finds the row's own
// mail, or deletes the row.

/**
 * For an UPDATE of `mails`. The UIDVALIDITY stays and tells such a row from one that never had a UID. The IMAP client makes
 * the `id` from folder and UID, so that two rows without a UID could share one, which the table refuses.
 */
export const RELEASE_UID = `uid = 0, id = CASE WHEN id IS NOT NULL THEN 'pid ' || pid END`

/** No index holds a row's UIDVALIDITY, so only the rows on these UIDs are read. */
const STRAYS = `
  WITH doubtful AS (
    SELECT uid FROM mails WHERE mailbox_id = @mailboxId AND uid > @completeUid
    UNION
    SELECT uid FROM mails WHERE mailbox_id = @mailboxId AND uid BETWEEN 1 AND @completeUid
    GROUP BY uid HAVING count(*) > 1)
  SELECT pid FROM doubtful CROSS JOIN mails AS m ON m.mailbox_id = @mailboxId AND m.uid = doubtful.uid
  WHERE m.uid_validity > 0 AND m.uid_validity <> @uidValidity`

/**
 * Releases the UIDs that rows of the folder have from another folder, or from before this one was renumbered: its own mails
 * of these UIDs would pass for known. Up to `completeUid` each of them has its row. The row of a queued move keeps its UID.
 */
export async function releaseStrayUids(
  mailboxId: string,
  uidValidity: number,
  completeUid: number,
): Promise<void> {
  if (uidValidity === 0) return
  const strays = await dbAsync.all<{ pid: number }>(STRAYS, [{ mailboxId, uidValidity, completeUid }])
  if (strays.length === 0) return
  const pids = new Set(strays.map(({ pid }) => pid))
  await withTransactionLock(() => {
    const settled = pids.difference(pidsWithUnfinishedMoves(db, pids))
    const sql = `UPDATE mails SET ${RELEASE_UID} WHERE pid IN (SELECT value FROM json_each(?)) AND +mailbox_id = ?`
    prepared(db, sql).run(JSON.stringify([...settled]), mailboxId)
  })
}
