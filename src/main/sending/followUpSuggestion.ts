import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import type { RejectedRecipient } from './channels.ts'
import type { SendRequest } from './sendRequest.ts'

type SentMail = Pick<SendRequest, 'mail_account_id' | 'subject' | 'to' | 'cc' | 'bcc'>

/** Offers to wait for a reply: neither from the user's own copy nor from somebody who never got the mail. */
export function suggestFollowUp(
  { mail_account_id, subject, to, cc = [], bcc = [] }: SentMail,
  messageId: string,
  rejected: RejectedRecipient[] = [],
): void {
  const leftOut = new Set([...getAllOwnAddresses(), ...rejected.map(({ address }) => address.toLowerCase())])
  const addresses = new Set([...to, ...cc, ...bcc].map(address => address.trim().toLowerCase()))
  broadcast('followup-suggest-after-send', {
    mail_account_id,
    message_id: messageId,
    thread_id: '',
    subject,
    recipients: [...addresses].filter(address => address && !leftOut.has(address)),
  })
}
