/*
 * Answers the page's requests to import mails from files, and runs the import itself. A request is
 * checked, turned into a stream of entries and a target, and then worked off one mail at a time;
 * each outcome raises a count in a tally, from which the result is made. An import with an ID can
 * also be canceled, reports its progress, and leaves a note in the database while it runs if it
 * reads from a path. The map of running imports ties these requests together.
 */
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { refreshMailboxCountersBackground } from '#main/localCopy/folders/mailboxCounters.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast, sendTo } from '#main/runtime/windowEvents.ts'
import { importedTagsOf } from '#main/tags/MboxTags.ts'
import { dialogs } from '#platform/dialogs.ts'
import type {
  ChosenMailFile,
  ImportPosition,
  ImportProgress,
  MailImportRequest,
  MailImportResult,
} from '../channels.ts'
import { refused } from '../fileChoice.ts'
import { throttledProgress } from './ImportProgress.ts'
import { entriesOf, entriesOfAll, type SourceEntry } from './importSources.ts'
import { type ImportTarget, localTarget, serverTarget } from './importTargets.ts'

const MAX_IMPORT_ID_LENGTH = 100
/** Holds the request while it runs. When the app ends before it, the next start offers to go on. */
const UNFINISHED_IMPORT = 'unfinished_file_import'
const FORMATS = ['eml', 'mbox', 'emlx']

interface Run {
  signal?: AbortSignal
  onProgress?(progress: ImportPosition & { processed: number }): void
}

/**
 * Also tells whether an import runs in this process, which decides what a note means.
 */
const importAborts = new Map<string, AbortController>()

/**
 * Start and cancel both shorten the ID here, so that an overlong one still finds its import.
 * Anything but a text becomes the empty ID.
 */
const importIdOf = (value: unknown) => (typeof value === 'string' ? value.slice(0, MAX_IMPORT_ID_LENGTH) : '')

export const mailImportRequests = {
  'import-mails-from-file': async ({ page }, request) => {
    const importId = importIdOf(request?.importId)
    // Without an ID there is no cancel, no progress and no note.
    if (!importId) return importMailsFromFile(request)
    const abort = new AbortController()
    importAborts.set(importId, abort)
    if (request.filePath) writeNote(UNFINISHED_IMPORT, JSON.stringify(request))
    const progress = throttledProgress<ImportProgress>(value => {
      if (!page.isDestroyed()) sendTo(page, 'import-progress', value)
    })
    const onProgress: Run['onProgress'] = value => progress.update({ ...value, importId })
    const result = await importMailsFromFile(request, { signal: abort.signal, onProgress })
    // Has to come before the result, so that the page does not miss the last value that the
    // throttle held back.
    progress.flush()
    // Goes after a failure or a cancel as well, since the import never rejects. While the app is
    // leaving, the note stays for the next start.
    if (request.filePath && !isLeaving()) writeNote(UNFINISHED_IMPORT, null)
    // A later import may have taken the same ID, and its controller must stay.
    if (importAborts.get(importId) === abort) importAborts.delete(importId)
    return result
  },
  'unfinished-file-import': () => {
    // While an import runs, the note belongs to it and is not a leftover.
    const note = importAborts.size === 0 ? readNote(UNFINISHED_IMPORT) : undefined
    return note ? JSON.parse(note) : null
  },
  'cancel-import': (_event, importId) => {
    const abort = importAborts.get(importIdOf(importId))
    abort?.abort()
    return abort !== undefined
  },
  'choose-emlx-files': chooseEmlxFiles,
} satisfies Handlers

/** A failed mail is counted and the next one follows; what came in before a cancel stays. Never rejects. */
export async function importMailsFromFile(
  request: MailImportRequest,
  run: Run = {},
): Promise<MailImportResult> {
  try {
    const { format, mailbox_path: path, filePath, fileContent, more = [] } = request
    const accountId = Number(request.mail_account_id)
    // An account ID that is no number becomes NaN, and is refused just like 0.
    if (!FORMATS.includes(format) || !accountId || !path) return refused('Missing required parameters')
    if (!filePath && !fileContent) return refused('No file path or content provided')
    // Among several files, a missing one is left to fail by itself as a single entry.
    if (filePath && more.length === 0 && !existsSync(filePath)) return refused('File not found')
    const entries = more.length > 0 ? entriesOfAll([request, ...more]) : await entriesOf(request)
    if (!entries) return refused('No .emlx files found in the selected directory')
    const target = isLocalMailAccount(accountId)
      ? localTarget(accountId, path)
      : await serverTarget(accountId, path)
    if (typeof target === 'string') return refused(target)

    const tally = await importEntries(entries, target, run)
    await target.finish?.()
    if (tally.imported > 0) {
      refreshMailboxCountersBackground(accountId, [path])
      broadcast('refresh-all-mail-data-from-db')
    }
    // The server may hold these mails although its answer did not arrive; a sync shows which ones
    // it has.
    if (tally.uncertain > 0) requestAccountSync(accountId)
    return importFileResult(tally)
  } catch (error) {
    console.error('import-mails-from-file error:', error)
    return refused(`Import failed: ${errorMessage(error)}`)
  }
}

const newTally = () => ({
  imported: 0,
  duplicate: 0,
  uncertain: 0,
  deleted: 0,
  failed: 0,
  /** Mails of a Google export whose labels do not say whether they were read. */
  takeoutUnknown: 0,
  hasTakeoutState: false,
  canceled: false,
})

type Tally = ReturnType<typeof newTally>

async function importEntries(
  entries: Iterable<SourceEntry> | AsyncIterable<SourceEntry>,
  target: ImportTarget,
  run: Run,
): Promise<Tally> {
  const tally = newTally()
  let processed = 0
  try {
    for await (const entry of entries) {
      // Asked before each mail, so the one in hand is finished and counted. An entry that was
      // fetched after the cancel is dropped uncounted.
      tally.canceled = run.signal?.aborted ?? false
      if (tally.canceled) break
      const outcome = await guarded(
        'Error importing a message:',
        () => importEntry(entry, target, tally),
        'failed' as const,
      )
      // The outcomes bear the names of the counters, so a new outcome needs a field in the tally.
      tally[outcome]++
      processed++
      run.onProgress?.({ ...entry.position, processed })
    }
  } catch (error) {
    // The source itself broke off, for example in the middle of an mbox. That adds one failure,
    // however many mails were still to come, and the earlier counts stay.
    console.error('Error reading the mbox file:', error)
    tally.failed++
  }
  return tally
}

async function importEntry(entry: SourceEntry, target: ImportTarget, tally: Tally) {
  const mail = await entry.read()
  const { deleted, keywords, takeoutStateKnown } = mail.state ?? {}
  // Noted before the deleted mails leave, since their labels also show that the export tells read
  // from unread.
  if (takeoutStateKnown) tally.hasTakeoutState = true
  if (deleted) return 'deleted'
  const outcome = await target.store(mail, await importedTagsOf(keywords))
  // Only a plain false counts; undefined means that the mail says nothing about such an export.
  // Duplicates are left out because nothing new was stored.
  if (takeoutStateKnown === false && (outcome === 'imported' || outcome === 'uncertain'))
    tally.takeoutUnknown++
  return outcome
}

function importFileResult({
  imported,
  duplicate,
  uncertain,
  deleted,
  failed,
  canceled,
  ...takeout
}: Tally): MailImportResult {
  const optional = {
    uncertainCount: uncertain,
    skippedCount: duplicate,
    deletedCount: deleted,
    // Where some mails are labelled unread, the others were read.
    takeoutUnknownCount: takeout.hasTakeoutState ? 0 : takeout.takeoutUnknown,
    canceled,
  }
  // Mails that were already there or marked as deleted count as success, so a second import of the
  // same file succeeds with 0 imported. Counts of 0 and a false canceled are left out of the
  // result.
  return {
    success: imported + duplicate + uncertain + deleted > 0,
    importedCount: imported,
    errorCount: failed,
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value)),
  }
}

/** A dialog offers either files or folders; single files the page picks by itself. */
async function chooseEmlxFiles(): Promise<ChosenMailFile[]> {
  const paths = await dialogs.showOpen({
    title: t('mainProcess.fileDialog.chooseEmlx'),
    directory: true,
    multiple: true,
  })
  // A closed dialog gives an empty list.
  return Promise.all(
    (paths ?? []).map(async filePath => {
      const found = await stat(filePath)
      return {
        filePath,
        filename: basename(filePath),
        size: found.size,
        ext: extname(filePath).slice(1),
        isDirectory: found.isDirectory(),
      }
    }),
  )
}
