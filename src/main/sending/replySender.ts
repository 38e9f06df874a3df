/*
 * Collects what determineReplyIdentity needs: the mail's stored delivered_to, the accounts that
 * are not local, and the aliases.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import {
  type AnsweredMail,
  determineReplyIdentity,
  type SenderIdentity,
} from '#main/foundation/addresses/senderIdentity.ts'
import { listAll } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'

const DELIVERED_TO = 'SELECT delivered_to FROM mails WHERE pid = ?'

/** What a window would choose, for an answer that leaves without one. */
export function replySender(pid: number, mail: AnsweredMail): SenderIdentity | null {
  const accounts = findAll().filter(({ account_type }) => account_type !== 'local')
  // pluck() returns the bare column: undefined when no row has this pid, null when the column is
  // empty.
  const deliveredTo = db.prepare<[number], string | null>(DELIVERED_TO).pluck().get(pid)
  return determineReplyIdentity({ ...mail, deliveredTo }, accounts, listAll())
}
