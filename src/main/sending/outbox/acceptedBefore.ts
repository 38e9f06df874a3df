import type { ImapFlow } from 'imapflow'
import { selectFolder, withDraftClient } from '#main/compose/upload/draftConnection.ts'
import { isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { searchCopy } from '../sentCopies/probeSentCopy.ts'
import type { OutboxRow } from './OutboxDAO.ts'

const PATIENCE_MS = 15_000

/**
 * True when an earlier attempt got the mail to its server, and only the answer was lost: some providers file by themselves
 * what they send, and then it is in Sent. Undefined when the server does not tell.
 */
export async function wasAcceptedBefore(row: OutboxRow, messageId: string): Promise<boolean | undefined> {
  // The mail is in Sent because others have got it.
  if (row.named_json) return false
  // The row notes an answer that was not heard, unless the profile folder was copied back from a backup since.
  if (!row.refused_json && row.created_at >= performance.timeOrigin) return false
  const sent = findBySpecialUse(row.mail_account_id, 'sent')
  if (!sent) return false
  const wanted = { message_id: messageId, resent_message_id: null, created_at: row.created_at }
  const look = async (client: ImapFlow) => {
    try {
      await selectFolder(client, sent.path)
    } catch (error) {
      // Nothing has ever been filed there.
      if (isMissingMailboxError(error)) return 'absent'
      throw error
    }
    return searchCopy(client, wanted, false)
  }
  // Over a connection of its own: a sync may keep the other one for as long as a long folder takes.
  const found = await guarded(
    '[Outbox] could not look for what an earlier attempt has sent:',
    () => withTimeout(withDraftClient(row.mail_account_id, look), PATIENCE_MS, () => null),
    null,
  )
  return Array.isArray(found) || (found === 'absent' ? false : undefined)
}

/**
 * Bcc recipients get an encrypted mail apart, after the others: what is in Sent does not tell whether they have it. If
 * the answer to the first delivery was lost, `refused_json` names them.
 */
export function hasBccApart({ pgp_options_json, bcc_addresses, refused_json }: OutboxRow): boolean {
  return Boolean(pgp_options_json?.encrypt && bcc_addresses?.length && !refused_json?.length)
}
