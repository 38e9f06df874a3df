import { setTimeout as sleep } from 'node:timers/promises'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { MailAddress } from '#main/foundation/records/Mail.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { storeLongBody, withoutLongBody } from '#main/localCopy/mails/longBodies.ts'
import { addMailInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { descriptionOf } from '#main/mime/parser/parseMessage.ts'
import type { BodyDescription } from '#main/mime/shownBody.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { assignMailToThreadByInReplyTo } from '#main/threads/QuickThreading.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'

const STORE_AGAIN_MS = 3_000

interface SentMail {
  mail_account_id: number
  /** Without angle brackets, like the ids that it refers to. */
  message_id: string
  subject?: string | null
  /** HTML. */
  mail_body?: string | null
  mail_from?: readonly MailAddress[]
  mail_to?: readonly MailAddress[]
  mail_cc?: readonly MailAddress[]
  mail_bcc?: readonly MailAddress[]
  in_reply_to?: string | null
  mail_references?: readonly string[] | null
  reaction?: { emoji: string; parentMessageId: string } | null
  pgp_status?: string | null
  smime_status?: string | null
}

/**
 * Shows a mail in the Sent folder and in its conversation the moment it has left. The row has no uid yet; the sync of
 * the server's copy finds it by its Message-ID and fills it in. Null when there is no row; never rejects.
 */
export async function saveSentMailLocally(
  mail: SentMail,
): Promise<{ pid: number; thread_id: string | null } | null> {
  return guarded('saveSentMailLocally failed:', () => save(mail), null)
}

async function save(mail: SentMail) {
  const sent = findBySpecialUse(mail.mail_account_id, 'sent')
  if (!sent) {
    console.error('saveSentMailLocally: sent mailbox not found')
    return null
  }
  const description = await descriptionOf({ html: mail.mail_body })
  const { row, longBody } = withoutLongBody(rowOf(mail, sent.id, description))
  const pid = addMailInDB(row).pid
  if (!pid) throw new Error('failed to insert mail')
  if (!(await storeLongBody(pid, longBody))) void storeLater(pid, longBody)
  assignMailToThreadByInReplyTo(mail.mail_account_id, mail.message_id, pid)
  const threadId =
    db.prepare<[number], string | null>('SELECT thread_id FROM mails WHERE pid = ?').pluck().get(pid) ?? null
  if (threadId)
    guarded('[Reaction] failed to create thread event for outgoing reaction:', () =>
      noteReaction(mail, pid, threadId),
    )
  return { pid, thread_id: threadId }
}

/** On a full disk there may be no copy for the server either, and then nobody else has the text. */
async function storeLater(pid: number, longBody: MailRow | undefined): Promise<void> {
  do await sleep(STORE_AGAIN_MS, undefined, { ref: false })
  while (!isLeaving() && !(await storeLongBody(pid, longBody)))
}

function rowOf(mail: SentMail, mailboxId: string, { preview, searchText }: BodyDescription): MailRow {
  const { reaction, pgp_status, smime_status } = mail
  return {
    uid: 0,
    message_id: mail.message_id,
    subject: mail.subject ?? '',
    mail_from: JSON.stringify(mail.mail_from ?? []),
    mail_to: JSON.stringify(mail.mail_to ?? []),
    mail_cc: JSON.stringify(mail.mail_cc ?? []),
    mail_bcc: JSON.stringify(mail.mail_bcc ?? []),
    mail_replyto: '[]',
    date: Date.now(),
    flags: '["seen"]',
    mail_body: mail.mail_body ?? '',
    mail_preview: preview,
    body_search_text: searchText,
    in_reply_to: mail.in_reply_to ?? null,
    mail_references: mail.mail_references ? JSON.stringify(mail.mail_references) : null,
    mailbox_id: mailboxId,
    mail_account_id: mail.mail_account_id,
    amount_attachments: 0,
    ...(pgp_status && { pgp_status }),
    ...(smime_status && { smime_status }),
    ...(reaction && {
      is_reaction: 1,
      reaction_emoji: reaction.emoji,
      reaction_parent_message_id: reaction.parentMessageId,
      reaction_source: 'self',
    }),
  }
}

function noteReaction({ reaction, mail_from }: SentMail, pid: number, threadId: string): void {
  if (
    !reaction ||
    db.prepare("SELECT 1 FROM thread_events WHERE mail_pid = ? AND event_type = 'reaction'").get(pid)
  )
    return
  createEvent({
    thread_id: threadId,
    mail_pid: pid,
    event_type: 'reaction',
    actor: 'user',
    data: {
      emoji: reaction.emoji,
      reactor_email: mail_from?.[0]?.address?.toLowerCase() ?? '',
      source: 'self',
      parent_message_id: reaction.parentMessageId,
    },
  })
}
