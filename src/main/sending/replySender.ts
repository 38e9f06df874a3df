import {
  type AnsweredMail,
  determineReplyIdentity,
  type SenderIdentity,
} from '#main/foundation/addresses/senderIdentity.ts'
import { listAll } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'

/** What a window would choose, for an answer that leaves without one. */
export function replySender(mail: AnsweredMail): SenderIdentity | null {
  const accounts = findAll().filter(({ account_type }) => account_type !== 'local')
  return determineReplyIdentity(mail, accounts, listAll())
}
