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
  if (row.attempts < 2 && !row.is_confirmed) return false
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
