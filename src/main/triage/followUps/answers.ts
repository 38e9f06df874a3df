import { db } from '#main/database/sqliteDatabase.ts'
import { spellingsOf } from '#main/foundation/addresses/outgoingAddresses.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { realIdSql } from '#main/identity/knownMails.ts'
import { resolveMailIdentity } from '#main/identity/storedId.ts'
import { ownAddressesJson } from '#main/localCopy/accounts/OwnAddresses.ts'
import { AUTOMATIC_ANSWER } from '#main/localCopy/columns/answerKind.ts'
import type { FollowUp } from '../channels.ts'
import type { TrackedMail } from './FollowUpDAO.ts'

/** Where anybody may answer, also other posts of the conversation. The list's id is its address with a dot. */
const IS_ON_LIST = `EXISTS (
  SELECT 1 FROM newsletters
  WHERE lower(list_id) IN (SELECT replace(value, '@', '.') FROM json_each(@addresses)))`

/** Ticket systems write from one address, and are written to under another. So do the authors on many lists. */
const WANTS_ANSWERS_THERE = `EXISTS (
  SELECT 1 FROM json_each(iif(json_valid(mail_replyto), mail_replyto, '[]')) AS entry
  WHERE lower(iif(entry.type = 'object', entry.value ->> 'address', '')) IN (SELECT value FROM json_each(@addresses)))`

/** Many lists send a post back to its author from their own address, which may be awaited. */
const IS_OWN_POST = `is_newsletter = 1 AND EXISTS (
  SELECT 1 FROM mails sent JOIN mailboxes folder ON folder.id = sent.mailbox_id
  WHERE sent.mail_account_id = mails.mail_account_id AND sent.mail_identity = ${realIdSql('mails')}
    AND folder.special_use = 'sent')`

// The plus signs keep the planner off the indexes of sender and date. Neither a report nor an absence notice is an
// answer; which a mail is shows in its header, which comes with its text. A reminder that is due doesn't wait for that.
// Nor has the user got one that lies in Junk.
const ANSWERS = `
  SELECT pid FROM mails
  WHERE (in_reply_to = NULLIF(@messageId, '') OR (thread_id = NULLIF(@threadId, '') AND +date > @sentAt))
    AND (+sender_email IN (SELECT value FROM json_each(@addresses))
      OR +sender_email NOT IN (SELECT value FROM json_each(@own))
        AND iif(${IS_ON_LIST}, in_reply_to = @messageId, ${WANTS_ANSWERS_THERE}))
    AND pid IS NOT @pid AND mail_identity IS NOT @identity AND NOT ifnull(${IS_OWN_POST}, 0)
    AND mailbox_id NOT IN (SELECT id FROM mailboxes WHERE special_use IN ('junk', 'spam'))
    AND is_bounce IS NOT 1 AND is_read_receipt IS NOT 1 AND dsn_status IS NOT '${AUTOMATIC_ANSWER}'
    AND (@isDue OR mail_body IS NOT '${METADATA_BODY_PLACEHOLDER}')
    AND (@lastKnown IS NULL OR +date > ifnull((SELECT date FROM mails WHERE pid = @lastKnown), @createdAt))`

export function identityOf(messageId: unknown): string | null {
  return resolveMailIdentity({ message_id: messageId })?.value ?? null
}

/** The first that came after the reminder was set. */
export function findNewAnswer(reminder: FollowUp, mail: TrackedMail | undefined): number | undefined {
  const isDue = reminder.status === 'pending' && reminder.remind_at <= Date.now()
  return findAnswer(`${ANSWERS} ORDER BY +date LIMIT 1`, reminder, mail, isDue)
}

/** Whoever sets a reminder knows the answers that are there already, and waits for another. */
export function noteKnownAnswers(reminder: FollowUp, mail: TrackedMail | undefined): void {
  const last = findAnswer(`${ANSWERS} ORDER BY +date DESC LIMIT 1`, reminder, mail, true)
  db.prepare('UPDATE follow_up_reminders SET replied_mail_pid = ? WHERE id = ?').run(
    last ?? null,
    reminder.id,
  )
}

function findAnswer(
  sql: string,
  reminder: FollowUp,
  mail: TrackedMail | undefined,
  isDue: boolean,
): number | undefined {
  return db
    .prepare<object, number>(sql)
    .pluck()
    .get({
      messageId: identityOf(reminder.tracked_message_id) ?? reminder.tracked_message_id,
      threadId: mail?.thread_id || reminder.thread_id,
      sentAt: mail?.date ?? reminder.created_at,
      addresses: JSON.stringify([reminder.tracked_recipients].flat().flatMap(spellingsOf)),
      own: ownAddressesJson(),
      pid: mail?.pid ?? null,
      identity: reminder.identity ?? '',
      isDue: Number(isDue),
      lastKnown: reminder.replied_mail_pid,
      createdAt: reminder.created_at,
    })
}
