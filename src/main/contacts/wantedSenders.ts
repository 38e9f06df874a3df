import { notAsideSql } from './contactSyncCursor.ts'
import { IS_LIVE_SQL, IS_USERS_OWN_SQL } from './store/contactSql.ts'

/** One sender may have sent tens of thousands, none of which was ever read. */
const MAILS_ASKED = 200

/**
 * Whether the user has wanted mail from the sender of `mail`, a row with these columns of `mails`: has entered them as a
 * contact, written to them, or lately read and kept another mail from their domain. A contact alone says nothing, since
 * most are made of the mails that came. Takes the user's addresses as `@own`.
 */
export const isWantedSenderSql = (mail: string) => `(
  EXISTS (
    SELECT 1 FROM contact_emails e JOIN contacts c ON c.id = e.contact_id
    WHERE e.email = ${mail}.sender_email AND ${IS_LIVE_SQL} AND ${IS_USERS_OWN_SQL})
  OR EXISTS (
    SELECT 1 FROM (
      SELECT sender_email, is_seen FROM mails
      WHERE first_recipient_email = ${mail}.sender_email ORDER BY date DESC LIMIT ${MAILS_ASKED})
    WHERE is_seen = 1 AND sender_email IN (SELECT value FROM json_each(@own)))
  OR EXISTS (
    SELECT 1 FROM (
      SELECT pid, mail_identity, is_seen FROM mails
      WHERE sender_domain = ${mail}.sender_domain AND mail_account_id = ${mail}.mail_account_id
      ORDER BY pid DESC LIMIT ${MAILS_ASKED}) AS kept
    WHERE is_seen = 1 AND mail_identity != ${mail}.mail_identity AND ${notAsideSql('kept.pid')}))`
