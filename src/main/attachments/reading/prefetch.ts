/*
 * Fills the attachment cache ahead of use, within a size budget. Rows that need no fetching are
 * dropped before the budget is shared out, so they take nothing from it. Draft files are then
 * cached from their local copy, and the rest are read from the server.
 */
import { inPortions } from '#main/foundation/inPortions.ts'
import { isSyntheticPartId } from '#main/mime/parts/cryptoStructure.ts'
import { cacheFile, hasCachedCopy } from '../stores/AttachmentCache.ts'
import { readDraftLocalFile, readEach } from './attachmentBytes.ts'
import { isLocalAttachment } from './LocalMailContent.ts'
import { type AttachmentReadRow, attachmentReadRows } from './readRows.ts'

export const PREFETCH_MAX_FILE_BYTES = 10 * 1024 * 1024
const PREFETCH_BUDGET_BYTES = 25 * 1024 * 1024

/** Smallest first, so that the budget covers as many files as it can. */
export function selectPrefetchRows<Row extends { size: number }>(rows: readonly Row[]): Row[] {
  let planned = 0
  return rows
    .filter(({ size }) => size <= PREFETCH_MAX_FILE_BYTES)
    .sort((a, b) => a.size - b.size)
    .filter(({ size }) => {
      // Sizes of 4, 10, 10 and 10 MiB add up to 4, 14, 24 and 34, so the last is left out. A
      // refused file stays in the sum, which costs nothing as later ones are no smaller.
      planned += size
      return planned <= PREFETCH_BUDGET_BYTES
    })
}

/** Caches files that the user is likely to open soon; returns how many. */
export async function prefetchAttachmentsToCache(ids: readonly number[]): Promise<number> {
  const wanted = await inPortions(attachmentReadRows(ids), portion =>
    portion.filter(
      ({ id, part_id }) => !isSyntheticPartId(part_id) && !hasCachedCopy(id) && !isLocalAttachment(id),
    ),
  )
  const rows = selectPrefetchRows(wanted.flat())
  const onServer: AttachmentReadRow[] = []
  for (const row of rows) {
    const own = await readDraftLocalFile(row)
    if (own) await cacheFile(row.id, own, null)
    else onServer.push(row)
  }
  await readEach(
    onServer,
    { maxBytes: PREFETCH_MAX_FILE_BYTES, canWait: true, caller: '[Prefetch]' },
    () => {},
  )
  // Asks the cache again instead of counting attempts, so a file that failed to arrive is not
  // counted.
  const cached = await inPortions(rows, portion => portion.filter(({ id }) => hasCachedCopy(id)).length)
  return cached.reduce((sum, count) => sum + count, 0)
}
