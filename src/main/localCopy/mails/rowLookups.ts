import type { FetchMessageObject } from 'imapflow'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  bodyStateOf,
  bodyStateSql,
  METADATA_BODY_PLACEHOLDER,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import { hasWholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import { isEncryptedContainerMessage } from '#main/mime/parts/cryptoStructure.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { VERDICT_COLUMNS, WAS_DECRYPTED } from '../columns/decryptedSql.ts'
import { queuedMovePidsForSync } from '../queue/PendingMoveActions.ts'
import type { MailRow } from './MailWriteSql.ts'

// Which row of a folder already holds a fetched mail. Whatever stores fetched mails asks here.
// In each query the JSON list is the outer loop (CROSS JOIN), so that an entry costs one index probe; with an
// IN list the planner reads the whole folder.

interface FetchedMailKey {
  /** As it is stored. */
  messageId: string
  uid: number
  uidValidity: number | null | undefined
}

export interface ExistingRow extends TraitRow {
  pid: number
  uid: number | null
  mailbox_id: string
  priority: string | null
  is_bounce: number | null
  is_read_receipt: number | null
  bounce_checked: number | null
  /** A list, when the column holds one. */
  mail_bcc: unknown
  message_id: string
  flag_color: string | null
  thread_id: string | null
}

const FACTS = `m.pid, m.uid, m.mailbox_id, m.priority, m.is_bounce, m.is_read_receipt, m.bounce_checked,
  m.mail_bcc, m.message_id, m.flag_color, m.thread_id, m.server_id, m.uid_validity, m.date, m.size, m.subject`

export function existingRowOf(pid: number): ExistingRow | undefined {
  return db.prepare<[number], ExistingRow>(`SELECT ${FACTS} FROM mails AS m WHERE m.pid = ?`).get(pid)
}

const ROWS_BY_ID = `
  SELECT ${FACTS} FROM json_each(@ids) AS wanted CROSS JOIN mails AS m
  WHERE m.message_id = wanted.value AND m.mail_account_id = @accountId AND m.mailbox_id = @mailboxId`

const ROWS_ON_UIDS = `
  SELECT ${FACTS} FROM json_each(@uids) AS wanted CROSS JOIN mails AS m
  WHERE m.mailbox_id = @mailboxId AND m.uid = wanted.value AND +m.mail_account_id = @accountId
  ORDER BY m.pid`

/** Whom an answer may reach, and so a text that it quotes. */
const PEOPLE_COLUMNS = ['mail_from', 'mail_sender', 'mail_replyto', 'mail_to', 'mail_cc'] as const
const peopleOf = (row: MailRow) => PEOPLE_COLUMNS.map(column => row[column] ?? '').join('\n')

/** Without those that are still closed, or only signed. */
const COPIES_ELSEWHERE = `
  SELECT ${TRAIT_COLUMNS}, m.pid, ${WAS_DECRYPTED} AS wasDecrypted,
    ${PEOPLE_COLUMNS.map(column => `ifnull(m.${column}, '')`).join(' || char(10) || ')} AS people
  FROM json_each(@ids) AS wanted CROSS JOIN mails AS m
  WHERE m.message_id = wanted.value AND m.mail_account_id = @accountId AND m.mailbox_id != @mailboxId
    AND (coalesce(crypto_content_status, pgp_status, smime_status) IS NULL OR ${WAS_DECRYPTED})
    AND draft_protection IS NULL AND ${bodyStateSql('mail_body')} = 'present'
  ORDER BY m.pid`

interface CopyElsewhere extends TraitRow {
  pid: number
  wasDecrypted: 0 | 1
  people: string
}

interface BodyOfCopy {
  isLong: 0 | 1
  mail_body: string | null
  mail_preview: string | null
  body_search_text: string | null
}

const MAX_BYTES_HERE = 512 * 1024
const IS_SHORT = `octet_length(mail_body) <= ${MAX_BYTES_HERE} AND ${hasWholeBodySql('mails')}`
const BODY_OF_COPY = `
  SELECT NOT (${IS_SHORT}) AS isLong, mail_preview, iif(${IS_SHORT}, mail_body, NULL) AS mail_body,
    iif(${IS_SHORT}, body_search_text, NULL) AS body_search_text
  FROM mails WHERE pid = ?`

export function fetchedMailKey(item: {
  messageId: string
  uid: number
  tempMessage: MailRow
}): FetchedMailKey {
  return { messageId: item.messageId, uid: item.uid, uidValidity: Number(item.tempMessage.uid_validity) }
}

/**
 * The rows of fetched mails by their `messageId`. A mail with a Message-ID is the row under that id, else its
 * second copy on its uid. A mail without one is the row on its uid, else the row under the id made up for it:
 * earlier versions made up other ids.
 */
export function findRowsOfFetchedMails(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
): Map<string, ExistingRow> {
  const rows = findExistingMailsBatch(
    accountId,
    mailboxId,
    keys.map(key => key.messageId),
  )
  const madeUp = keys.filter(key => isFallbackMessageId(key.messageId))
  const missed = keys.filter(key => !rows.has(key.messageId))
  const take = (asked: FetchedMailKey[], found: Map<number, ExistingRow>) => {
    for (const { messageId, uid } of asked) {
      if (found.has(uid)) rows.set(messageId, found.get(uid)!)
    }
  }
  take(madeUp, findFallbackRowsOnUids(accountId, mailboxId, madeUp))
  take(missed, findDupRowsOnUids(accountId, mailboxId, missed))
  return rows
}

export function findExistingMailsBatch(
  accountId: number,
  mailboxId: string,
  messageIds: readonly string[],
): Map<string, ExistingRow> {
  const rows = prepared(db, ROWS_BY_ID).all({
    accountId,
    mailboxId,
    ids: JSON.stringify(messageIds),
  }) as ExistingRow[]
  return new Map(rows.map(row => [row.message_id, row]))
}

/** By uid, the rows under a made-up id. */
function findFallbackRowsOnUids(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
): Map<number, ExistingRow> {
  return findRowsOnUids(accountId, mailboxId, keys, row => isFallbackMessageId(row.message_id))
}

/** By uid, the second copies and the namesakes. A row that a queued move put here still has the uid of its source folder. */
function findDupRowsOnUids(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
): Map<number, ExistingRow> {
  const withRealId = keys.filter(key => !isFallbackMessageId(key.messageId))
  return findRowsOnUids(
    accountId,
    mailboxId,
    withRealId,
    (row, { messageId }) =>
      row.message_id !== messageId &&
      withoutStoredSuffixes(row.message_id) === messageId &&
      !queuedMovePidsForSync(db).has(row.pid),
  )
}

/** The oldest fitting row on each uid. In another generation the same uid names another mail. */
function findRowsOnUids(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
  fits: (row: ExistingRow, key: FetchedMailKey) => boolean,
): Map<number, ExistingRow> {
  const wanted = new Map(
    keys.filter(key => key.uid > 0 && Number(key.uidValidity) > 0).map(key => [key.uid, key]),
  )
  const found = new Map<number, ExistingRow>()
  if (wanted.size === 0) return found
  for (const row of rowsOnUids(accountId, mailboxId, [...wanted.keys()])) {
    const key = wanted.get(row.uid)!
    if (!found.has(row.uid) && row.uid_validity === Number(key.uidValidity) && fits(row, key))
      found.set(row.uid, row)
  }
  return found
}

/** Whatever rows lie on these uids, the oldest first. */
export function rowsOnUids(accountId: number, mailboxId: string, uids: readonly number[]) {
  const rows = prepared(db, ROWS_ON_UIDS).all({ accountId, mailboxId, uids: JSON.stringify(uids) })
  return rows as (ExistingRow & { uid: number; uid_validity: number | null })[]
}

function hasRealMailBody(body: unknown): boolean {
  return bodyStateOf(body) === 'present'
}

const VERDICTS_OF_COPY = `SELECT ${VERDICT_COLUMNS.join()} FROM mails WHERE pid = ?`

/** A fetched mail that is about to be inserted. */
interface NewMail {
  tempMessage: MailRow
  message: Pick<FetchMessageObject, 'bodyStructure' | 'source'>
  /** The row that has its body. It is long: `copyLongBody` brings it behind the insert. */
  longBodyFrom?: number
}

const isClosed = ({ tempMessage, message }: NewMail) =>
  tempMessage.crypto_content_status === 'pending' || isEncryptedContainerMessage(message)

/**
 * Anybody can send a mail under the Message-ID of another one. It must not get a decrypted text, which an answer would
 * quote: that goes to an encrypted mail only, and only if its answers reach the same people.
 */
function mayTakeText(mail: NewMail, { wasDecrypted, people }: CopyElsewhere): boolean {
  const row = mail.tempMessage
  return wasDecrypted ? isClosed(mail) && people === peopleOf(row) : !hasRealMailBody(row.mail_body)
}

/**
 * Gives rows that are about to be inserted without a body that of the same mail in another folder, so that nobody has to
 * fetch it, and a decrypted text survives its key when another device moves the mail. Another mail may well have the same
 * Message-ID.
 */
export function inheritBodiesOfCopies(accountId: number, mailboxId: string, mails: readonly NewMail[]): void {
  const waiting = mails.filter(
    mail =>
      (!hasRealMailBody(mail.tempMessage.mail_body) || isClosed(mail)) &&
      !isFallbackMessageId(mail.tempMessage.message_id),
  )
  const ids = JSON.stringify([...new Set(waiting.map(({ tempMessage }) => tempMessage.message_id))])
  const copies = prepared<CopyElsewhere>(db, COPIES_ELSEWHERE).all({ accountId, mailboxId, ids })
  const copiesOf = Map.groupBy(copies, copy => copy.message_id)
  for (const mail of waiting) {
    const row = mail.tempMessage
    const traits = traitsOf(row)
    const copy = copiesOf
      .get(row.message_id)
      ?.find(other => mayTakeText(mail, other) && compareMails(traits, traitsOf(other)) === 'same')
    if (!copy) continue
    // It is opened once more, which lists its files, and keeps the text if the key is gone.
    if (copy.wasDecrypted)
      Object.assign(row, prepared(db, VERDICTS_OF_COPY).get(copy.pid), { crypto_content_status: 'pending' })
    const { isLong, mail_body, mail_preview, body_search_text } = prepared<BodyOfCopy>(db, BODY_OF_COPY).get(
      copy.pid,
    )!
    row.mail_preview = mail_preview || row.mail_preview || ''
    row.mail_body = isLong ? METADATA_BODY_PLACEHOLDER : mail_body
    row.body_search_text = isLong ? '' : (body_search_text ?? mailBodySearchText(mail_body))
    if (isLong) mail.longBodyFrom = copy.pid
  }
}
