import { setImmediate as nextTurn } from 'node:timers/promises'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import {
  isMadeUpMessageName,
  ownNodes,
  readableFilename,
  type Structure,
} from '#main/mime/content/EmbeddedMessageFilter.ts'
import { hasUnreadPart } from '#main/mime/content/textParts.ts'
import {
  DECIDED_LATER,
  decideRowsSql,
  fileCountSql,
  recountFilesSql,
} from '#main/mime/InlineAttachmentRule.ts'
import type { ParsedAttachment } from '#main/mime/parser/parsedMessage.ts'
import { isEncryptedContainerMessage } from '#main/mime/parts/cryptoStructure.ts'
import { isDoubtfulName, lacksName, UNREAD } from '#main/mime/parts/rawNames.ts'
import { replaceReservedNameChars } from '#main/mime/shared/AttachmentRisk.ts'
import { isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import { cacheFile } from '../stores/AttachmentCache.ts'
import { adoptServerPartForDraftLocalRow } from './DraftAttachmentsDAO.ts'
import { mimeTypeOnly } from './partClassification.ts'
import { type DecidedRow, decideAttachmentRows, type NewAttachmentRow } from './rowDecision.ts'

const INSERT_SQL = `
  INSERT INTO attachments (mail_pid, filename, filepath, size, mime_type, part_id, cid, disposition, is_inline)
  VALUES (@mailPid, @filename, '', @size, @mimeType, @partId, @cid, @disposition, ${DECIDED_LATER})`

/** What follows the new rows of a mail, in their transaction. */
const settleNewRowsSql = (mailPid: string) => [
  decideRowsSql(mailPid, `is_inline = ${DECIDED_LATER}`),
  recountFilesSql(mailPid),
]
const SETTLE_SQL = settleNewRowsSql('@mailPid')

/** The structure alone does not tell a name that was sent in the bytes of an older charset, nor the type that it tells. */
const RENAME_SQL = `
  UPDATE attachments SET filename = @filename, mime_type = @mimeType
  WHERE mail_pid = @mailPid AND part_id IS @partId AND draft_local = 0`

const ADOPT_LEGACY_UNNAMED_SQL = `UPDATE attachments SET part_id = @partId WHERE id = (
  SELECT min(id) FROM attachments WHERE mail_pid = @mailPid AND part_id IS NULL AND filename = 'attachment'
    AND draft_local = 0 AND ifnull(cid, '') = '' AND lower(ifnull(mime_type, '')) = @type)`

const DROP_TNEF_CONTAINERS_SQL = `DELETE FROM attachments WHERE mail_pid = @mailPid AND (
  mime_type LIKE 'application/ms-tnef%' OR mime_type LIKE 'application/vnd.ms-tnef%'
  OR lower(filename) IN ('winmail.dat', 'win.dat')) AND ifnull(part_id, '') NOT IN (SELECT value FROM json_each(@kept))`

interface Message {
  bodyStructure?: Structure
  source?: Buffer | null | undefined
}

type Parsed = { attachments?: readonly ParsedAttachment[] | null; structure?: Structure } | null | undefined

interface Options {
  /** Off for Local Folders, whose stored message holds the files. */
  cacheTnefChildren?: boolean
}

/** The files inside an encrypted mail get their rows when it is decrypted. */
function rowsOf(message: Message, parsed: Parsed): DecidedRow[] {
  return isEncryptedContainerMessage(message)
    ? []
    : decideAttachmentRows(structureOf(message, parsed), parsed?.attachments)
}

function structureOf({ bodyStructure }: Message, parsed: Parsed): Structure {
  // Where the type of the whole has a fault, a server may take all the parts for one text, or see none.
  const isOneForMany = !bodyStructure?.childNodes && parsed?.structure?.childNodes !== undefined
  const nodes = ownNodes(bodyStructure)
  const isPoor =
    isOneForMany || nodes.every(({ size }) => !size) || hasUnreadPart(bodyStructure) || nodes.some(lacksName)
  return (isPoor && parsed?.structure) || bodyStructure || parsed?.structure
}

type RowName = Pick<NewAttachmentRow, 'partId' | 'filename'>

/** A row is known by its part number, and by its name only when it has none. A mail can have thousands. */
function withoutKnown(rows: DecidedRow[], known: RowName[]): DecidedRow[] {
  const partIds = new Set(known.map(({ partId }) => partId))
  const filenames = new Set(known.map(({ filename }) => filename))
  return rows.filter(({ partId, filename }) => {
    if (partId ? partIds.has(partId) : filenames.has(filename)) return false
    partIds.add(partId)
    filenames.add(filename)
    return true
  })
}

/** A row that came before the text has the name that the server's structure tells. */
function isBetterName(filename: string, known: string): boolean {
  if (filename === known || filename.includes('\ufffd')) return false
  const isCut = isDoubtfulName(known) && filename.length > known.length
  // Earlier versions stored such names as they were written.
  const isEncoded = replaceReservedNameChars(readableFilename(known)) === filename
  // Some senders put single quotes around it, and a blank behind.
  const isFramed = known.trim().replace(/^'(.*)'$/s, '$1') === filename
  return isCut || isEncoded || isFramed || UNREAD.test(known) || isMadeUpMessageName(known)
}

/** All in one transaction. Returns their ids. */
export function insertAttachmentRows(mailPid: number, rows: readonly NewAttachmentRow[]): number[] {
  if (rows.length === 0) return []
  return db.transaction(() => {
    const insert = prepared(db, INSERT_SQL)
    const ids = rows.map(({ filename, size, mimeType, partId, cid, disposition }) =>
      Number(insert.run({ mailPid, filename, size, mimeType, partId, cid, disposition }).lastInsertRowid),
    )
    settleNewRows(mailPid)
    return ids
  })()
}

const COPY_SQL = `
  INSERT INTO attachments (mail_pid, filename, filepath, size, mime_type, part_id, cid, disposition, is_inline, charset)
  SELECT @copyPid, filename, iif(@keepsPaths, filepath, ''), size, mime_type, part_id, cid, disposition,
    ${DECIDED_LATER}, charset
  FROM attachments AS original WHERE mail_pid = @pid AND NOT EXISTS (
    SELECT 1 FROM attachments WHERE mail_pid = @copyPid AND part_id = original.part_id)
  ORDER BY id`

/**
 * Lists the files of a mail for its copy, too, where that does not have them yet. A cached file belongs to one row; only
 * those of an old import into Local Folders are shared.
 */
export function copyAttachmentRows(pid: number, copyPid: number, { keepsPaths = false } = {}): void {
  db.transaction(() => {
    db.prepare(COPY_SQL).run({ copyPid, pid, keepsPaths: Number(keepsPaths) })
    settleNewRows(copyPid)
  })()
}

/** Decides for all rows that were inserted as `DECIDED_LATER`, and counts the mail's files once. */
export function settleNewRows(mailPid: number): void {
  for (const sql of SETTLE_SQL) prepared(db, sql).run({ mailPid })
}

/** Adds the rows that a mail still lacks, so a second pass changes nothing. Returns the number of its files. */
export function saveAttachments(
  message: Message,
  mailPid: number,
  parsed?: Parsed,
  { cacheTnefChildren = true }: Options = {},
): number {
  const rows = rowsOf(message, parsed)
  if (rows.length === 0) return 0
  if (rows.some(({ partId }) => isTNEFChildPartId(partId)))
    db.prepare(DROP_TNEF_CONTAINERS_SQL).run({
      mailPid,
      kept: JSON.stringify(rows.map(({ partId }) => partId ?? '')),
    })

  const namesSql = 'SELECT part_id AS partId, filename FROM attachments WHERE mail_pid = ?'
  const stored = prepared<RowName>(db, namesSql).all(mailPid)
  for (const { partId, filename, mimeType } of rows) {
    const known = stored.find(row => row.partId === partId)
    if (!known || !isBetterName(filename, known.filename)) continue
    db.prepare(RENAME_SQL).run({ mailPid, partId, filename, mimeType })
    known.filename = filename
  }
  const missing = withoutKnown(rows, stored)
  const add = db.transaction(() => {
    const fresh = stored.length > 0 ? missing.filter(row => !adoptExistingRow(mailPid, row)) : missing
    const ids = insertAttachmentRows(mailPid, fresh)
    return fresh.map(({ content }, index) => ({ id: ids[index]!, content }))
  })
  // Even a transaction that writes nothing waits for who else writes, and for most mails all rows are there.
  const added = missing.length > 0 ? add() : []
  if (cacheTnefChildren) void cacheEach(added)
  return prepared<{ n: number }>(db, `SELECT ${fileCountSql('@mailPid')} AS n`).get({ mailPid })!.n
}

/** One in a turn: each is flushed to the disk. What a quit cuts off is taken out of the message again. */
async function cacheEach(
  files: readonly { id: number; content?: Buffer | null | undefined }[],
): Promise<void> {
  for (const { id, content } of files) {
    if (!content) continue
    await nextTurn()
    await cacheFile(id, content, null)
  }
}

/** Gives the part number to a row that stands for this file already, if there is one. */
function adoptExistingRow(
  mailPid: number,
  { partId, cid, filename, mimeType, isUnnamed }: DecidedRow,
): boolean {
  if (!partId || cid || isTNEFChildPartId(partId)) return false
  const legacy = { mailPid, partId, type: mimeTypeOnly(mimeType) }
  if (isUnnamed && db.prepare(ADOPT_LEGACY_UNNAMED_SQL).run(legacy).changes > 0) return true
  return adoptServerPartForDraftLocalRow(mailPid, partId, filename)
}

/** Names a mail's row before it has a pid. */
interface MailKey {
  accountId: number
  mailboxId: string
  messageId: string
  uid: number
}

const IS_NEW_MAIL =
  'message_id = @messageId AND mail_account_id = @accountId AND mailbox_id = @mailboxId AND +uid = @uid'
const SETTLE_FOR_NEW_MAIL_SQL = settleNewRowsSql(`(SELECT pid FROM mails WHERE ${IS_NEW_MAIL})`)
const INSERT_FOR_NEW_MAIL_SQL = `
  INSERT INTO attachments (mail_pid, filename, filepath, size, mime_type, part_id, cid, disposition, is_inline)
  SELECT pid, @filename, '', @size, @mimeType, @partId, @cid, @disposition, ${DECIDED_LATER} FROM mails
  WHERE ${IS_NEW_MAIL} AND NOT EXISTS (SELECT 1 FROM attachments WHERE mail_pid = mails.pid AND part_id = @partId)`

/**
 * What `saveAttachments` would write for a new mail, as statements that follow its insert in one transaction.
 * Null when files must go into the cache, which needs their row ids: call `saveAttachments` then.
 */
export function newMailAttachmentStatements(
  message: Message,
  mail: MailKey,
  parsed?: Parsed,
): Statement[] | null {
  const rows = withoutKnown(rowsOf(message, parsed), [])
  if (rows.some(({ content }) => content)) return null
  if (rows.length === 0) return []
  return [
    ...rows.map(row => ({ sql: INSERT_FOR_NEW_MAIL_SQL, params: [{ ...row, ...mail }] })),
    ...SETTLE_FOR_NEW_MAIL_SQL.map(sql => ({ sql, params: [mail] })),
  ]
}
