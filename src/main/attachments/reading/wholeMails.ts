/*
 * Downloads the complete source of a mail and caches those of its files that the cache still
 * lacks. The download runs as a single transfer under the ids of these files, so whoever wants one
 * of them meanwhile can find it and wait. Without a place on the server, or with no file left to
 * cache, it returns undefined before a transfer begins.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import type { RawSourceResult } from '#main/localCopy/mails/MailRawSourceDAO.ts'
import { isSyntheticPartId } from '#main/mime/parts/cryptoStructure.ts'
import { cacheFile, hasCachedCopy } from '../stores/AttachmentCache.ts'
import { downloadMessage } from './AttachmentPartDownload.ts'
import { partOfLocalMail } from './LocalMailContent.ts'
import { PREFETCH_MAX_FILE_BYTES } from './prefetch.ts'
import { type AttachmentReadRow, readRowsOfMail, serverPlaceOfMail } from './readRows.ts'
import { visitOnServer } from './serverVisit.ts'
import { beginTransfer, transferOf } from './transfers.ts'

/**
 * The whole message of a mail on a server, whose files stay in the cache and so open without a network. Undefined where
 * there are none to keep.
 */
export async function fetchWithFiles(pid: number): Promise<RawSourceResult | undefined> {
  const place = serverPlaceOfMail(pid)
  const rows = readRowsOfMail(pid).filter(
    ({ id, part_id }) => !isSyntheticPartId(part_id) && !hasCachedCopy(id),
  )
  if (!place || rows.length === 0) return undefined

  // Whoever reads one of them already has the line for himself.
  await Promise.all(rows.map(({ id }) => transferOf(id)?.ended))
  const transfer = beginTransfer(rows.map(({ id }) => id))
  // The stored size gives progress a total from the start; a mail stored without one counts as 0.
  transfer.total = Number(db.prepare<[number]>('SELECT size FROM mails WHERE pid = ?').pluck().get(pid))
  let message: Buffer | undefined
  try {
    await visitOnServer(
      [place],
      '[Whole mail]',
      async (_, { client, uid }) => {
        message = await downloadMessage(client, uid, transfer)
      },
      () => transfer,
    )
    if (message) await keepFiles(message, rows)
  } finally {
    // Runs after `keepFiles`, so those who wait on `ended` can look in the cache, and also after
    // an error, or they would wait forever.
    transfer.end()
  }
  return message
    ? { success: true, source: message, uidValidity: place.uid_validity ?? 0 }
    : { success: false, error: 'imap_error' }
}

async function keepFiles(message: Buffer, rows: readonly AttachmentReadRow[]): Promise<void> {
  // Asked again, because transfers that were awaited before the download may have cached some of
  // these files.
  for (const row of rows.filter(({ id }) => !hasCachedCopy(id))) {
    const part = await partOfLocalMail(message, row)
    if (part && part.buf.length <= PREFETCH_MAX_FILE_BYTES) await cacheFile(row.id, part.buf, part.charset)
  }
}
