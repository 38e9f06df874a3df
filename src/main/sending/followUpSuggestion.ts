import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { RejectedRecipient } from './channels.ts'
import type { SendRequest } from './sendRequest.ts'

type SentMail = Pick<SendRequest, 'mail_account_id' | 'subject' | 'to' | 'cc' | 'bcc'>

/**
 * Offers to wait for a reply, but not from somebody who never got the mail. Nobody waits for the user's own copy; yet one
 * that went to own addresses alone may have gone to somebody who shares the app.
 */
export function suggestFollowUp(
  { mail_account_id, subject, to, cc = [], bcc = [] }: SentMail,
  messageId: string,
  rejected: RejectedRecipient[] = [],
): void {
  const refused = new Set(rejected.map(({ address }) => address.toLowerCase()))
  const addresses = new Set([...to, ...cc, ...bcc].map(address => address.trim().toLowerCase()))
  const reached = [...addresses].filter(address => address && !refused.has(address))
  const own = getAllOwnAddresses()
  const others = reached.filter(address => !own.has(address))
  broadcast('followup-suggest-after-send', {
    mail_account_id,
    message_id: messageId,
    thread_id: '',
    subject,
    recipients: others.length > 0 ? others : reached,
    hasReachedAll: rejected.length === 0,
  })
}
