import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { probeSentCopy } from '../sentCopies/probeSentCopy.ts'
import type { OutboxRow } from './OutboxDAO.ts'

const PATIENCE_MS = 15_000

/**
 * True when an earlier attempt got the mail to its server, and only the answer was lost: some providers file by themselves
 * what they send, and then it is in Sent. False, too, when the server does not tell.
 */
export async function wasAcceptedBefore(row: OutboxRow, messageId: string): Promise<boolean> {
  // It is in Sent because others have got it.
  if (row.named_json) return false
  // The answer to an invitation was tried before it came into the outbox. A mail from before this start may have left before
  // the profile folder was copied back from a backup.
  const isFirstTry = row.attempts < 2 && row.created_at >= performance.timeOrigin
  if (isFirstTry && !row.is_confirmed && !row.ics_payload_json) return false
  const sent = findBySpecialUse(row.mail_account_id, 'sent')
  const look = () =>
    probeSentCopy({ ...row, message_id: messageId, resent_message_id: null }, sent?.path, false)
  const found = await guarded(
    '[Outbox] could not look for what an earlier attempt has sent:',
    () => withTimeout(look(), PATIENCE_MS, () => 'absent'),
    'absent',
  )
  return typeof found === 'object'
}

/** Bcc recipients get an encrypted mail apart, after the others: what is in Sent does not tell whether they have it. */
export function hasBccApart({ pgp_options_json, bcc_addresses }: OutboxRow): boolean {
  return Boolean(pgp_options_json?.encrypt && bcc_addresses?.length)
}
