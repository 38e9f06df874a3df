import fs from 'node:fs'
import { db } from '#main/database/sqliteDatabase.ts'
import { readEncryptedAttachment } from '#main/decryption/EncryptedAttachmentContent.ts'
import { guarded } from '#main/foundation/failures.ts'
import { createTimeBasedYielder } from '#main/foundation/timeBasedYielder.ts'
import { readUnfiledCopy } from '#main/localCopy/mails/unfiledCopies.ts'
import { type Structure, structurePartFilename } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { hasUnreadPart } from '#main/mime/content/textParts.ts'
import { extractInnerAttachment, listInnerAttachments } from '#main/mime/EncryptedInnerParts.ts'
import { ENCRYPTED_PART_PREFIX } from '#main/mime/parts/cryptoStructure.ts'
import { filesOf, partsOfStructure } from '#main/mime/parts/partRoles.ts'
import { isTNEFChildPartId } from '#main/mime/tnef/tnefParts.ts'
import type { FileId } from '../channels.ts'
import { cacheFile } from '../stores/AttachmentCache.ts'
import { readStoredFile } from '../stores/OutgoingStores.ts'
import { downloadAttachmentPart, type PartDownload } from './AttachmentPartDownload.ts'
import { partOfLocalMail, readLocalAttachment } from './LocalMailContent.ts'
import { movedMeanwhile } from './movedMeanwhile.ts'
import { type AttachmentReadRow, attachmentReadRow } from './readRows.ts'
import { type OpenMail, visitOnServer } from './serverVisit.ts'
import { cachedOrDerivedFile } from './TnefChildContent.ts'
import { beginTransfer, type Transfer, transferOf } from './transfers.ts'

// Every reader of an attachment comes here: the places on this machine are asked first, the server last.

export interface AttachmentBytes {
  kind: 'bytes'
  row: AttachmentReadRow
  buf: Buffer
  charset: string | null
  source: 'encrypted' | 'local' | 'cache' | 'draft' | 'server'
}

type AttachmentRead = AttachmentBytes | { kind: 'too-large' | 'unavailable'; row: AttachmentReadRow }

interface ReadLimits {
  /** A larger file returns "too-large"; none is ever handed out cut off. */
  maxBytes?: number | undefined
  /** The same, but only for a file that must come from the server. */
  maxDownloadBytes?: number
  /** Nobody looks at the file yet: it may come with a whole mail that is on its way. */
  canWait?: boolean
  /** For the log. */
  caller?: string | undefined
}

export async function readAttachmentBytes(
  id: FileId,
  limits: ReadLimits = {},
): Promise<AttachmentRead | { kind: 'not-found' }> {
  if (typeof id === 'string') return readFileInMail(id, limits)
  const row = attachmentReadRow(id)
  return row ? readRow(row, limits) : { kind: 'not-found' }
}

/** Undefined for a file that is gone. One inside an attached mail is described by that mail, which is read for it. */
export async function describeFile(id: FileId): Promise<AttachmentReadRow | undefined> {
  if (typeof id === 'number') return attachmentReadRow(id)
  const read = await readAttachmentBytes(id)
  return read.kind === 'bytes' ? read.row : undefined
}

async function readFileInMail(
  id: string,
  { maxBytes = Number.POSITIVE_INFINITY, caller }: ReadLimits,
): Promise<AttachmentRead | { kind: 'not-found' }> {
  const [, outer = '', part_id] = /^(.+)\/(.+)$/.exec(id) ?? []
  const mail = await readAttachmentBytes(outer.includes('/') ? outer : Number(outer), { caller })
  if (mail.kind !== 'bytes') return mail
  const file = (await listInnerAttachments(mail.buf)).find(({ partId }) => partId === part_id)
  if (!file) return { kind: 'not-found' }
  const { filename, mimeType: mime_type, size, cid } = file
  const row = { ...mail.row, part_id: file.partId, filename, mime_type, size, cid }
  const content = size > maxBytes ? null : await extractInnerAttachment(mail.buf, row)
  if (!content) return { kind: size > maxBytes ? 'too-large' : 'unavailable', row }
  return { kind: 'bytes', row, ...content, source: mail.source === 'encrypted' ? 'encrypted' : 'local' }
}

async function readRow(row: AttachmentReadRow, limits: ReadLimits): Promise<AttachmentRead> {
  let result: AttachmentRead = { kind: 'unavailable', row }
  await readEach([row], limits, read => {
    result = read
  })
  return result
}

/**
 * Hands each file to `take` as soon as it is there: those on this machine first, then the downloads, which it shares with
 * whoever else wants them. A row whose read fails is logged and passed over.
 */
export async function readEach(
  rows: readonly AttachmentReadRow[],
  { maxBytes, maxDownloadBytes = maxBytes, canWait = false, caller = 'readAttachmentBytes' }: ReadLimits,
  take: (read: AttachmentRead) => unknown,
): Promise<void> {
  const onServer: AttachmentReadRow[] = []
  const maybeYield = createTimeBasedYielder()
  for (const row of rows) {
    await maybeYield()
    await guarded(`${caller} error:`, async () => {
      const read = await readStoredAttachmentBytes(row, maxBytes)
      if (read) await take(read)
      else onServer.push(row)
    })
  }
  const shared = onServer.map(row => {
    const transfer = transferOf(row.id)
    // A short file of a long mail comes sooner by itself.
    const comesSoon = transfer && (canWait || transfer.total - transfer.received < 3 * row.size)
    return { row, transfer: comesSoon ? transfer : undefined }
  })
  const own = shared.flatMap(({ row, transfer }) => (transfer ? [] : row))
  const transfers = new Map(own.map(({ id }) => [id, beginTransfer([id])]))
  const missed = new Map<number, AttachmentReadRow>()
  const download = async (row: AttachmentReadRow, mail: OpenMail) => {
    const transfer = transfers.get(row.id)!
    if (transfer.isStopped) return
    missed.set(row.id, row)
    const read = await downloadAttachmentFromServer(mail, row, {
      maxBytes: maxDownloadBytes,
      caller,
      transfer,
    })
    if (read.kind !== 'unavailable') missed.delete(row.id)
    transfer.end()
    await take(read)
  }
  const gone = await visitOnServer(own, caller, download, ({ id }) => transfers.get(id))
  for (const transfer of transfers.values()) transfer.end()
  const again = await movedMeanwhile([...gone, ...missed.values()])
  for (const { row, transfer } of shared) {
    if (!transfer) continue
    const isTooLarge = row.size > (maxDownloadBytes ?? Number.POSITIVE_INFINITY)
    if (isTooLarge) await take({ kind: 'too-large', row })
    else await transfer.ended
    if (!isTooLarge && !transfer.isStopped) again.push(row)
  }
  if (again.length > 0) await readEach(again, { maxBytes, maxDownloadBytes, canWait, caller }, take)
}

/** Null when only the server has the file. */
async function readStoredAttachmentBytes(
  row: AttachmentReadRow,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<AttachmentRead | null> {
  const unavailable = { kind: 'unavailable', row } as const
  const found = (source: AttachmentBytes['source'], buf: Buffer, charset?: string | null): AttachmentRead =>
    buf.length > maxBytes
      ? { kind: 'too-large', row }
      : { kind: 'bytes', row, buf, charset: charset ?? null, source }

  if (row.part_id?.startsWith(ENCRYPTED_PART_PREFIX)) {
    const inner = await readEncryptedAttachment(row)
    return inner ? found('encrypted', inner.buf, inner.charset) : unavailable
  }

  // Wherever its draft lies by now.
  const draftFile = await readDraftLocalFile(row)
  if (draftFile) return found('draft', draftFile)

  // That reader cuts at its limit, so one more byte tells a file that is too large from one that just fits.
  const local = await readLocalAttachment(row.id, maxBytes + 1)
  if (local !== undefined) return local ? found('local', local.buf, local.charset) : unavailable

  const cached = await cachedOrDerivedFile(row)
  if (cached) return found('cache', cached.buf, cached.charset)
  const unfiled = row.uid > 0 ? null : await readUnfiledCopy(row.mail_pid)
  const part = unfiled && (await partOfLocalMail(unfiled, row))
  if (part) return found('local', part.buf, part.charset)
  return isTNEFChildPartId(row.part_id) ? unavailable : null
}

export async function readDraftLocalFile({
  draft_local,
  filepath,
}: AttachmentReadRow): Promise<Buffer | null> {
  if (draft_local !== 1 || !fs.existsSync(filepath)) return null
  return guarded('[Attachment] reading the draft store copy failed:', () => readStoredFile(filepath), null)
}

/** Caches what it downloads. A row without a part number is found by its name and keeps that number. */
export async function downloadAttachmentFromServer(
  { client, uid, structure, smallPart, wholeMessage }: OpenMail,
  row: AttachmentReadRow,
  { maxBytes, caller, transfer }: ReadLimits & { transfer?: Transfer | undefined },
): Promise<AttachmentRead> {
  const partId = row.part_id || resolvePartIdByFilename(structure, row.filename)
  // A server that cannot read the type of a mail gives all its parts as one.
  const isTakenApart = structure.childNodes !== undefined || !hasUnreadPart(structure)
  let part: PartDownload | null = partId ? { kind: 'missing' } : null
  if (partId && isTakenApart)
    part = await downloadAttachmentPart(client, uid, partId, {
      maxBytes,
      structure,
      whole: await smallPart?.(partId),
      transfer,
    })
  if (part?.kind === 'missing' && !transfer?.isStopped) part = await partOfWhole(row, wholeMessage, maxBytes)
  if (part?.kind === 'too-large') return { kind: 'too-large', row }
  if (part?.kind !== 'bytes') {
    const problem = part ? 'part is not on the server' : 'could not resolve part id'
    console.warn(`${caller}: ${problem}`, { attachmentId: row.id, uid, partId })
    return { kind: 'unavailable', row }
  }
  await cacheFile(row.id, part.buf, part.charset)
  // The one file of a single-part mail is stored without a number, and is recognised by that when it is met again.
  if (!row.part_id && structure.childNodes?.length) {
    const note = db.prepare('UPDATE attachments SET part_id = @partId WHERE id = @id AND part_id IS NULL')
    guarded(`${caller}: could not record the part id:`, () => note.run({ partId, id: row.id }))
  }
  return { ...part, row, source: 'server' }
}

async function partOfWhole(
  row: AttachmentReadRow,
  wholeMessage: OpenMail['wholeMessage'],
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<PartDownload> {
  const message = await wholeMessage?.()
  const part = message && (await partOfLocalMail(message, row))
  if (!part) return { kind: 'missing' }
  return part.buf.length > maxBytes ? { kind: 'too-large' } : { kind: 'bytes', ...part }
}

/** The only file of a mail is taken whatever it is called. */
function resolvePartIdByFilename(structure: Structure, filename: string): string | undefined {
  const files = structure ? filesOf(partsOfStructure(structure)) : []
  const lone = files.length === 1 ? files[0] : undefined
  return (files.find(({ node }) => filename !== '' && structurePartFilename(node) === filename) ?? lone)?.id
}
