/*
 * Answers what was exchanged with one address, as pages of a list or as a conversation to read.
 * Both ways build on the same union over sender and first recipient and bind the address in lower
 * case; further recipients are not matched. The list reads its rows here, while the conversation
 * only composes a statement that yields pids and leaves the reading to `readConversationMails`.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import type { Row } from '#main/foundation/rowShaping.ts'
import { TAGS_SELECT_SQL } from '#main/localCopy/columns/MailTagSql.ts'
import { NOTE_JOIN_SQL, NOTE_SELECT_SQL } from '#main/localCopy/columns/NoteSql.ts'
import { PINNED_AT_SELECT_SQL } from '#main/localCopy/columns/PinSql.ts'
import type { StoredConversation } from '#main/threads/channels.ts'
import { readConversationMails } from '#main/threads/conversationMails.ts'
import type { SenderPage } from '../channels.ts'
import { folderColumnsSql } from './listRows.ts'

const SHOWN_WITH_SENDER = 100

/** A union, so that each half runs on its own index and a mail to oneself is there once. */
const CORRESPONDENCE = `
  SELECT pid, date FROM mails WHERE sender_email = @address
  UNION SELECT pid, date FROM mails WHERE first_recipient_email = @address`

/**
 * A subquery keeps one row per mail, where a join would repeat a mail with three attachments three
 * times. Without attachments it gives an empty JSON array, not null.
 */
const ATTACHMENTS = `(
  SELECT json_group_array(json_object(
    'id', a.id, 'mail_pid', a.mail_pid, 'filename', a.filename, 'filepath', a.filepath, 'size', a.size,
    'mime_type', a.mime_type, 'hash', a.hash, 'part_id', a.part_id, 'cid', a.cid,
    'disposition', a.disposition, 'is_inline', a.is_inline
  )) FROM attachments a WHERE a.mail_pid = m.pid
) AS attachments`

/** Everything exchanged with an address, in every folder and account, newest first and with bodies. */
export async function getAllMailsForSenderEmail(
  address: string,
  limit = 100,
  offset = 0,
): Promise<SenderPage> {
  const params = [{ address: address.toLowerCase(), limit, offset }]
  // The page is cut from pids and dates alone, so bodies are read just for the mails on it. `CROSS
  // JOIN` makes SQLite start from that page. The order is stated again because a join promises
  // none, and the pid settles equal dates, so that neighbouring pages neither repeat nor skip a
  // mail.
  const page = `
    SELECT m.*, ${wholeBodySql('m')} AS mail_body, ${NOTE_SELECT_SQL}, ${PINNED_AT_SELECT_SQL}, ${TAGS_SELECT_SQL}, ${ATTACHMENTS},
      t.root_uid AS thread_root_uid, t.number_of_mails, t.created_at AS thread_created_at, ${folderColumnsSql()}
    FROM (${CORRESPONDENCE} ORDER BY date DESC, pid LIMIT @limit OFFSET @offset) page
    CROSS JOIN mails m ON m.pid = page.pid
    LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id
    LEFT JOIN threads t ON t.thread_id = m.thread_id
    ${NOTE_JOIN_SQL}
    ORDER BY m.date DESC, m.pid`
  const [{ total }, rows] = await dbAsync.batch<[{ total: number }, Row[]]>(
    [
      { sql: `SELECT count(*) AS total FROM (${CORRESPONDENCE})`, params, method: 'get' },
      { sql: page, params, method: 'all' },
    ],
    { lane: 'ui' },
  )
  const mails = rows.map(row => Object.assign(new Mail(row), { mailbox: Mailbox.fromAliasedRow(row) }))
  // With offset 100, 50 mails and a total of 150 there is no more. An empty page also ends the
  // list, whatever the total says.
  return { mails, total, hasMore: mails.length > 0 && offset + mails.length < total }
}

/** For the reading pane: the latest of them, and the opened one in any case. */
export async function readSenderConversation(
  pid: number,
  address: string,
  known?: readonly string[],
): Promise<StoredConversation> {
  // The limit applies before the union, so an older opened mail comes on top of the 100, and one
  // already among them is not doubled.
  const pids = `
    SELECT @pid UNION SELECT pid FROM (
      SELECT pid FROM (${CORRESPONDENCE}) ORDER BY date DESC, pid LIMIT ${SHOWN_WITH_SENDER})`
  const params = { pid, address: address.toLowerCase() }
  return { mails: await readConversationMails(pids, params, known), events: [] }
}
