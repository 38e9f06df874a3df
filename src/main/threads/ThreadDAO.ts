import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { LIST_BODY_STATE_SQL } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { hasWholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import type { Thread } from '#main/foundation/records/Thread.ts'
import { FOLLOW_UP_STATUS_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { PINNED_AT_SELECT_SQL } from '#main/localCopy/columns/PinSql.ts'
import { STORED_MAIL_COLUMNS } from '#main/schema/tables/mails.ts'
import { indexHint } from './indexHint.ts'

/** Takes account id and Message-ID. The unary plus keeps the planner off the index of thread ids. */
export const THREAD_OF_MESSAGE_ID_SQL = `
  SELECT thread_id FROM mails
  WHERE mail_account_id = ? AND message_id = ? AND +thread_id IS NOT NULL LIMIT 1`

/** The texts of earlier mails are read when one is opened: a conversation of years holds many megabytes. */
const MAILS_WITH_TEXT = 25
/** A longer text goes to the page by itself, and not with each change of the conversation. */
export const LONGEST_TEXT_BYTES = 64 * 1024

/** All but the texts, of the mails `m`. */
export const MAIL_COLUMNS = ['pid', ...STORED_MAIL_COLUMNS]
  .filter(column => column !== 'mail_body' && column !== 'body_search_text')
  .map(column => `m.${column}`)

const MAILBOX_COLUMNS = `path name delimiter flags permanent_flags special_use is_exists mail_account_id
  amount_messages amount_unseen parent_path parents order_number uid_validity`
  .split(/\s+/)
  .map(column => `mb.${column} AS mb_${column}`)

export function getThread(threadId: string): Thread | undefined {
  return prepared<Thread>(db, 'SELECT * FROM threads WHERE thread_id = ?').get(threadId)
}

/**
 * Every row of a conversation, newest first, with all copies of a message. Only the latest have their text, if it is
 * short; of the others `listBodyState` tells whether there is one. Windows read `conversationMails.ts`, which costs less.
 */
export function getAllMailsForThreadId(threadId: string): Mail[] {
  const sql = `
    SELECT ${MAIL_COLUMNS}, ${LIST_BODY_STATE_SQL},
      CASE WHEN m.pid IN (
        SELECT pid FROM mails WHERE thread_id = @threadId ORDER BY +date DESC, pid DESC LIMIT ${MAILS_WITH_TEXT}
      ) AND octet_length(m.mail_body) <= ${LONGEST_TEXT_BYTES} AND ${hasWholeBodySql('m')} THEN m.mail_body END AS mail_body,
      ${NOTE_SELECT_SQL}, ${PINNED_AT_SELECT_SQL}, ${TAGS_SELECT_SQL},
      ${FOLLOW_UP_STATUS_SQL} AS follow_up_status, ${MAILBOX_COLUMNS},
      thread.root_uid AS thread_root_uid, thread.number_of_mails, thread.created_at AS thread_created_at
    FROM mails AS m
    LEFT JOIN threads AS thread ON thread.thread_id = m.thread_id
    LEFT JOIN mailboxes AS mb ON mb.id = m.mailbox_id
    ${NOTE_JOIN_SQL}
    WHERE m.pid IN (${pidsOfConversationSql()})`
  return prepared<object>(db, sql)
    .all({ threadId, accountId: threadAccountId(threadId) })
    .map(row => Object.assign(new Mail(row), { mailbox: Mailbox.fromAliasedRow(row) }))
    .sort((a, b) => Number(b.date ?? 0) - Number(a.date ?? 0))
}

/**
 * The rows of `@threadId`, and the reactions of these accounts to them that no build has put there. A union,
 * because an OR of the two would read the whole table.
 */
export function pidsOfConversationSql(accountsSql = '@accountId'): string {
  return `
    SELECT pid FROM mails WHERE thread_id = @threadId
    UNION
    SELECT pid FROM mails ${indexHint('idx_mails_reaction_parent')}
    WHERE mail_account_id IN (${accountsSql}) AND is_reaction = 1
      AND reaction_parent_message_id IN (SELECT mail_identity FROM mails WHERE thread_id = @threadId)`
}

/** -1 when neither the id nor any mail tells. */
export function threadAccountId(threadId: string): number {
  const prefix = /^(\d+):/.exec(threadId)
  if (prefix) return Number(prefix[1])
  const sql = 'SELECT mail_account_id AS id FROM mails WHERE thread_id = ? LIMIT 1'
  return prepared<{ id: number | null }>(db, sql).get(threadId)?.id ?? -1
}
