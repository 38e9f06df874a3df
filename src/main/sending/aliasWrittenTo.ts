import { toAddressStrings } from '#main/bodies/shared/replyRecipients.ts'
import { determineReplyIdentity } from '#main/foundation/addresses/senderIdentity.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findById } from '#main/localCopy/accounts/MailAccountDAO.ts'

/** The columns of a mail that tell whom it was written to. */
export interface WrittenTo {
  mail_account_id: number
  mail_to: unknown
  mail_cc: unknown
}

/** Whoever knows the user by an alias is not told of the account's own address. */
export function aliasWrittenTo({
  mail_account_id: mailAccountId,
  mail_to,
  mail_cc,
}: WrittenTo): string | null {
  const account = findById(mailAccountId)
  if (!account) return null
  const [to, cc] = [mail_to, mail_cc].map(toAddressStrings)
  const identity = determineReplyIdentity({ mailAccountId, to, cc }, [account], listByAccount(mailAccountId))
  return identity?.selection.startsWith('alias:') ? identity.fromAddress : null
}
