import { IS_ONLY_HERE } from '#main/compose/upload/draftsOnlyHere.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bodyStateSql, METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { indexHint } from '#main/threads/indexHint.ts'

/**
 * For the update that stores a fetched text, which waits for its turn: one that arrived meanwhile stays, and so does a
 * draft on which the user has written on, even to nothing.
 */
export const STILL_WANTS_BODY = `${bodyStateSql('mail_body')} <> 'present'
  AND NOT EXISTS (SELECT 1 FROM mails AS m WHERE m.pid = mails.pid AND ${IS_ONLY_HERE})`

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

/** The mails of Local Folders that wait for their body. */
export function getWaitingLocalMails(maxSizeBytes: number): Promise<{ pid: number }[]> {
  return allPinned(
    hint => `
      SELECT pid FROM mails ${hint} WHERE ${BODYLESS} AND ifnull(size, 0) <= ? AND mailbox_id IN (
        SELECT folder.id FROM mailboxes AS folder JOIN mail_accounts AS account ON account.id = folder.mail_account_id
        WHERE account.account_type = 'local')`,
    [maxSizeBytes],
  )
}

interface WaitingMails {
  uids: number[]
  /** Those of them that are larger than the size asked for. */
  large: number[]
}

/** The mails of a folder that wait for their body; null when the rows cannot be read. */
export function readWaitingMails(
  mailboxId: string,
  largeAboveBytes = Number.MAX_SAFE_INTEGER,
): Promise<WaitingMails | null> {
  const read = async () => {
    // As plain lists in one text: tens of thousands of objects would hold up the main thread when they arrive.
    const [row] = await allPinned<{ uids: string; large: string }>(
      hint => `
        SELECT json_group_array(uid) AS uids, json_group_array(uid) FILTER (WHERE size > ?) AS large
        FROM mails ${hint} WHERE mailbox_id = ? AND ${BODYLESS} AND CAST(uid AS INTEGER) > 0`,
      [largeAboveBytes, mailboxId],
    )
    return { uids: JSON.parse(row!.uids), large: JSON.parse(row!.large) }
  }
  return guarded('[PlaceholderBodyQueries] could not read the rows still waiting for their body:', read, null)
}
