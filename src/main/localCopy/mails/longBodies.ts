import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { hasWholeBodySql, wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { previewFromHtml } from '#main/mime/content/MailPreviewText.ts'
import { descriptionOf } from '#main/mime/parser/parseMessage.ts'
import { KEPT, updateMailOnWorker } from './MailWriteDAO.ts'
import type { MailRow } from './MailWriteSql.ts'

// Every window waits for the main thread, and the search index takes half a second for the longest bodies. So a row gets
// a long one from the write worker, right behind the write of the rest. After a crash in between it is a row that waits
// for its body, like many others.

const MAX_LENGTH_HERE = 64 * 1024
/** Of a text that the user writes: more than enough for the list's line. */
const DRAFT_BEGINNING = 16 * 1024

/** The columns as the main thread writes them, and the long body that they lack then. */
export function withoutLongBody(row: MailRow): { row: MailRow; longBody?: MailRow | undefined } {
  const { mail_body, body_search_text } = row
  if (typeof mail_body !== 'string' || mail_body.length <= MAX_LENGTH_HERE) return { row }
  return {
    row: { ...row, mail_body: METADATA_BODY_PLACEHOLDER, body_search_text: '' },
    longBody: { mail_body, ...(body_search_text !== undefined && { body_search_text }) },
  }
}

/** False when it could not be written, which is left to a later fetch. Never rejects. */
export function storeLongBody(pid: number, longBody: MailRow | undefined): Promise<boolean> {
  const store = async () => {
    if (!longBody) return true
    const isMissing = `AND mail_body = '${METADATA_BODY_PLACEHOLDER}'`
    await withTransactionLock(() => updateMailOnWorker(pid, longBody, isMissing))
    return true
  }
  return guarded(`The long body of pid=${pid} could not be stored:`, store, false)
}

const IS_LONG = `(octet_length(mail_body) > ${MAX_LENGTH_HERE} OR NOT ${hasWholeBodySql('mails')})`

/** For a statement that copies rows: a long body stays behind, and `copyLongBody` brings it. */
export const COLUMNS_WITHOUT_LONG_BODY = {
  mail_body: `iif(${IS_LONG}, '${METADATA_BODY_PLACEHOLDER}', mail_body)`,
  body_search_text: `iif(${IS_LONG}, '', body_search_text)`,
}

/** False when it could not be written, which is left to a later fetch. Never rejects. */
export function copyLongBody(pid: number, copyPid: number): Promise<boolean> {
  const copy = async () => {
    const isLong = db.prepare<[number], number>(`SELECT ${IS_LONG} FROM mails WHERE pid = ?`).pluck().get(pid)
    if (!isLong) return true
    const sql = `UPDATE mails SET mail_body = original.mail_body, body_search_text = original.body_search_text
      FROM (SELECT ${wholeBodySql('mails')} AS mail_body, body_search_text FROM mails WHERE pid = ?) AS original
      WHERE pid = ? AND mails.mail_body = '${METADATA_BODY_PLACEHOLDER}'`
    await withTransactionLock(() => dbAsync.run(sql, [pid, copyPid]))
    return true
  }
  return guarded(`The long body of the copy pid=${copyPid} could not be stored:`, copy, false)
}

/**
 * The columns of a draft's text. It must be safe at once, but what the list and the search read of a long one can follow,
 * through `describeLongDraft`. With `isNew` the row has none of that yet.
 */
export function draftTextColumns(mail_body: string, { isNew }: { isNew: boolean }): MailRow {
  if (mail_body.length <= MAX_LENGTH_HERE) return { mail_body, mail_preview: previewFromHtml(mail_body) }
  return isNew
    ? { mail_body, mail_preview: previewFromHtml(mail_body.slice(0, DRAFT_BEGINNING)), body_search_text: '' }
    : { mail_body, body_search_text: KEPT }
}

/** False when there was nothing to do, or the draft says something else by now. Never rejects. */
export function describeLongDraft(pid: number, mail_body: string): Promise<boolean> {
  const describe = async () => {
    if (mail_body.length <= MAX_LENGTH_HERE) return false
    const { preview, searchText } = await descriptionOf({ html: mail_body })
    const sql = `UPDATE mails SET mail_preview = ?, body_search_text = ? WHERE pid = ? AND mail_body = ?`
    const { changes } = await withTransactionLock(() =>
      dbAsync.run(sql, [preview, searchText, pid, mail_body]),
    )
    return changes > 0
  }
  return guarded(`The long text of draft pid=${pid} is not indexed:`, describe, false)
}
