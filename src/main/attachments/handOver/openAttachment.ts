import { chmod } from 'node:fs/promises'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { decodeAttachmentText } from '#main/mime/content/CharsetDecode.ts'
import { isAppLocked } from '#main/security/AppLockMain.ts'
import { clipboard } from '#platform/clipboard.ts'
import { opener } from '#platform/opener.ts'
import type { Page } from '#platform/types.ts'
import type { CopiedAs, CopyResult, FileId, NotDone, OpenResult } from '../channels.ts'
import { applyQuarantineFlag } from '../FileQuarantine.ts'
import { writePreviewFile } from '../PreviewFiles.ts'
import { copyImageToClipboard } from '../pictures/BoundedImageDecode.ts'
import { type AttachmentBytes, describeFile, readAttachmentBytes } from '../reading/attachmentBytes.ts'
import { mimeTypeOnly } from '../rows/partClassification.ts'
import { readStoredFile } from '../stores/OutgoingStores.ts'
import { ensureRiskyAttachmentOpenAllowed } from './AttachmentOpenConfirm.ts'

// Another program always gets a fresh copy: the cached file may be sealed, and the program could write into it.

type HandOver = { status: 'ok'; filePath: string; read: AttachmentBytes } | NotDone

async function handOverFile(id: FileId, caller: string): Promise<HandOver> {
  const read = await readAttachmentBytes(id, { caller })
  if (read.kind === 'not-found') return { status: 'error', missingIds: [id] }
  if (read.kind !== 'bytes') return { status: 'error' }
  // A download may take long, and whoever sits there after a lock would see the file.
  if (isAppLocked()) return { status: 'canceled' }
  const sealed = read.source === 'encrypted'
  const filePath = await writePreviewFile({
    sealed,
    attachmentId: read.row.id,
    filename: read.row.filename,
    bytes: read.buf,
  })
  await applyQuarantineFlag(filePath)
  return { status: 'ok', filePath, read }
}

/** The question comes before any byte is read, so a "no" saves the download. */
async function openAfterQuestion(
  id: FileId,
  page: Page | null,
  open: (file: string) => Promise<void>,
): Promise<OpenResult> {
  const row = await describeFile(id)
  if (row && !(await ensureRiskyAttachmentOpenAllowed(row, page))) return { status: 'canceled' }
  const file = await handOverFile(id, 'openAttachment')
  if (file.status !== 'ok') return file
  if (!(await ensureRiskyAttachmentOpenAllowed(file.read.row, page, file.read.buf)))
    return { status: 'canceled' }
  await openReadOnly(file.filePath, open)
  return { status: 'ok', filePath: file.filePath }
}

/** Its program then asks for another place to save it. */
async function openReadOnly(copy: string, open: (file: string) => Promise<void>): Promise<void> {
  await chmod(copy, 0o400)
  await open(copy)
}

/** A file of a mail that is being written. */
export function openOutgoingFile(file: string, filename: string, page: Page | null): Promise<OpenResult> {
  return orError('openOutgoingFile', async () => {
    const row = { id: 0, filename, mime_type: null }
    const bytes = await readStoredFile(file)
    const mayOpen =
      (await ensureRiskyAttachmentOpenAllowed(row, page)) &&
      (await ensureRiskyAttachmentOpenAllowed(row, page, bytes))
    if (!mayOpen) return { status: 'canceled' }
    // The mail may leave encrypted.
    const filePath = await writePreviewFile({ sealed: true, attachmentId: row.id, filename, bytes })
    await openReadOnly(filePath, openWithSystem)
    return { status: 'ok', filePath }
  })
}

/** Rejects when no program takes the file. */
export async function openWithSystem(file: string): Promise<void> {
  const problem = await opener.openPath(file)
  if (problem) throw new Error(problem)
}

/** `page` is where the user acted; it shows the question about a risky file. Never rejects, like the next two. */
export function openAttachmentWithDefaultApp(id: FileId, page: Page | null): Promise<OpenResult> {
  return orError('openAttachmentWithDefaultApp', () => openAfterQuestion(id, page, openWithSystem))
}

/** Asks like an open: the panel loads what a page or link file points at, and opens the file with one click. */
export async function openAttachmentWithQuickLook(id: FileId, page: Page | null): Promise<OpenResult> {
  if (process.platform !== 'darwin') return { status: 'error' }
  return orError('openAttachmentWithQuickLook', () => openAfterQuestion(id, page, opener.quickLook))
}

export function copyAttachmentToClipboard(id: FileId): Promise<CopyResult> {
  return orError('copyAttachmentToClipboard', async () => {
    const file = await handOverFile(id, 'copyAttachmentToClipboard')
    if (file.status !== 'ok') return file
    return { status: 'ok', filePath: file.filePath, copiedAs: await putOnClipboard(file.filePath, file.read) }
  })
}

async function putOnClipboard(filePath: string, { row, buf, charset }: AttachmentBytes): Promise<CopiedAs> {
  try {
    await clipboard.writeFile(filePath)
    return 'file'
  } catch (error) {
    console.warn('file item clipboard failed, fallback to content-type copy:', errorMessage(error))
  }
  const type = mimeTypeOnly(row.mime_type)
  if (type.startsWith('image/') && (await copyImageToClipboard(buf).catch(() => false))) return 'image'
  const isText = type.startsWith('text/')
  await clipboard.writeText(isText ? decodeAttachmentText(buf, charset) : filePath)
  return isText ? 'text' : 'path'
}

export function orError<Result>(
  caller: string,
  work: () => Promise<Result>,
): Promise<Result | { status: 'error' }> {
  return guarded(`${caller} error:`, work, { status: 'error' } as const)
}
