import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { rawSourceForPid, readRawForPid } from '#main/localCopy/mails/LocalMailStore.ts'
import { decodeAttachmentText } from '#main/mime/content/CharsetDecode.ts'
import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import {
  decodedLeaf,
  extractMimePartWithCharset,
  firstLeafOfType,
  matchAttachmentPart,
  readMimeParts,
} from '#main/mime/raw/RawMimeWalk.ts'
import { isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import { app } from '#platform/app.ts'
import { type FileContent, readCachedFile } from '../stores/AttachmentCache.ts'
import { isInsideDir } from '../stores/storeFiles.ts'
import { deriveTnefChildren, tnefChildIndex } from './TnefChildContent.ts'

// A mail of Local Folders has no server. Its attachment rows still name the parts that a sync once saw, but the bytes
// come from its stored message.

interface AttachmentRow {
  mail_pid: number
  filename: string | null
  part_id: string | null
  cid: string | null
  size: number | null
  mime_type: string | null
  filepath: string | null
  /** Among the rows of its mail; the last resort for finding its part. */
  position: number
}

const LOCAL_MAIL =
  "mails AS m JOIN mail_accounts AS account ON account.id = m.mail_account_id AND account.account_type = 'local'"

const LOCAL_ATTACHMENT = `
  SELECT a.mail_pid, a.filename, a.part_id, a.cid, a.size, a.mime_type, a.filepath, (
    SELECT count(*) FROM attachments
    WHERE mail_pid = a.mail_pid AND id < a.id AND ifnull(part_id, '') NOT GLOB 'ENC:*'
  ) AS position
  FROM ${LOCAL_MAIL} JOIN attachments AS a ON a.mail_pid = m.pid WHERE a.id = ?`

const CALENDAR_ATTACHMENT = `
  SELECT id FROM attachments WHERE mail_pid = ? AND (mime_type LIKE 'text/calendar%' OR filename LIKE '%.ics')
  ORDER BY ifnull(part_id, '') GLOB 'TNEF:*' DESC, id`

function localAttachmentRow(id: number): AttachmentRow | undefined {
  return prepared<AttachmentRow>(db, LOCAL_ATTACHMENT).get(id)
}

export function isLocalAttachment(id: number): boolean {
  return localAttachmentRow(id) !== undefined
}

/**
 * Undefined for a file of another mail, null for one that cannot be had, as no server has it either. Only bytes from the
 * stored message are cut to `maxBytes`.
 */
export async function readLocalAttachment(
  id: number,
  maxBytes: number,
): Promise<FileContent | null | undefined> {
  const row = localAttachmentRow(id)
  if (!row) return undefined
  // A file inside the mail's encryption, which the decryption serves.
  if (row.part_id?.startsWith('ENC:')) return null

  const part = await guarded(`[LocalMailContent] attachment ${id}: stored message not readable:`, () =>
    readPart(row, maxBytes),
  )
  if (part) return { ...part, buf: part.buf.subarray(0, maxBytes) }
  const imported = await readLegacyFile(row.filepath)
  return imported ? { buf: imported, charset: null } : readCachedFile(id)
}

/** The files of a mail are asked for one after the other, and each would read the whole message again. */
const HELD_MS = 3_000
let held: { file: string; message: Promise<Buffer | null> } | undefined
let release: NodeJS.Timeout | undefined

function messageIn(file: string, pid: number): Promise<Buffer | null> {
  if (held?.file !== file) {
    held = { file, message: readRawForPid(pid) }
    held.message.catch(() => (held = undefined))
  }
  clearTimeout(release)
  release = setTimeout(() => (held = undefined), HELD_MS).unref()
  return held.message
}

async function readPart(row: AttachmentRow, maxBytes: number): Promise<FileContent | null> {
  const file = rawSourceForPid(row.mail_pid)?.file
  const message = file && (await messageIn(file, row.mail_pid))
  if (!message) return null
  if (isTNEFChildPartId(row.part_id)) {
    const child = (await deriveTnefChildren(message))[tnefChildIndex(row.part_id) ?? -1]
    return child?.content ? { buf: child.content, charset: null } : null
  }
  return partOfLocalMail(message, row, maxBytes)
}

export const partOfLocalMail = inThreadWhenLong(
  'partOfLocalMail',
  (message: Buffer, row: Omit<AttachmentRow, 'position'> & { position?: number }, maxBytes?: number) => {
    const parts = readMimeParts(message)
    const partId = matchAttachmentPart(parts, row, row.position)
    const part = partId && parts.find(part => part.partId === partId)
    return part ? decodedLeaf(message, part.source, maxBytes) : null
  },
)

/** Where earlier versions put the files of imported mail. Nothing outside that folder is read, whatever the row says. */
async function readLegacyFile(path: string | null): Promise<Buffer | null> {
  if (!path || !isInsideDir(join(app.getPath('userData'), 'attachments'), path)) return null
  return readFile(path).catch(() => null)
}

/** Undefined for a mail that is not in Local Folders, null for one without a readable invitation. */
export async function readLocalCalendarText(
  pid: number,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<{ mime: 'text/calendar'; text: string } | null | undefined> {
  if (!db.prepare(`SELECT 1 FROM ${LOCAL_MAIL} WHERE m.pid = ?`).get(pid)) return undefined
  const read = async () => {
    const id = db.prepare<[number], number>(CALENDAR_ATTACHMENT).pluck().get(pid)
    const attachment = id === undefined ? undefined : await readLocalAttachment(id, maxBytes)
    if (attachment) return attachment
    const message = await readRawForPid(pid)
    const partId = message && firstLeafOfType(readMimeParts(message), 'text/calendar')
    return partId ? extractMimePartWithCharset(message, partId, maxBytes) : null
  }
  const part = await guarded(`[LocalMailContent] invitation of pid ${pid} not readable:`, read)
  return part ? { mime: 'text/calendar', text: decodeAttachmentText(part.buf, part.charset) } : null
}
