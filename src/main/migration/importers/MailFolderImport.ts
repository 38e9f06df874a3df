/*
 * Copies the mails of the given folders into Local Folders, one folder after the other, and
 * returns one result per folder. importMailFolders holds the totals, the abort controller and the
 * set of folders still left, and hands each fresh result to importFolder, which counts into it
 * while messagesBehind streams the mails of an mbox file or a maildir. fileMessage files a single
 * mail and notes the place reached, from which a later run resumes. A folder leaves the set only
 * when it ended without an error, a failed mail or a stop.
 */
import { MAX_MAIL_BYTES, type MboxMessage, readMboxFile } from '#main/backup/mailFiles/MboxReader.ts'
import { readMboxStatus } from '#main/backup/mailFiles/MboxStatus.ts'
import { contentImportId } from '#main/backup/mailImport/ImportDuplicates.ts'
import { throttledProgress } from '#main/backup/mailImport/ImportProgress.ts'
import { importRawMessageToLocalFolder } from '#main/backup/mailImport/LocalMailImport.ts'
import { readBoundedFile } from '#main/foundation/boundedFile.ts'
import { guarded } from '#main/foundation/failures.ts'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { refreshMailboxCountersBackground } from '#main/localCopy/folders/mailboxCounters.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { assignImportedTagsToPid, importedTagsOf, type ThunderbirdTagList } from '#main/tags/MboxTags.ts'
import type { MailFolderSource, ParsedMailFolder } from '../importModel.ts'
import type { MailFolderImportResult, MailImportProgress } from '../importResults.ts'
import { mailFolderTargetLevels } from '../mapping/RuleFolderTarget.ts'
import { maildirFiles } from '../thunderbird/ThunderbirdMailFolders.ts'
import { readThunderbirdTagList } from '../thunderbird/ThunderbirdTagList.ts'
import { noteReachedPlace, type ReachedPlace, reachedPlaceIn } from '../unfinishedImport.ts'

/**
 * The keys are the outcomes of filing one mail, the values the counters of the folder's result. An
 * outcome without an entry here would have no counter to raise.
 */
const COUNTER_OF = {
  imported: 'imported',
  duplicate: 'duplicates',
  deleted: 'deleted',
  failed: 'failed',
} as const

/** The first mails take longer than the others, and would foretell hours. */
const ESTIMATE_AFTER_MS = 10_000

interface Run {
  /** By the user, or by the end of the app. */
  isStopped(): boolean
  tagList: ThunderbirdTagList
  /** Without a message, the folder begins. */
  report(message?: MboxMessage): void
}

/**
 * Holds the controller of the import begun last, and is null again once that import has ended.
 */
let mailImportAbort: AbortController | null = null

/** The mail in hand is still filed, and what came in stays. False when no import runs. */
export function cancelMailImport(): boolean {
  mailImportAbort?.abort()
  return mailImportAbort !== null
}

/** Reads the folders into Local Folders, each to the same place of the tree. `onLeft` hears which are still to be read. */
export async function importMailFolders(
  folders: ParsedMailFolder[],
  profilePath: string,
  onProgress: (progress: MailImportProgress) => void,
  onLeft: (folderIds: string[]) => void,
): Promise<MailFolderImportResult[]> {
  const abort = new AbortController()
  mailImportAbort = abort
  // Asked anew before each folder and each mail, so a stop takes effect between two mails and
  // never within one.
  const isStopped = () => abort.signal.aborted || isLeaving()
  const progress = throttledProgress(onProgress)
  const tagList = readThunderbirdTagList([profilePath])
  const totals = {
    foldersTotal: folders.length,
    bytesTotal: folders.reduce((sum, { bytes }) => sum + bytes, 0),
  }
  const results: MailFolderImportResult[] = []
  // Failed and canceled folders stay in this set, so the caller hears of them as still to be read.
  const left = new Set(folders.map(({ id }) => id))
  const begunAt = performance.now()
  // bytesBefore adds up the sizes of the folders already passed, while bytesHandled counts only
  // bytes of mails handled in this run. The two differ when a folder resumes behind mails of an
  // earlier run.
  let [processed, bytesBefore, bytesHandled] = [0, 0, 0]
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
      const report = (message?: MboxMessage) => {
        if (message) processed++
        bytesHandled += message?.raw.length ?? 0
        // The file may have grown since its size was taken, so the offset is capped. With 1000
        // bytes before, a folder of 500 and an offset of 620, this gives 1500 and not 1620.
        const bytesDone = bytesBefore + Math.min(message?.endOffset ?? 0, sourceFolder.bytes)
        const elapsedMs = performance.now() - begunAt
        // The speed comes from the bytes handled in this run, since skipped mails would make it
        // look too fast. With 20,000 ms for 4 million bytes handled and 6 of 10 million done, the
        // remaining 4 million take another 20,000 ms. Without handled bytes the division would
        // have no divisor.
        const canEstimate = elapsedMs > ESTIMATE_AFTER_MS && bytesHandled > 0
        progress.update({
          ...totals,
          targetLevels,
          foldersDone,
          processed,
          bytesDone,
          ...(canEstimate && {
            estimatedRemainingMs: (elapsedMs / bytesHandled) * (totals.bytesTotal - bytesDone),
          }),
        })
      }
      // After a stop the loop still goes through the remaining folders, so that each gets a result
      // marked as canceled without being read.
      const outcome = isStopped()
        ? { ...result, canceled: true }
        : await importFolder(result, { isStopped, tagList, report })
      results.push(outcome)
      if (outcome.success) left.delete(sourceFolder.id)
      if (outcome.success) onLeft([...left])
      // Added whatever the outcome, so the progress moves past a folder that failed or was
      // resumed.
      bytesBefore += sourceFolder.bytes
    }
    return results
  } finally {
    progress.flush()
    // If another import has begun meanwhile, its controller must stay, or it could no longer be
    // canceled.
    if (mailImportAbort === abort) mailImportAbort = null
  }
}

async function importFolder(result: MailFolderImportResult, run: Run): Promise<MailFolderImportResult> {
  const notMade = '[Migration] No local folder for the mails of a folder:'
  const source = result.sourceFolder.rawData?.source
  const target = source && guarded(notMade, () => ensureLocalMailboxPath(result.targetLevels))
  // Without a source no local folder is asked for. Both cases end here, before any mail is read.
  if (!source || !target?.ok) {
    console.warn(notMade, target ?? 'the folder has no file to read')
    return { ...result, error: 'not-created' }
  }
  broadcast('refresh-all-mail-data-from-db')
  run.report()
  const { id } = result.sourceFolder
  const reached = reachedPlaceIn(id)
  // A noted place means that the folder held mail in an earlier run. Finding nothing behind it is
  // then a finished folder, not an unreadable one.
  let holdsMail = Boolean(reached)
  try {
    for await (const message of messagesBehind(reached, source)) {
      holdsMail = true
      // Checked only when a further mail has arrived, so a stop during the last mail still lets
      // the folder end as complete.
      if (run.isStopped()) {
        result.canceled = true
        break
      }
      // What has failed before is told by the next run, too.
      const file = () => fileMessage(message, result, run.tagList, result.failed === 0 ? id : undefined)
      // A mail that throws takes the outcome 'failed' and the loop goes on. Only an error while
      // reading the source ends the folder, in the catch below.
      const outcome = await guarded(
        '[Migration] A mail of a local folder could not be imported:',
        file,
        'failed' as const,
      )
      result[COUNTER_OF[outcome]]++
      run.report(message)
    }
    if (!holdsMail) result.error = 'unreadable'
  } catch (error) {
    console.error('[Migration] A local folder could not be read to its end:', error)
    result.error = 'unreadable'
  }
  // Also done after a stop or a read error, because the mails filed until then remain.
  if (result.imported > 0) refreshMailboxCountersBackground(target.accountId, [target.path])
  // Duplicates and deleted mails do not stand in the way of success, but a single failed mail
  // does.
  return { ...result, success: !result.error && !result.canceled && result.failed === 0 }
}

async function fileMessage(
  { raw, separatorDate, endOffset }: MboxMessage,
  { targetLevels }: MailFolderImportResult,
  tagList: ThunderbirdTagList,
  folderId?: string,
) {
  // A mail marked as deleted in the other program is counted but not filed, and returns before the
  // target folder is looked up or made.
  const state = readMboxStatus(raw)
  if (state?.deleted) return 'deleted'
  // The user may have renamed the folder since the last mail.
  const target = ensureLocalMailboxPath(targetLevels)
  if (!target.ok) return 'failed'
  // Tags and content id are awaited before the filing, because onImported is not async and needs
  // both at hand.
  const tags = await importedTagsOf(state?.keywords, tagList)
  const contentId = await contentImportId(raw)
  return importRawMessageToLocalFolder(raw, target.accountId, target.path, state?.flags, {
    fallbackDate: separatorDate,
    onImported(pid) {
      // Without a folderId the mail is filed but no place is noted. The place thus stays before
      // the first failed mail, and the next run tries that one again.
      if (folderId) noteReachedPlace({ folderId, endOffset, contentId })
      assignImportedTagsToPid(pid, tags)
    },
  })
}

/** Begins anew when the other program has written the folder in another order since. */
async function* messagesBehind(
  reached: ReachedPlace | undefined,
  source: MailFolderSource,
): AsyncGenerator<MboxMessage> {
  // With a place at offset 300, mails ending at 100 and 200 are passed over, and the one ending at
  // 300 is compared by content id. If it matches, the mails after it are yielded but not that one
  // itself.
  let isBehind = !reached
  for await (const message of messagesOf(source)) {
    if (isBehind) yield message
    else if (message.endOffset >= reached!.endOffset) {
      // The offset alone proves nothing once the file was rewritten, so the content must match
      // too. The id is computed for this one mail, not for the skipped ones.
      isBehind = (await contentImportId(message.raw)) === reached!.contentId
      if (!isBehind) break
    }
  }
  // Reached when the content differed, or when the source ended before the noted offset. The whole
  // folder is then read from its start.
  if (!isBehind) yield* messagesOf(source)
}

async function* messagesOf({ format, filePath }: MailFolderSource): AsyncGenerator<MboxMessage> {
  if (format === 'mbox') return yield* readMboxFile(filePath, { separators: 'thunderbird' })
  // A maildir has no offsets of its own, so the running sum of the file lengths serves as one. It
  // means the same place in a later run only while the files come in the same order with the same
  // sizes.
  let endOffset = 0
  for (const file of maildirFiles(filePath)) {
    // A file that cannot be read counts as a failed mail, so that the user hears of it.
    const raw = await readBoundedFile(file, MAX_MAIL_BYTES).catch(() => Buffer.alloc(0))
    endOffset += raw.length
    yield { raw, endOffset }
  }
}
