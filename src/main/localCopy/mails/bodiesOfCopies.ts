import type { FetchMessageObject } from 'imapflow'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  bodyStateOf,
  bodyStateSql,
  METADATA_BODY_PLACEHOLDER,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { hasWholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import { isEncryptedContainerMessage } from '#main/mime/parts/cryptoStructure.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { VERDICT_COLUMNS, WAS_DECRYPTED } from '../columns/decryptedSql.ts'
import type { MailRow } from './MailWriteSql.ts'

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

function hasRealMailBody(body: unknown): boolean {
  return bodyStateOf(body) === 'present'
}

const VERDICTS_OF_COPY = `SELECT ${VERDICT_COLUMNS.join()} FROM mails WHERE pid = ?`

/** A fetched mail that is about to be inserted. */
interface NewMail {
  row: MailRow
  message: Pick<FetchMessageObject, 'bodyStructure' | 'source'>
  /** The row that has its body. It is long: `copyLongBody` brings it behind the insert. */
  longBodyFrom?: number
  /** The row of the same encrypted mail that lists the files inside. */
  innerFilesFrom?: number
}

const isClosed = ({ row, message }: NewMail) =>
  row.crypto_content_status === 'pending' || isEncryptedContainerMessage(message)

/**
 * Anybody can send a mail under the Message-ID of another one. It must not get a decrypted text, which an answer would
 * quote: that goes to an encrypted mail only, and only if its answers reach the same people.
 */
function mayTakeText(mail: NewMail, { wasDecrypted, people }: CopyElsewhere): boolean {
  const row = mail.row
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
      (!hasRealMailBody(mail.row.mail_body) || isClosed(mail)) && !isFallbackMessageId(mail.row.message_id),
  )
  const ids = JSON.stringify([...new Set(waiting.map(({ row }) => row.message_id))])
  const copies = prepared<CopyElsewhere>(db, COPIES_ELSEWHERE).all({ accountId, mailboxId, ids })
  const copiesOf = Map.groupBy(copies, copy => copy.message_id)
  for (const mail of waiting) {
    const row = mail.row
    const traits = traitsOf(row)
    const copy = copiesOf
      .get(row.message_id)
      ?.find(other => mayTakeText(mail, other) && compareMails(traits, traitsOf(other)) === 'same')
    if (!copy) continue
    // It is opened once more, and keeps text and files if the key is gone or locked.
    if (copy.wasDecrypted) {
      Object.assign(row, prepared(db, VERDICTS_OF_COPY).get(copy.pid), { crypto_content_status: 'pending' })
      mail.innerFilesFrom = copy.pid
    }
    const { isLong, mail_body, mail_preview, body_search_text } = prepared<BodyOfCopy>(db, BODY_OF_COPY).get(
      copy.pid,
    )!
    row.mail_preview = mail_preview || row.mail_preview || ''
    row.mail_body = isLong ? METADATA_BODY_PLACEHOLDER : mail_body
    row.body_search_text = isLong ? '' : (body_search_text ?? mailBodySearchText(mail_body))
    if (isLong) mail.longBodyFrom = copy.pid
  }
}
