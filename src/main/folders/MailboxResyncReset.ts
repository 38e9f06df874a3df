import { IS_ONLY_HERE } from '#main/compose/upload/draftsOnlyHere.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import type { RunResult } from '#main/database/workers/tasks.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { HeldMails } from '#main/intake/uidCollection.ts'
import { WAS_DECRYPTED } from '#main/localCopy/columns/decryptedSql.ts'

const RESET_CURSOR = `
  UPDATE mailbox_state
  SET last_uid = 0, sync_phase = 'metadata', last_metadata_uid = 0, last_body_uid = 0, pending_body_uids = '[]'
  WHERE id = @mailboxId AND mail_account_id = @accountId`

const RESET_BODIES = `
  UPDATE mails AS m
  SET mail_body = @placeholder, body_search_text = '', is_bounce = 0, bounce_type = NULL, dsn_status = NULL,
    dsn_code = NULL, original_recipient = NULL, bounce_reason = NULL, is_read_receipt = 0, bounce_checked = 0
  WHERE mailbox_id = @mailboxId AND mail_account_id = @accountId AND uid IN (SELECT value FROM json_each(@uids))
    AND ifnull(nullif(uid_validity, 0), @uidValidity) = @uidValidity
    AND NOT ${IS_ONLY_HERE} AND NOT ${WAS_DECRYPTED}`

/**
 * Makes the next sync fetch the whole folder again. The rows stay, with their flags, tags and threads. A body goes only if
 * it can come back: not that of a mail that the server lacks or of a draft not yet uploaded, nor one that was decrypted,
 * whose key may be lost.
 */
export async function resetMailboxForResync(
  accountId: number,
  mailboxId: string,
  { uids, uidValidity }: HeldMails,
): Promise<{ stateReset: boolean; bodiesReset: number }> {
  const held = { uids: JSON.stringify(uids), uidValidity }
  const [state, bodies] = await dbAsync.batch<[RunResult, RunResult]>([
    { sql: RESET_CURSOR, params: [{ mailboxId, accountId }] },
    {
      sql: RESET_BODIES,
      params: [{ mailboxId, accountId, ...held, placeholder: METADATA_BODY_PLACEHOLDER }],
    },
  ])
  return { stateReset: state.changes > 0, bodiesReset: bodies.changes }
}
