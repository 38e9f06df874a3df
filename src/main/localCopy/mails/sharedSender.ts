import { toAddressStrings } from '#main/bodies/shared/replyRecipients.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'
import { findAccount } from '../accounts/MailAccountDAO.ts'
import { getAllOwnAddresses, getOwnAddressesForAccount } from '../accounts/OwnAddresses.ts'

interface StoredMail {
  accountId: number
  sender: string | null
  to: string | null
  cc: string | null
  replyTo: string | null
  isInInbox: number
  isInSent: number
  isJudged: number
}

const hasCopyIn = (role: string, condition = 'TRUE') => `EXISTS (
  SELECT 1 FROM mails copy JOIN mailboxes folder ON folder.id = copy.mailbox_id
  WHERE copy.mail_account_id = mail.mail_account_id AND copy.mail_identity = mail.mail_identity
    AND folder.special_use = '${role}' AND ${condition})`

/** A redirect leaves the mail in Sent too, whoever wrote it: with some lines more above it. */
const IS_REDIRECT = `EXISTS (
  SELECT 1 FROM mails redirected
  WHERE redirected.mail_account_id = copy.mail_account_id AND redirected.mail_identity = copy.mail_identity
    AND redirected.is_redirected = 1 AND redirected.size < copy.size)`

/** What the user has sent may lie in any folder, but no server has judged where it comes from. */
const MAIL = `
  SELECT mail.mail_account_id AS accountId, mail.sender_email AS sender, mail.mail_to AS "to", mail.mail_cc AS cc,
    mail.mail_replyto AS replyTo, ${hasCopyIn('inbox')} AS isInInbox,
    ${hasCopyIn('sent', `NOT ${IS_REDIRECT}`)} AS isInSent,
    coalesce(mail.auth_spf_result, mail.auth_dkim_result, mail.auth_dmarc_result) IS NOT NULL AS isJudged
  FROM mails mail WHERE mail.pid = ?`

/**
 * Whether the mail came from somebody with whom the user shares an alias, such as the address of an office, or the app;
 * or from a web form that sends in the user's name.
 */
export function isFromSharedAlias(pid: number): boolean {
  const mail = prepared<StoredMail>(db, MAIL).get(pid)
  if (!mail?.sender) return false
  const { accountId, sender, to, cc } = mail
  const holder = findAccount(accountId)
  const isLocal = holder?.account_type === 'local'
  const own = isLocal ? getAllOwnAddresses() : getOwnAddressesForAccount(accountId)
  if (!own.has(sender)) return false
  const isJudged = mail.isJudged === 1
  const isInInbox = mail.isInInbox === 1
  const isInSent = mail.isInSent === 1
  const ownIn = (list: string | null) => toAddressStrings(list).filter(address => own.has(address))
  const ownTo = ownIn(to)
  const readers = [...ownTo, ...ownIn(cc)]
  if (wantsAnswersElsewhere(mail)) {
    if (!isInSent) return isJudged || isInInbox || readers.length > 0
    // A form may send through the user's own account, and some providers then put a copy into Sent. What the user has
    // sent may lie in the inbox, too: as a copy to oneself, or with its conversation.
    return isInInbox && ownTo.length > 0
  }
  if (isInSent || comparableAddress(sender) === comparableAddress(holder?.email_address)) return false
  const isToUser = readers.some(address => address !== sender)
  // Local Folders hold the mail of all accounts, so both signs must be there.
  return isLocal ? isJudged && isToUser : isJudged || isToUser
}

/** Its id is its address with a dot. */
const IS_LIST = `SELECT 1 FROM newsletters WHERE lower(list_id) = replace(?, '@', '.')`
export const isMailingList = (address: string): boolean => prepared(db, IS_LIST).get(address) !== undefined

/**
 * As a form does for whoever filled it in, and who may get a copy. A mailing list, which wants them too, has got the mail
 * itself, or is known by its other posts.
 */
function wantsAnswersElsewhere({ replyTo, to }: StoredMail): boolean {
  const known = getAllOwnAddresses().union(new Set(toAddressStrings(to)))
  const answered = toAddressStrings(replyTo).filter(isValidEmail)
  return answered.length > 0 && !answered.some(address => known.has(address) || isMailingList(address))
}
