/*
 * Opens, copies and saves the files of a mail, names their type and icon, and words the warnings
 * about risky ones. Opening, copying and saving all hand their pending call to `showingProgress`,
 * which races it against the user's cancel and shows a notice if it takes long. The result then
 * picks the closing notice, and undefined means that the user gave up, so nothing more is said.
 * `riskText` words both the warning for a file name and the question that the main process asks
 * before opening.
 */
import { File, FileArchive, FileImage, FileSpreadsheet, FileText, type IconNode } from 'lucide'
import { onScopeDispose } from 'vue'
import type {
  BulkSaveResult,
  FileId,
  OpenQuestion,
  SaveMode,
  SaveResult,
  TransferProgress,
} from '#main/attachments/channels.ts'
import { previewKindOf } from '#main/attachments/shared/previewKind.ts'
import { classifyAttachmentRisk, type RiskKind } from '#main/mime/shared/AttachmentRisk.ts'
import { confirmDanger } from '#pages/composables/useConfirm.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

/**
 * The first match wins, so the order counts: "text/csv" must meet the spreadsheet row before the
 * one for `text/`, and an Office type that contains both "spreadsheet" and "document" gets the
 * spreadsheet icon too.
 */
const ICONS: [RegExp, IconNode][] = [
  [/^image\//, FileImage],
  [/spreadsheet|excel|csv/, FileSpreadsheet],
  [/zip|compressed|tar/, FileArchive],
  [/^text\/|pdf|word|document/, FileText],
]

/** "PDF" for "application/pdf". */
export function fileType({ filename, mime_type }: { filename: string; mime_type: string | null }): string {
  // Digits alone don't count as an extension: "scan.2024" falls back to the part of the MIME type
  // behind the slash, while "song.mp3" gives "MP3". Without either, the result is empty.
  const [, extension] = /\.(?!\d+$)(\w{1,5})$/.exec(filename) ?? []
  return (extension ?? mime_type?.split('/').at(-1) ?? '').toUpperCase()
}

export function fileIcon(mimeType: string | null): IconNode {
  return ICONS.find(([pattern]) => pattern.test(mimeType ?? ''))?.[1] ?? File
}

export function describeProgress({ received, total, isCutOff }: TransferProgress): string {
  // Stays at 99 even when all bytes are in, since the work itself may still be running: 1000 of
  // 1000 gives 99. An unknown total of 0 gives 0 instead of a division by zero.
  const percent = total > 0 ? Math.min(99, Math.floor((100 * received) / total)) : 0
  return t(isCutOff ? 'reading.files.cutOff' : 'toastContainer.update.downloading', { percent })
}

/** A file inside an attached mail comes with that mail. */
const transferOf = (id: FileId) => Number.parseInt(String(id), 10)
export const isProgressOf = ({ ids }: TransferProgress, files: readonly FileId[]): boolean =>
  files.some(id => ids.includes(transferOf(id)))

export function stopTransfers(ids: readonly FileId[]): void {
  void window.channelAPI.invoke('attachment:stop-transfers', ids.map(transferOf))
}

/** A download that takes longer is shown, and can be ended. */
const PATIENCE_MS = 1_000

/** Undefined once the user does not want to wait any longer. */
async function showingProgress<Result>(
  ids: readonly FileId[],
  work: Promise<Result>,
): Promise<Result | undefined> {
  const toast = useToast()
  // Resolved by the cancel button alone. It lets the race below end with undefined while `work` is
  // still pending.
  const { promise: stopped, resolve: stop } = Promise.withResolvers<undefined>()
  let message = ''
  let shown: number | undefined
  const show = () => {
    const callback = () => {
      // Comes before the transfers are stopped, so that the race is already decided when `work`
      // fails because of that, and no error is shown for what the user wanted.
      stop(undefined)
      stopTransfers(ids)
    }
    shown = toast.add({
      type: 'info',
      message,
      timeoutMs: 0,
      action: { label: t('common.cancel'), callback },
    })
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const unfollow = window.channelAPI.on('attachment:progress', progress => {
    if (!isProgressOf(progress, ids)) return
    message = describeProgress(progress)
    // Counts from the first progress report, not from the start of the work. The timer id stays
    // set after it has fired, so later reports change the text but never add a second notice.
    timer ??= setTimeout(show, PATIENCE_MS)
    if (shown) toast.update(shown, { message })
  })
  try {
    return await Promise.race([work, stopped])
  } finally {
    // Runs after success, cancel and rejection alike. Without clearing the timer, a notice could
    // still appear for work that is over, and nothing would remove it.
    unfollow()
    clearTimeout(timer)
    if (shown) toast.remove(shown)
  }
}

/** Each of these tells the user how it went. */

/** `preview` shows it in the app. */
export function viewFile<File extends { id: FileId; filename: string; mime_type?: string | null }>(
  file: File,
  preview: (file: File) => void,
): void {
  if (previewKindOf(file) === 'none') void openAttachment(file.id)
  else preview(file)
}

export async function openAttachment(id: FileId, { quickLook = false } = {}): Promise<void> {
  const { quickLookAttachment, openAttachmentWithDefaultApp } = window.attachmentAPI
  const opening = quickLook ? quickLookAttachment(id) : openAttachmentWithDefaultApp(id)
  const result = await showingProgress([id], opening)
  if (result?.status === 'error') tellFailed(t('reading.files.openFailed'))
}

function tellFailed(message: string): void {
  // Being offline is the likelier cause then, so the notice says that instead of `message`.
  if (useOnlineState().isOnline.value) useToast().error(message)
  else
    useToast().add({
      type: 'error',
      title: t('reading.files.notLoaded'),
      message: t('reading.files.notLoadedHelp'),
    })
}

export async function copyAttachment(id: FileId): Promise<void> {
  const result = await showingProgress([id], window.attachmentAPI.copyAttachmentToClipboard(id))
  if (result?.status === 'ok')
    useToast().success(t(result.copiedAs === 'path' ? 'reading.files.copiedPath' : 'reading.files.copied'))
  else if (result?.status === 'error') tellFailed(t('reading.files.copyFailed'))
}

export async function saveAttachments(ids: FileId[], mode: SaveMode = 'ask'): Promise<void> {
  const { saveAttachmentToPath, saveAttachmentsToPathBulk } = window.attachmentAPI
  const saving: Promise<SaveResult | BulkSaveResult> =
    ids.length === 1 ? saveAttachmentToPath(ids[0]!, mode) : saveAttachmentsToPathBulk(ids, mode)
  const result = await showingProgress(ids, saving)
  // Either the wait was cancelled or the save itself was: both end without a notice.
  if (!result || result.status === 'canceled') return
  if (result.status === 'error') return void useToast().error(t('reading.files.saveFailed'))
  const { savedCount: count, savedName: name = '', dir } = result
  const folder = folderName(dir)
  // With 3 of 5 files saved, the user gets a warning with both numbers instead of a success.
  if (count < ids.length)
    useToast().warning(t('reading.files.savedSome', { count, total: ids.length, folder }))
  else tellSaved(dir, count === 1 ? { name } : { count })
}

/** A whole path would fill the notice, whose button opens the folder anyway. */
const folderName = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path

export function tellSaved(folder: string, saved: { name: string } | { count: number }): void {
  const place = { folder: folderName(folder) }
  const message =
    'name' in saved
      ? t('reading.files.savedOne', { ...saved, ...place })
      : t('reading.files.savedMany', { ...saved, ...place })
  // Takes the whole path, as the short name in the message would not be enough to find the folder.
  const callback = () => void window.channelAPI.invoke('open-save-folder', folder)
  useToast().add({ type: 'success', message, action: { label: t('reading.files.openFolder'), callback } })
}

/** What a file of that kind may do. */
const riskText = (kind: RiskKind, ext: string, maskedAs = '') =>
  `${t(`reading.files.risk.${kind}`, { ext, maskedAs })} ${t('reading.files.risk.advice')}`

/** Empty for a file that is safe to open by its name. */
export function warningFor(file: { filename: string; mime_type?: string | null }): string {
  const verdict = classifyAttachmentRisk(file.filename, file.mime_type)
  return verdict.risky ? riskText(verdict.kind, verdict.ext, verdict.maskedAs) : ''
}

/** Answers the main process's question before a file that may run is opened; once for each window. */
export function useRiskyFileQuestion(): void {
  const ask = async ({ requestId, filename, ext, kind, maskedAs }: OpenQuestion) => {
    const accepted = await confirmDanger(
      t('reading.files.risk.title', { filename }),
      riskText(kind, ext, maskedAs),
      t('reading.files.risk.open'),
    )
    // A refusal is sent as well, and `requestId` tells which question it answers.
    await window.attachmentAPI.confirmOpen(accepted, requestId)
  }
  // Registers the listener at once and hands its remover to the scope, so this has to be called
  // while a component or effect scope is being set up.
  onScopeDispose(window.attachmentAPI.onOpenConfirmRequest(ask))
}
