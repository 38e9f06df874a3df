/*
 * Answers a page's requests for files. The two choosing requests show the open dialog and describe
 * what was picked; 'save-dropped-files' writes base64 content to disk and answers in the same
 * shape. A file may come in parts: the first creates it, and later ones name its path in
 * `continues` and are appended. The files of one request are handled at the same time, so parts of
 * one file need separate requests, in order.
 */
import { appendFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { getAppTempDir } from '#main/attachments/AppTempDir.ts'
import { writeFileInFreshDir } from '#main/attachments/PrivateTempDir.ts'
import { isInsideDir } from '#main/attachments/stores/storeFiles.ts'
import { guarded } from '#main/foundation/failures.ts'
import { defuseDeviceName } from '#main/foundation/fileNames.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { dialogs } from '#platform/dialogs.ts'
import type { DroppedFile, FileEntry } from './channels.ts'

export const filePickerRequests = {
  'choose-files': () => choose({ title: t('mainProcess.fileDialog.chooseFiles'), multiple: true }),
  'choose-image-files': () =>
    choose({
      title: t('mainProcess.fileDialog.chooseImage'),
      filters: [{ name: 'Images', extensions: ['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'ico'] }],
    }),
  'save-dropped-files': (_event, files) =>
    guarded('save-dropped-files error:', () => Promise.all(files.map(saveDroppedFile)), []),
} satisfies Handlers

/**
 * A dialog that gives no paths leads to an empty list. One path that cannot be read rejects the
 * whole call.
 */
async function choose(options: Parameters<typeof dialogs.showOpen>[0]): Promise<FileEntry[]> {
  return Promise.all(((await dialogs.showOpen(options)) ?? []).map(describeFile))
}

async function describeFile(filePath: string): Promise<FileEntry> {
  const found = await stat(filePath)
  const ext = extname(filePath).slice(1)
  return { filePath, filename: basename(filePath), size: found.size, ext }
}

/** For a file that came into a compose window without a path on disk. */
async function saveDroppedFile({ name, base64Content, size, continues }: DroppedFile): Promise<FileEntry> {
  const bytes = Buffer.from(base64Content, 'base64')
  if (continues !== undefined) {
    // A page must not have the app write anywhere else.
    if (!isInsideDir(getAppTempDir('compose'), continues)) throw new Error('No such dropped file')
    await appendFile(continues, bytes)
    return { filePath: continues, filename: name, size, ext: extname(name).slice(1).toLowerCase() }
  }
  // 'Q1 (a).pdf' becomes 'Q1__a_.pdf'. This changes the name on disk alone; the entry keeps the
  // name as it came.
  const plain = name.replace(/[^\w.-]/g, '_')
  // An empty name, '.' and '..' cannot name a file.
  const diskName = /^\.{0,2}$/.test(plain) ? 'attachment' : defuseDeviceName(plain)
  const filePath = await writeFileInFreshDir(getAppTempDir('compose'), diskName, bytes)
  return { filePath, filename: name, size, ext: extname(name).slice(1).toLowerCase() }
}
