import { isMailboxSelected } from '#main/connections/imapMailbox.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { createTimeBasedYielder } from '#main/foundation/timeBasedYielder.ts'
import type { Structure } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { MAX_INLINE_IMAGE_BYTES, recountFilesSql } from '#main/mime/InlineAttachmentRule.ts'
import { isEncryptedContainerStructure, isSyntheticPartId } from '#main/mime/parts/cryptoStructure.ts'
import { filesOf, partsOfStructure } from '#main/mime/parts/partRoles.ts'
import { MAX_ATTACHMENT_ROWS } from '#main/mime/raw/limits.ts'
import { cidKey, findShownCids, withoutCidBrackets } from '#main/mime/shared/cidImages.ts'
import { pictureRoom } from '#main/mime/shared/pictureRoom.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { InlinePictures } from '../channels.ts'
import { downloadAttachmentFromServer, readEach } from '../reading/attachmentBytes.ts'
import { dataUrlOf } from '../reading/attachmentPreviews.ts'
import { prefetchAttachmentsToCache } from '../reading/prefetch.ts'
import { type AttachmentReadRow, readRowsOfMail, serverPlaceOfMail } from '../reading/readRows.ts'
import { type OpenMail, visitOnServer } from '../reading/serverVisit.ts'
import { insertAttachmentRows } from '../rows/attachmentRows.ts'
import { mimeTypeOnly } from '../rows/partClassification.ts'
import { rowOfPart } from '../rows/rowDecision.ts'
import { hasCachedCopy } from '../stores/AttachmentCache.ts'

// The pictures that a mail's text shows by Content-ID: their rows, and their bytes for the reading pane.

/** "checked": some reference has no picture, and asking again would not help. "unavailable": it might, later. */
type RowsState = 'complete' | 'checked' | 'unavailable'

const MAX_PREFETCHED = 30
const PORTION_BYTES = 192 * 1024

/** Most long texts name none, and need not come to the main thread. */
const BODY_WITH_PICTURES = "SELECT mail_body FROM mails WHERE pid = ? AND instr(lower(mail_body), 'cid:') > 0"

/** Of the mails whose pictures are on their way to a page, what they may still take there. */
const rooms = new Map<number, ReturnType<typeof pictureRoom>>()

const comparedPids = new Set<number>()
const comparisons = new Map<number, Promise<RowsState>>()

/** Of several pictures under one Content-ID the first, as other programs show it. */
export function pictureRowsOf(mailPid: number): AttachmentReadRow[] {
  const pictures = readRowsOfMail(mailPid).filter(
    ({ cid, mime_type, size }) => cid && isPicture(mime_type) && size <= MAX_INLINE_IMAGE_BYTES,
  )
  return [...new Map(pictures.toReversed().map(row => [cidKey(row.cid), row])).values()].toReversed()
}

const isPicture = (type: string | null) => mimeTypeOnly(type).startsWith('image/')

function inlineImageCidsWithoutRow(mailPid: number, html: string | null | undefined): Set<string> {
  const known = new Set(readRowsOfMail(mailPid).map(({ cid }) => cidKey(cid)))
  return new Set(findShownCids(html).filter(key => !known.has(key)))
}

/** Adds rows for the pictures of a structure that have none, of those whose key is in `onlyCids`. Returns how many. */
export function addMissingInlineImageRows(
  mailPid: number,
  structure: Structure,
  onlyCids: ReadonlySet<string>,
): number {
  if (isEncryptedContainerStructure(structure)) return 0
  const pictures = (structure ? filesOf(partsOfStructure(structure)) : [])
    .map(rowOfPart)
    .filter(({ partId, cid, mimeType }) => partId && cid && onlyCids.has(cidKey(cid)) && isPicture(mimeType))
  if (pictures.length === 0) return 0

  return db.transaction(() => {
    const rows = readRowsOfMail(mailPid)
    const parts = new Set(rows.map(row => row.part_id))
    const keys = new Set(rows.map(row => cidKey(row.cid)))
    const missing = pictures.filter(row => {
      if (parts.has(row.partId) || keys.has(cidKey(row.cid))) return false
      keys.add(cidKey(row.cid))
      return true
    })
    const room = Math.max(0, MAX_ATTACHMENT_ROWS - rows.length)
    return insertAttachmentRows(mailPid, missing.slice(0, room)).length
  })()
}

/**
 * Caches the first of a mail's pictures that its text names, over a connection that is open anyway. The others come when
 * they are shown. The caller holds the lock of `mailboxPath`.
 */
export async function prefetchInlineCidImages(
  mailPid: number,
  mail: OpenMail,
  mailboxPath: string,
  named: ReadonlySet<string>,
): Promise<void> {
  const caller = '[prefetchInlineCidImages]'
  for (const row of pictureRowsOf(mailPid)
    .filter(({ cid }) => named.has(cidKey(cid)))
    .slice(0, MAX_PREFETCHED)) {
    if (!row.part_id || isSyntheticPartId(row.part_id) || hasCachedCopy(row.id)) continue
    if (!isMailboxSelected(mail.client, mailboxPath)) {
      return console.warn(`${caller} ${maskName(mailboxPath)} is not selected, skipping pid=${mailPid}`)
    }
    await guarded(`${caller} Failed to cache cid=${row.cid}:`, () =>
      downloadAttachmentFromServer(mail, row, { caller }),
    )
  }
}

/** Asks the server, once in a run, for pictures that the stored text refers to and that have no row. Never rejects. */
export function ensureInlineImageRows(mailPid: number): Promise<RowsState> {
  const failure = `[InlineImageRows] checking the pictures of pid=${mailPid} failed:`
  const comparison =
    comparisons.get(mailPid) ??
    guarded(failure, () => compareWithServer(mailPid), 'unavailable' as const).finally(() =>
      comparisons.delete(mailPid),
    )
  comparisons.set(mailPid, comparison)
  return comparison
}

async function compareWithServer(mailPid: number): Promise<RowsState> {
  if (comparedPids.has(mailPid)) return 'checked'
  const stored = await dbAsync.get<{ mail_body: string }>(BODY_WITH_PICTURES, [mailPid], { lane: 'ui' })
  const missing = inlineImageCidsWithoutRow(mailPid, stored?.mail_body)
  if (missing.size === 0) return 'complete'
  const place = serverPlaceOfMail(mailPid)
  if (!place) return 'checked'
  if (!networkMonitor.isOnline) return 'unavailable'

  await visitOnServer([place], '[InlineImageRows]', async ({ mailbox_path }, mail) => {
    const added = addMissingInlineImageRows(mailPid, mail.structure, missing)
    comparedPids.add(mailPid)
    if (added > 0) await prefetchInlineCidImages(mailPid, mail, mailbox_path!, missing)
  })
  if (!comparedPids.has(mailPid)) return 'unavailable'
  return inlineImageCidsWithoutRow(mailPid, stored?.mail_body).size === 0 ? 'complete' : 'checked'
}

/**
 * The pictures from the given one on, as many as can go to a page without holding up the windows. One that cannot be had
 * now is left out.
 */
export async function getInlineImagesForMail(mailPid: number, from = 0): Promise<InlinePictures> {
  if (from === 0) await ensureInlineImageRows(mailPid)
  const rows = pictureRowsOf(mailPid)
  // Over one connection, and not over one for each portion.
  if (from === 0 && rows.length > 1) await prefetchAttachmentsToCache(rows.map(({ id }) => id))
  const hasRoomFor = (from > 0 && rooms.get(mailPid)) || pictureRoom()
  const pictures: Record<string, string> = {}
  const leftOut: number[] = []
  let length = 0
  let next = from
  const maybeYield = createTimeBasedYielder()
  while (next < rows.length && length < PORTION_BYTES) {
    await maybeYield()
    await readEach([rows[next++]!], { caller: 'getInlineImagesForMail' }, read => {
      if (read.kind !== 'bytes') return
      pictures[withoutCidBrackets(read.row.cid!)] = dataUrlOf(read)
      length += read.buf.length
      if (!hasRoomFor(read.buf)) leftOut.push(read.row.id)
    })
  }
  listAsFiles(mailPid, leftOut)
  const isLast = next >= rows.length
  if (isLast) rooms.delete(mailPid)
  else rooms.set(mailPid, hasRoomFor)
  return { pictures, next: isLast ? null : next }
}

/** Nobody would see what the pane leaves out, such as large scans of nearly empty pages. */
function listAsFiles(mailPid: number, ids: number[]): void {
  const list = db.prepare('UPDATE attachments SET is_inline = 0 WHERE id = ? AND is_inline = 1')
  if (ids.filter(id => list.run(id).changes > 0).length === 0) return
  db.prepare(recountFilesSql('@mailPid')).run({ mailPid })
  broadcast('mail-attachments-changed', { pids: [mailPid] })
}
