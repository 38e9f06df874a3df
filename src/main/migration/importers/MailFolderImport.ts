import { MAX_MAIL_BYTES, type MboxMessage, readMboxFile } from '#main/backup/mailFiles/MboxReader.ts'
import { readMboxStatus } from '#main/backup/mailFiles/MboxStatus.ts'
import { throttledProgress } from '#main/backup/mailImport/ImportProgress.ts'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { readBoundedFile } from '#main/foundation/boundedFile.ts'
import { guarded } from '#main/foundation/failures.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { refreshMailboxCountersBackground } from '#main/localCopy/folders/mailboxCounters.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { assignImportedTagsToPid, importedTagsOf, type ThunderbirdTagList } from '#main/tags/MboxTags.ts'
import type { MailFolderSource, ParsedMailFolder } from '../importModel.ts'
import type { MailFolderImportResult, MailImportProgress } from '../importResults.ts'
import { mailFolderTargetLevels } from '../mapping/RuleFolderTarget.ts'
import { maildirFiles } from '../thunderbird/ThunderbirdMailFolders.ts'
import { readThunderbirdTagList } from '../thunderbird/ThunderbirdTagList.ts'

const COUNTER_OF = {
  imported: 'imported',
  duplicate: 'duplicates',
  deleted: 'deleted',
  failed: 'failed',
} as const

interface Run {
  signal: AbortSignal
  tagList: ThunderbirdTagList
  /** `bytes` is how far into the folder the import is. */
  report(bytes: number, handled: number): void
}

let mailImportAbort: AbortController | null = null

/** The mail in hand is still filed, and what came in stays. False when no import runs. */
export function cancelMailImport(): boolean {
  mailImportAbort?.abort()
  return mailImportAbort !== null
}

/** Reads the folders into Local Folders, each to the same place of the tree. */
export async function importMailFolders(
  folders: ParsedMailFolder[],
  profilePath: string,
  onProgress: (progress: MailImportProgress) => void,
): Promise<MailFolderImportResult[]> {
  const abort = new AbortController()
  mailImportAbort = abort
  const progress = throttledProgress(onProgress)
  const tagList = readThunderbirdTagList([profilePath])
  const totals = {
    foldersTotal: folders.length,
    bytesTotal: folders.reduce((sum, { bytes }) => sum + bytes, 0),
  }
  const results: MailFolderImportResult[] = []
  let [processed, bytesBefore] = [0, 0]
  try {
    for (const [foldersDone, sourceFolder] of folders.entries()) {
      const targetLevels = mailFolderTargetLevels(sourceFolder)
      const result = {
        success: false,
        sourceFolder,
        targetLevels,
        imported: 0,
        duplicates: 0,
        deleted: 0,
        failed: 0,
      }
      const report = (bytes: number, handled: number) => {
        processed += handled
        progress.update({
          ...totals,
          targetLevels,
          foldersDone,
          processed,
          bytesDone: bytesBefore + Math.min(bytes, sourceFolder.bytes),
        })
      }
      results.push(
        abort.signal.aborted
          ? { ...result, canceled: true }
          : await importFolder(result, { signal: abort.signal, tagList, report }),
      )
      bytesBefore += sourceFolder.bytes
    }
    return results
  } finally {
    progress.flush()
    if (mailImportAbort === abort) mailImportAbort = null
  }
}

async function importFolder(result: MailFolderImportResult, run: Run): Promise<MailFolderImportResult> {
  const notMade = '[Migration] No local folder for the mails of a folder:'
  const source = result.sourceFolder.rawData?.source
  const target = source && guarded(notMade, () => ensureLocalMailboxPath(result.targetLevels))
  if (!source || !target?.ok) {
    console.warn(notMade, target ?? 'the folder has no file to read')
    return { ...result, error: 'not-created' }
  }
  broadcast('refresh-all-mail-data-from-db')
  run.report(0, 0)
  try {
    for await (const message of messagesOf(source)) {
      if (run.signal.aborted) {
        result.canceled = true
        break
      }
      const file = () => fileMessage(message, target, run.tagList)
      const outcome = await guarded(
        '[Migration] A mail of a local folder could not be imported:',
        file,
        'failed' as const,
      )
      result[COUNTER_OF[outcome]]++
      run.report(message.endOffset, 1)
    }
  } catch (error) {
    console.error('[Migration] A local folder could not be read to its end:', error)
    result.error = 'unreadable'
  }
  if (result.imported > 0) refreshMailboxCountersBackground(target.accountId, [target.path])
  return { ...result, success: !result.error && !result.canceled && result.failed === 0 }
}

async function fileMessage(
  { raw, separatorDate }: MboxMessage,
  target: { accountId: number; path: string },
  tagList: ThunderbirdTagList,
) {
  const state = readMboxStatus(raw)
  if (state?.deleted) return 'deleted'
  const tags = await importedTagsOf(state?.keywords, tagList)
  return importRawMessageToLocalFolder(raw, target.accountId, target.path, state?.flags, {
    fallbackDate: separatorDate,
    onImported: pid => assignImportedTagsToPid(pid, tags),
  })
}

async function* messagesOf({ format, filePath }: MailFolderSource): AsyncGenerator<MboxMessage> {
  if (format === 'mbox') return yield* readMboxFile(filePath, { separators: 'thunderbird' })
  let endOffset = 0
  for (const file of maildirFiles(filePath)) {
    // A file that cannot be read counts as a failed mail, so that the user hears of it.
    const raw = await readBoundedFile(file, MAX_MAIL_BYTES).catch(() => Buffer.alloc(0))
    endOffset += raw.length
    yield { raw, endOffset }
  }
}
