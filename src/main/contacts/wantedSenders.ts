import { notAsideSql } from './contactSyncCursor.ts'
import { IS_LIVE_SQL, IS_USERS_OWN_SQL } from './store/contactSql.ts'

/**
 * Whether the user has wanted mail from the sender of `mail`, a row with the columns of `mails`: has entered them as a
 * contact, written to them, or read and kept another mail from their domain. A contact alone says nothing, since most are
 * made of the mails that came. Takes the user's addresses as `@own`.
 */
export const isWantedSenderSql = (mail: string) => `(
  EXISTS (
    SELECT 1 FROM contact_emails e JOIN contacts c ON c.id = e.contact_id
    WHERE e.email = ${mail}.sender_email AND ${IS_LIVE_SQL} AND ${IS_USERS_OWN_SQL})
  OR EXISTS (
    SELECT 1 FROM mails sent
    WHERE sent.first_recipient_email = ${mail}.sender_email AND sent.is_seen = 1
      AND sent.sender_email IN (SELECT value FROM json_each(@own)))
  OR EXISTS (
    SELECT 1 FROM mails kept
    WHERE kept.sender_domain = ${mail}.sender_domain AND kept.mail_identity != ${mail}.mail_identity
      AND kept.is_seen = 1 AND ${notAsideSql('kept.pid')}))`
