import { readMailInvitationIcsText } from '#main/attachments/reading/invitationFiles.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { calendarMailSender } from '#main/foundation/addresses/calendarMailSender.ts'
import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { type IcsEvent, parseICS } from '../shared/IcsParser.ts'

const MAX_READ = 5
const ANSWERS = `
  SELECT answer.pid, answer.mail_from, answer.auth_dmarc_result FROM mails mail
  JOIN mails answer ON answer.in_reply_to = mail.message_id AND answer.mail_account_id = mail.mail_account_id
  WHERE mail.pid = @mailPid AND answer.date > @since
    AND EXISTS (SELECT 1 FROM attachments file WHERE file.mail_pid = answer.pid
      AND (file.mime_type LIKE 'text/calendar%' OR file.filename LIKE '%.ics'))
  ORDER BY answer.date DESC LIMIT ${MAX_READ}`

/**
 * Whether the user has declined an invitation on another device since he last answered it here, if he did: only the copy of
 * the answer tells of that.
 */
export async function wasDeclinedElsewhere(mailPid: number, event: IcsEvent, since = 0): Promise<boolean> {
  const answers = await dbAsync.all<{ pid: number; mail_from: unknown; auth_dmarc_result: string | null }>(
    ANSWERS,
    [{ mailPid, since }],
  )
  const own = getAllOwnAddresses()
  for (const answer of answers.filter(mail => own.has(calendarMailSender(mail) ?? ''))) {
    const reply = parseICS((await readMailInvitationIcsText(answer.pid)) ?? '')
    if (reply?.method !== 'REPLY' || reply.uid !== event.uid) continue
    // Who declines one date wants the others.
    if (Boolean(reply.recurrenceId) === Boolean(event.recurrenceId))
      return reply.attendees[0]?.partstat === 'DECLINED'
  }
  return false
}
