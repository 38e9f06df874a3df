import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import type { Structure } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { hasUnreadPart } from '#main/mime/content/textParts.ts'
import { fileCountSql } from '#main/mime/InlineAttachmentRule.ts'
import type { ParsedAttachment } from '#main/mime/parser/parsedMessage.ts'
import { isEncryptedContainerMessage } from '#main/mime/parts/cryptoStructure.ts'
import { isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import { cacheAttachment } from '../stores/AttachmentCache.ts'
import { adoptServerPartForDraftLocalRow } from './DraftAttachmentsDAO.ts'
import { mimeTypeOnly } from './partClassification.ts'
import { type DecidedRow, decideAttachmentRows, type NewAttachmentRow } from './rowDecision.ts'

export const INSERT_ATTACHMENT_SQL = `
  INSERT INTO attachments (mail_pid, filename, filepath, size, mime_type, part_id, cid, disposition)
  VALUES (@mailPid, @filename, '', @size, @mimeType, @partId, @cid, @disposition)`

/** The structure alone does not tell a name that was sent in the bytes of an older charset. */
const RENAME_SQL =
  'UPDATE attachments SET filename = @filename WHERE mail_pid = @mailPid AND part_id = @partId'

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
  return (hasUnreadPart(bodyStructure) && parsed?.structure) || bodyStructure || parsed?.structure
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

  const stored = db
    .prepare<[number], RowName>('SELECT part_id AS partId, filename FROM attachments WHERE mail_pid = ?')
    .all(mailPid)
  for (const { partId, filename } of rows) {
    const isRaw = stored.some(known => known.partId === partId && known.filename.includes('\ufffd'))
    if (isRaw && !filename.includes('\ufffd')) db.prepare(RENAME_SQL).run({ mailPid, partId, filename })
  }
  const insert = db.prepare(INSERT_ATTACHMENT_SQL)
  const missing = withoutKnown(rows, stored)
  const insertMissing = db.transaction(() => {
    for (const row of missing) {
      if (stored.length > 0 && adoptExistingRow(mailPid, row)) continue
      const id = Number(insert.run({ ...row, mailPid }).lastInsertRowid)
      if (row.content && cacheTnefChildren) cacheAttachment(id, row.content)
    }
  })
  if (missing.length > 0) insertMissing()
  return (db.prepare(`SELECT ${fileCountSql('@mailPid')} AS n`).get({ mailPid }) as { n: number }).n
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

const INSERT_FOR_NEW_MAIL_SQL = `
  INSERT INTO attachments (mail_pid, filename, filepath, size, mime_type, part_id, cid, disposition)
  SELECT pid, @filename, '', @size, @mimeType, @partId, @cid, @disposition FROM mails
  WHERE message_id = @messageId AND mail_account_id = @accountId AND mailbox_id = @mailboxId AND +uid = @uid
    AND NOT EXISTS (SELECT 1 FROM attachments WHERE mail_pid = mails.pid AND part_id = @partId)`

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
  return rows.map(row => ({ sql: INSERT_FOR_NEW_MAIL_SQL, params: [{ ...row, ...mail }] }))
}
