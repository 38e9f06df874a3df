import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { indexHint } from '#main/threads/indexHint.ts'

/** A row that waits for its body. The other markers do not wait. Spelled as the partial index spells it. */
export const BODYLESS = `(mail_body = '${METADATA_BODY_PLACEHOLDER}' OR mail_body IS NULL OR mail_body = '')`

/** Pins a query to the small index of waiting rows. A database without that index loses only the speed. */
function allPinned<Row>(buildSql: (hint: string) => string, params: unknown[]): Promise<Row[]> {
  return dbAsync.all<Row>(buildSql(indexHint('idx_mails_mailbox_body')), params)
}

/** The newest waiting uids of mails that are not larger than `maxSizeBytes`. */
export async function getNextHydrationBatchFromDB(
  accountId: number,
  mailboxId: string,
  batchSize: number,
  maxSizeBytes: number,
): Promise<number[]> {
  const rows = await allPinned<{ uid: number }>(
    hint => `
      SELECT uid FROM mails ${hint}
      WHERE mailbox_id = ? AND ${BODYLESS} AND mail_account_id = ? AND CAST(uid AS INTEGER) > 0 AND ifnull(size, 0) <= ?
      ORDER BY uid DESC LIMIT ?`,
    [mailboxId, accountId, maxSizeBytes, batchSize],
  )
  return rows.map(row => row.uid)
}

/** The size of every waiting mail by its uid; null when the rows cannot be read. */
export function sizesOfWaitingMails(mailboxId: string): Promise<Map<number, number> | null> {
  const read = async () => {
    // As one text: tens of thousands of row objects would hold up the main thread when they arrive.
    const [row] = await allPinned<{ sizes: string }>(
      hint => `
        SELECT json_group_array(json_array(uid, ifnull(size, 0))) AS sizes
        FROM mails ${hint} WHERE mailbox_id = ? AND ${BODYLESS} AND CAST(uid AS INTEGER) > 0`,
      [mailboxId],
    )
    return new Map<number, number>(JSON.parse(row!.sizes))
  }
  return guarded('[PlaceholderBodyQueries] could not read the rows still waiting for their body:', read, null)
}
