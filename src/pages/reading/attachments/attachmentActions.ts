import { File, FileArchive, FileImage, FileSpreadsheet, FileText, type IconNode } from 'lucide'
import { onScopeDispose } from 'vue'
import type { OpenQuestion, SaveMode } from '#main/attachments/channels.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

const ICONS: [RegExp, IconNode][] = [
  [/^image\//, FileImage],
  [/spreadsheet|excel|csv/, FileSpreadsheet],
  [/zip|compressed|tar/, FileArchive],
  [/^text\/|pdf|word|document/, FileText],
]

export function fileIcon(mimeType: string | null): IconNode {
  return ICONS.find(([pattern]) => pattern.test(mimeType ?? ''))?.[1] ?? File
}

/** Each of these tells the user how it went. */

export async function openAttachment(id: number, { quickLook = false } = {}): Promise<void> {
  const { quickLookAttachment, openAttachmentWithDefaultApp } = window.attachmentAPI
  const { status } = await (quickLook ? quickLookAttachment(id) : openAttachmentWithDefaultApp(id))
  if (status === 'error') useToast().error(t('reading.files.openFailed'))
}

export async function copyAttachment(id: number): Promise<void> {
  const result = await window.attachmentAPI.copyAttachmentToClipboard(id)
  if (result.status === 'ok')
    useToast().success(t(result.copiedAs === 'path' ? 'reading.files.copiedPath' : 'reading.files.copied'))
  else if (result.status === 'error') useToast().error(t('reading.files.copyFailed'))
}

export async function saveAttachments(ids: number[], mode: SaveMode = 'ask'): Promise<void> {
  const { saveAttachmentToPath, saveAttachmentsToPathBulk } = window.attachmentAPI
  const result = await (ids.length === 1
    ? saveAttachmentToPath(ids[0]!, mode)
    : saveAttachmentsToPathBulk(ids, mode))
  if (result.status === 'canceled') return
  if (result.status === 'error') return void useToast().error(t('reading.files.saveFailed'))
  const { savedCount: count, savedName: name = '', dir } = result
  const folder = folderName(dir)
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
  const callback = () => void window.channelAPI.invoke('open-save-folder', folder)
  useToast().add({ type: 'success', message, action: { label: t('reading.files.openFolder'), callback } })
}

/** Answers the main process's question before a file that may run is opened; once for each window. */
export function useRiskyFileQuestion(): void {
  const ask = async ({ requestId, filename, ext, kind, maskedAs = '' }: OpenQuestion) => {
    const accepted = await useConfirm().confirm({
      title: t('reading.files.risk.title', { filename }),
      message: `${t(`reading.files.risk.${kind}`, { ext, maskedAs })} ${t('reading.files.risk.advice')}`,
      confirmLabel: t('reading.files.risk.open'),
      variant: 'danger',
    })
    await window.attachmentAPI.confirmOpen(accepted, requestId)
  }
  onScopeDispose(window.attachmentAPI.onOpenConfirmRequest(ask))
}
