/*
 * Maps the attachment requests of a page to the functions that do the work. Ids for opening,
 * copying, saving and prefetching are checked here first, since types don't bind what a page
 * sends. Failures of most file requests become plain values through `guarded` and `orError`, so
 * that the page gets an answer in a known shape. Saving has two steps here: resolve the
 * destination, then write and report what was saved, failed or is missing.
 */
import { basename } from 'node:path'
import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { AttachmentExport, BulkSaveResult, FileId, SaveMode, SaveResult } from './channels.ts'
import { answerOpenQuestion } from './handOver/AttachmentOpenConfirm.ts'
import {
  copyAttachmentToClipboard,
  openAttachmentWithDefaultApp,
  openAttachmentWithQuickLook,
  orError,
} from './handOver/openAttachment.ts'
import { resolveSaveDestination } from './handOver/SaveDestination.ts'
import {
  exportMailAttachmentsToTemp,
  saveAttachmentsToPathBulk,
  saveAttachmentToPath,
  savedOne,
} from './handOver/saveAttachments.ts'
import { getInlineImagesForMail } from './pictures/inlineImageRows.ts'
import { copyMailBodyImage, saveMailBodyImage } from './pictures/MailBodyImage.ts'
import { getAttachmentPreview, getAttachmentText } from './reading/attachmentPreviews.ts'
import { getFirstIcsText, openIcsText } from './reading/invitationFiles.ts'
import { prefetchAttachmentsToCache } from './reading/prefetch.ts'
import { missingAttachmentIds } from './reading/readRows.ts'
import { stopTransfers } from './reading/transfers.ts'
import { countAttachments, getAttachmentsForMailPid, listAttachmentsPaged } from './rows/attachmentLists.ts'
import { handleExpandTnefMail } from './rows/expandStoredMail.ts'
import { clearCache, evictIfNeeded, getCacheStats } from './stores/AttachmentCache.ts'

// A file that can't be had is null, or the status "error"; a list that can't be read throws.

const REFUSED = { status: 'error' } as const

/**
 * Checks the id before it resolves a destination, and passes on any outcome of that step other
 * than `ok`. If nothing was saved, `missingIds` tells a vanished row from a file that can't be had
 * now. A nested id isn't a row id, so for it that list is asked for with no ids.
 */
async function saveOne(id: FileId, mode: SaveMode): Promise<SaveResult> {
  if (!isFileId(id)) return REFUSED
  const destination = await resolveSaveDestination(mode)
  if (destination.status !== 'ok') return destination
  const file = await saveAttachmentToPath(id, destination.dir)
  return file
    ? savedOne(file, destination.dir)
    : { status: 'error', missingIds: missingAttachmentIds(rowIdsIn([id])) }
}

/**
 * One malformed id refuses the whole list, unlike `rowIdsIn`, which drops it: a user who saves
 * files should not get fewer without being told.
 */
async function saveSeveral(ids: FileId[], mode: SaveMode): Promise<BulkSaveResult> {
  if (!Array.isArray(ids) || ids.length === 0 || !ids.every(isFileId)) return REFUSED
  const destination = await resolveSaveDestination(mode)
  if (destination.status !== 'ok') return destination
  const { savedPaths, ...unsaved } = await saveAttachmentsToPathBulk(ids, destination.dir)
  // Two values are enough to tell none, one and several apart.
  const [file, other] = savedPaths.values()
  if (!file) return { status: 'error', missingIds: unsaved.missingIds }
  // With one file the page can name it: `/x/a.pdf` gives `a.pdf`. With several there is no single
  // name to show.
  const savedName = other ? undefined : basename(file)
  // Spreading undefined adds nothing, so without a name the key `savedName` is absent and not
  // merely undefined.
  return { ...destination, savedCount: savedPaths.size, ...(savedName && { savedName }), ...unsaved }
}

/**
 * Turns down 0, negative numbers, fractions, NaN and digits in a string.
 */
function isRowId(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0
}

/**
 * A file inside an attached mail has a string id: the row id, then one or more steps. `12/2/1`
 * passes, while `12`, `12/` and `12//1` don't.
 */
function isFileId(value: unknown): value is FileId {
  return isRowId(value) || (typeof value === 'string' && /^\d+(?:\/[^/]+)+$/.test(value))
}

/**
 * Gives an empty list for anything but an array, and drops what is no row id: `[3, 3, '4', 0]`
 * becomes `[3]`.
 */
function rowIdsIn(list: unknown): number[] {
  return Array.isArray(list) ? [...new Set(list.filter(isRowId))] : []
}

/**
 * `satisfies` checks the handlers against the request types but keeps each one's own signature for
 * direct callers.
 */
export const attachmentRequests = {
  'get-attachments-for-mailpid': (_event, pid) => getAttachmentsForMailPid(pid),
  'attachments:list-paged': (_event, request) => listAttachmentsPaged(request ?? {}),
  'attachments:count': (_event, conditions) => countAttachments(conditions ?? {}),
  'attachments:missing': (_event, ids) => missingAttachmentIds(rowIdsIn(ids)),

  'calendar:get-first-ics-text': (_event, pid) =>
    guarded('getFirstIcsText failed:', () => getFirstIcsText(pid), null),
  'calendar:open-ics-text': (_event, text, title, mailPid) =>
    guarded('openIcsText failed:', () => openIcsText(text, title, mailPid), null),
  'get-attachment-preview': (_event, id) =>
    guarded('getAttachmentPreview failed:', () => getAttachmentPreview(id), null),
  'get-attachment-text': (_event, id) =>
    guarded('getAttachmentText failed:', () => getAttachmentText(id), null),
  'get-inline-images-for-mail': (_event, pid, from) =>
    guarded('getInlineImagesForMail failed:', () => getInlineImagesForMail(pid, from), {
      pictures: {},
      next: null,
    }),

  'open-attachment-with-default-app': ({ page }, id) =>
    isFileId(id) ? openAttachmentWithDefaultApp(id, page) : REFUSED,
  'open-attachment-with-quick-look': ({ page }, id) =>
    isFileId(id) ? openAttachmentWithQuickLook(id, page) : REFUSED,
  'attachment:open-confirm': (_event, accepted, requestId) => ({
    handled: answerOpenQuestion(accepted, requestId),
  }),
  'copy-attachment-to-clipboard': (_event, id) => (isFileId(id) ? copyAttachmentToClipboard(id) : REFUSED),
  'save-attachment-to-path': (_event, id, mode) => orError('saveAttachmentToPath', () => saveOne(id, mode)),
  'save-attachments-to-path-bulk': (_event, ids, mode) =>
    orError('saveAttachmentsToPathBulk', () => saveSeveral(ids, mode)),
  'save-mail-body-image': (_event, url, mode) =>
    orError('saveMailBodyImage', () => saveMailBodyImage(url, mode)),
  'copy-mail-body-image': (_event, url) => orError('copyMailBodyImage', () => copyMailBodyImage(url)),

  'prefetch-attachments-to-cache': (_event, ids) =>
    guarded('[Prefetch] failed:', () => prefetchAttachmentsToCache(rowIdsIn(ids)), 0),
  'attachment:stop-transfers': (_event, ids) => stopTransfers(rowIdsIn(ids)),
  'export-mail-attachments-to-temp'(_event, pid) {
    // Has the shape of a finished export, so the page needs no second path, but its status keeps
    // it apart from a mail without files.
    const failed: AttachmentExport = { status: 'failed', files: [], expected: 0, saved: 0 }
    return guarded('exportMailAttachmentsToTemp failed:', () => exportMailAttachmentsToTemp(pid), failed)
  },

  'tnef:expand-mail': (_event, request) => handleExpandTnefMail(request?.mailPid),

  'attachment-cache:stats': () => getCacheStats(),
  async 'attachment-cache:clear'() {
    // Awaited, so `ok` is sent only after clearing has finished. An error isn't caught here and
    // goes on to the caller.
    await clearCache()
    return { ok: true }
  },
  async 'attachment-cache:evict'() {
    // `ok` says that the check has run, not that anything was removed.
    await evictIfNeeded()
    return { ok: true }
  },
} satisfies Handlers
