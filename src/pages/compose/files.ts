import { computed, ref } from 'vue'
import type { DraftAdoption, ResizePreset } from '#main/compose/channels.ts'
import { formatByteSize } from '#main/foundation/format/ByteSize.ts'
import { sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import { cidKey } from '#main/mime/shared/cidImages.ts'
import { sendingSettings } from '#main/sending/settings.ts'
import { attachmentLimitBytes } from '#main/sending/shared/attachmentLimit.ts'
import { base64Of } from '#pages/composables/base64Of.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { formatLocale } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { type AttachedFile, mail, origin, type StoredFile } from './composition.ts'

const PART_BYTES = 384 * 1024

/** Files are on their way; the mail must not leave without them. */
export const pendingFileWork = ref(0)
let lastWork: Promise<unknown> = Promise.resolve()
/** Null when all files of the mail are attached. */
export const comingFiles = (): Promise<unknown> | null => (pendingFileWork.value > 0 ? lastWork : null)
/** The mail whose files are still on their way into this one. */
export let comingFilesOf: number | null = null
/** Every file that was ever attached; the main process knows which of them are temporary. */
export const usedPaths = new Set<string>()

const byteUnits = () => window.channelAPI.byteUnits ?? 'gnome'
/** Of the files and the pictures in the text together. */
export const attachmentLimit = () =>
  attachmentLimitBytes(useSetting(sendingSettings.maxAttachmentSizeMB).value, byteUnits())
export const sizeText = (bytes: number): string => formatByteSize(bytes, formatLocale(), byteUnits())
const tooLarge = (size: number) =>
  t('compose.send_.attachmentLimitExceeded', { size: sizeText(size), limit: sizeText(attachmentLimit()) })

export const sizeProblem = computed(() => {
  const total = mail.files.reduce((sum, { size }) => sum + size, 0)
  return total > attachmentLimit() ? tooLarge(total) : ''
})

export const isResizable = ({ filename }: AttachedFile): boolean => /\.(jpe?g|png)$/i.test(filename)

export function attach(files: readonly StoredFile[]): void {
  for (const { filePath, filename, size } of files) {
    usedPaths.add(filePath)
    mail.files.push({ filePath, filename, size, clientId: crypto.randomUUID() })
  }
}

export const pickFiles = async (): Promise<void> => attach(await window.windowAPI.chooseFiles())

export function attachDropped(files: readonly File[]): Promise<void> {
  return whileWorking(async () => {
    for (const file of files) {
      const stored = await storedFileOf(file).catch(() => null)
      if (stored) attach([stored])
      else
        useToast().error(
          file.size > attachmentLimit()
            ? tooLarge(file.size)
            : t('compose.files.unreadable', { name: file.name }),
        )
    }
  })
}

async function storedFileOf(file: File): Promise<StoredFile | undefined> {
  const { name, size } = file
  // A folder is dropped like a file, but cannot be read.
  await file.slice(0, 1).arrayBuffer()
  const filePath = await window.windowAPI.getPathForFile(file)
  if (filePath) return { filePath, filename: name, size }
  if (size > attachmentLimit()) return undefined
  // In parts, since all at once would hold every window.
  let stored: StoredFile | undefined
  for (let at = 0; at === 0 || at < size; at += PART_BYTES) {
    const base64Content = await base64Of(file.slice(at, at + PART_BYTES))
    const part = { name, size, base64Content, continues: stored?.filePath }
    stored = (await window.windowAPI.saveDroppedFiles([part]))[0]
    if (!stored) return undefined
  }
  return stored
}

const nameAndSize = ({ filename, size }: { filename: string; size: number }) => `${size} ${filename}`

/** Without the pictures that stand in its text. Tells the user when some cannot be had. */
export function attachFilesOfMail(
  pid: number,
  embeddedCids: string[] | Promise<string[]>,
  attached: () => void,
): Promise<void> {
  comingFilesOf = pid
  const inDraft = new Set(mail.files.map(nameAndSize))
  return whileWorking(async () => {
    // An encrypted mail has no files until its text was read.
    const embedded = await Promise.resolve(embeddedCids).catch((): string[] => [])
    const exported = await window.attachmentAPI.exportMailAttachmentsToTemp(pid).catch(() => null)
    const files = exported?.files ?? []
    for (const { filePath } of files) usedPaths.add(filePath)
    if (exported?.status !== 'ok' && exported?.status !== 'none')
      useToast().add({ type: 'warning', message: t('compose.files.notAllForwarded'), timeoutMs: 0 })
    // The user may have attached some by hand meanwhile. A draft that came with some has all that are wanted.
    const present = new Set(mail.files.map(nameAndSize))
    const isChosen = files.some(file => inDraft.has(nameAndSize(file)))
    const missing = isChosen ? [] : files.filter(file => !present.has(nameAndSize(file)))
    attach(missing.filter(({ cid }) => !cid || !embedded.includes(cidKey(cid))))
    // Where none could be had, the draft is the only one that remembers them.
    if (exported && exported.status !== 'failed') comingFilesOf = null
    attached()
  })
}

export function removeFile(index: number): void {
  const [file] = mail.files.splice(index, 1)
  const message = t('compose.files.removed', { name: sanitizeDisplayFilename(file!.filename) })
  const callback = () => void mail.files.splice(index, 0, file!)
  useToast().add({ type: 'info', message, action: { label: t('mailCommands.undo'), callback } })
}

export async function openFile({ filePath, filename }: AttachedFile): Promise<void> {
  const { status } = await window.windowAPI.openComposeFile({ filePath, filename })
  if (status === 'error') useToast().error(t('reading.files.openFailed'))
}

/** Always from the originals, so that going back up loses nothing. */
export function resizePictures(preset: ResizePreset): Promise<void> {
  return whileWorking(async () => {
    for (const file of mail.files.filter(isResizable)) {
      const { filePath, filename, size } = file.resized?.original ?? file
      const original = { filePath, filename, size }
      const sealed = Boolean(origin.value.protection)
      const [copy] =
        preset === 'original' ? [] : await window.windowAPI.resizeComposeImages([original], preset, sealed)
      if (!copy && preset !== 'original') {
        // The original may be gone: what stands in for it stays.
        useToast().error(t('compose.files.notResized', { name: filename }))
        continue
      }
      if (copy) usedPaths.add(copy.filePath)
      if (copy && copy.size < size)
        Object.assign(file, {
          filePath: copy.filePath,
          filename: copy.filename,
          size: copy.size,
          resized: { preset, original },
        })
      else Object.assign(file, original, { resized: undefined })
    }
  })
}

/** An entry that names another file by now keeps it. */
export function adoptStoredFiles(adopted: readonly DraftAdoption[]): void {
  for (const { clientId, sentPath, filePath } of adopted) {
    const file = mail.files.find(one => one.clientId === clientId && one.filePath === sentPath)
    if (!file) continue
    file.filePath = filePath
    usedPaths.add(filePath)
  }
}

export function releaseTemporaryFiles(): void {
  if (usedPaths.size > 0) void window.windowAPI.cleanupComposeTempFiles([...usedPaths])
}

function whileWorking(work: () => Promise<void>): Promise<void> {
  pendingFileWork.value++
  const working = work().finally(() => pendingFileWork.value--)
  lastWork = Promise.allSettled([lastWork, working])
  return working
}
