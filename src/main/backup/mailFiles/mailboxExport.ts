/*
 * Writes mail folders to disk, each as one mbox file or as a directory of EML files. Both requests
 * ask for a place first and end in writeEach, which receives the mails of a folder one by one and
 * hands them to a write callback that differs by format. A folder's failure travels back as a
 * result with an error text, so a run over several folders goes on after one of them fails.
 * Progress flows the other way, from writeEach through onProgress to the windows.
 */
import { existsSync } from 'node:fs'
import { mkdir, open } from 'node:fs/promises'
import { join } from 'node:path'
import { applyQuarantineFlag, applyQuarantineFlags } from '#main/attachments/FileQuarantine.ts'
import { allowSignInRetry } from '#main/connections/AccountSignInGate.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { plainFileName, slugify } from '#main/foundation/fileNames.ts'
import { moveFileOntoStick } from '#main/foundation/moveFile.ts'
import { writeFileWithoutOverwriting } from '#main/foundation/uniqueFileName.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type {
  ExportCounts,
  ExportedFolder,
  ExportFormat,
  FoldersExportResult,
  MboxExportRequest,
  MboxExportResult,
} from '../channels.ts'
import { askWhereToSave, CANCELED, newStamp, refused } from '../fileChoice.ts'
import { withHalfFile } from '../halfFile.ts'
import { type ExportedMail, type FolderPlace, forEachMailOf } from './exportedMails.ts'
import { mboxEntry } from './MboxFormat.ts'
import { withMboxStatus } from './MboxStatus.ts'
import { NoConnectionError } from './serverFolder.ts'

const PROGRESS_EVERY = 10
const MAX_MBOX_NAME = 80
const MAX_EML_NAME = 100

type OnProgress = (written: number, inFolder: number) => void
/** With `error` the folder as a whole has failed. */
type FolderResult = ExportCounts & { error?: string }

export const exportRequests = {
  'export-mailbox-as-mbox': (_event, folder) => exportMailboxAsMbox(folder),
  'export-mailboxes': (_event, { mailboxes, format }) =>
    exportMailboxes(mailboxes, format).catch(failure('export-mailboxes error:')),
} satisfies Handlers

/**
 * Takes the log text first and returns the handler, so it serves as a catch callback and, in
 * writeEach, as a source of the error text alone.
 */
const failure = (logText: string) => (error: unknown) => {
  console.error(logText, error)
  return refused(
    error instanceof NoConnectionError
      ? 'Could not connect to mail account'
      : `Export failed: ${errorMessage(error)}`,
  )
}

export async function exportMailboxAsMbox(request: MboxExportRequest): Promise<MboxExportResult> {
  const { mailbox_id: mailboxId, mail_account_id: mailAccountId, mailbox_path: mailboxPath } = request
  if (!mailboxId || !mailAccountId || !mailboxPath) return refused('Missing required parameters')
  const mailbox = request.mailbox_name || mailboxPath
  try {
    const filePath = await askWhereToSave(
      `${plainFileName(slugify(mailbox).slice(0, MAX_MBOX_NAME), 'mailbox')}.mbox`,
      {
        title: t('mainProcess.fileDialog.exportMailboxAsMbox'),
        filters: [{ name: 'mbox', extensions: ['mbox'] }],
      },
    )
    if (!filePath) return CANCELED
    broadcast('show-toast', {
      type: 'info',
      title: '',
      message: t('mainProcess.toast.exportMboxStarted', { mailbox }),
    })
    allowSignInRetry([mailAccountId])
    const { error, ...counts } = await exportMailboxAsMboxToPath(
      { mailboxId, mailAccountId, mailboxPath },
      filePath,
    )
    // A failed export still reports how many mails were read and how many went wrong before it
    // ended.
    return error ? { ...refused(error), ...counts } : { success: true, filePath, ...counts }
  } catch (error) {
    return failure('export-mailbox-as-mbox top-level error:')(error)
  }
}

async function exportMailboxes(
  folders: ExportedFolder[],
  format: ExportFormat,
): Promise<FoldersExportResult> {
  // The declared types do not check what a window sends at runtime, so both values are tested
  // before a dialog opens.
  if (!Array.isArray(folders) || folders.length === 0) return refused('No mailboxes selected for export')
  if (format !== 'mbox' && format !== 'eml') return refused('Invalid export format')
  const params = { count: folders.length, format: format.toUpperCase() }
  const exportPath = await askWhereToSave(`Pendravell-Export-${newStamp().slice(0, 19)}`, {
    title: t(
      folders.length === 1
        ? 'mainProcess.fileDialog.exportMailboxesOne'
        : 'mainProcess.fileDialog.exportMailboxesMany',
      params,
    ),
    buttonLabel: t('mainProcess.fileDialog.exportHere'),
  })
  if (!exportPath) return CANCELED

  const totals = { totalMailCount: 0, errorCount: 0, mailboxCount: 0 }
  const report = (currentMailbox: number, mailboxName: string, written = 0, inFolder = 0) => {
    // Each folder has an equal share of the bar, whatever its size. With 50 of 200 mails written
    // in the second of four folders, (1 + 0.25) / 4 gives 31 percent. A count of 0 for the folder
    // adds 0 instead of dividing by zero.
    const percent = Math.round(
      ((currentMailbox + (inFolder && Math.min(1, written / inFolder))) / folders.length) * 100,
    )
    // The totals hold finished folders and `written` the current one, which joins the totals only
    // after its last report, so no mail is counted twice.
    const mailsProcessed = totals.totalMailCount + written
    broadcast('export-progress', {
      percent,
      currentMailbox,
      totalMailboxes: folders.length,
      mailboxName,
      mailsProcessed,
      totalMailCount: mailsProcessed,
    })
  }
  allowSignInRetry(folders.map(({ mailAccountId }) => mailAccountId))
  for (const [index, folder] of folders.entries()) {
    report(index, folder.mailboxName)
    const result = await guarded('Error exporting a mailbox:', () =>
      exportInto(exportPath, folder, format, (...counts) => report(index, folder.mailboxName, ...counts)),
    )
    // A folder that failed adds nothing to the totals, not even the mails it had written, and the
    // next one is tried.
    if (!result || result.error) continue
    totals.totalMailCount += result.mailCount
    totals.errorCount += result.errorCount
    totals.mailboxCount++
  }
  report(folders.length, '')
  // One completed folder is enough for success, even if some of its mails were counted as errors.
  return { success: totals.mailboxCount > 0, ...totals, exportPath }
}

async function exportInto(
  exportPath: string,
  folder: ExportedFolder,
  format: ExportFormat,
  onProgress: OnProgress,
): Promise<FolderResult> {
  const name = plainFileName(folder.mailboxName, 'Unknown')
  const directory = join(exportPath, plainFileName(folder.accountName, 'Unknown'), name)
  await mkdir(directory, { recursive: true })
  if (format === 'eml') return exportMailboxAsEmlFiles(folder, directory, onProgress)
  // Two folders may have one name.
  let file = join(directory, `${name}.mbox`)
  // Tries "Inbox.mbox", then "Inbox (1).mbox" and so on. Folders are exported one after another,
  // so an earlier one of the same name already has its final file by now.
  for (let number = 1; existsSync(file); number++) file = join(directory, `${name} (${number}).mbox`)
  return exportMailboxAsMboxToPath(folder, file, onProgress)
}

/** The file gets its name only when it is complete, so that no half passes for the whole folder. */
async function exportMailboxAsMboxToPath(
  folder: FolderPlace,
  path: string,
  onProgress?: OnProgress,
): Promise<FolderResult> {
  const partial = `${path}.partial`
  return withHalfFile(partial, async () => {
    // The "w" mode empties a partial file left over from an earlier run.
    const file = await open(partial, 'w')
    // After a failed write the file may end inside a mail, so that ends the export.
    const append = async ({ sender, receivedAt, source, flags, tagKeywords }: ExportedMail) => {
      // The state goes into the mail's own header before the entry is built around it. On an open
      // handle, writeFile continues at the current position, so each entry lands behind the
      // previous one.
      await file.writeFile(mboxEntry(sender, receivedAt, withMboxStatus(source, flags, tagKeywords())))
      return true
    }
    const write = async () => {
      const result = await writeEach(folder, 'ASC', append, onProgress)
      // A slow stick is still being written for minutes, and may fail only then.
      if (!result.error) await file.sync()
      return result
    }
    // The order matters: sync needs the open handle, the handle is closed on failure too, and the
    // move comes after that. With an error the function returns before the move, so nothing
    // appears under the final name.
    const result = await write().finally(() => file.close())
    if (result.error) return result
    await moveFileOntoStick(partial, path)
    await applyQuarantineFlag(path)
    return result
  })
}

async function exportMailboxAsEmlFiles(
  folder: FolderPlace,
  directory: string,
  onProgress: OnProgress,
): Promise<FolderResult> {
  const written: string[] = []
  // Unlike in the mbox export, a failed write costs one mail here: the false makes writeEach count
  // an error and go on, as each mail has its own file.
  const write = (mail: ExportedMail) =>
    guarded(
      'Error exporting a mail as EML:',
      async () => {
        // Keeps the path that was really used, which can differ from the suggested name when that
        // one is taken.
        written.push(await writeFileWithoutOverwriting(directory, emlFileName(mail), mail.source))
        return true
      },
      false,
    )
  // Runs after a failure as well, so the files written up to then are flagged too.
  return writeEach(folder, 'DESC', write, onProgress).finally(() => applyQuarantineFlags(written))
}

function emlFileName({ date, subject, uid }: ExportedMail): string {
  // A missing or unreadable date becomes NaN and then today, as toISOString would throw on an
  // invalid date. The day is that of UTC.
  const day = new Date(new Date(date ?? Number.NaN).getTime() || Date.now()).toISOString().slice(0, 10)
  // The uid stands last, so a long subject can push it out of the name; equal names are left to
  // the writer that does not overwrite. The second cut counts bytes: a date, an underscore and 89
  // three-byte characters make 278 bytes, which are cut to 200. A character split by that cut
  // decodes to U+FFFD and is removed.
  const name = [day, subject || 'No Subject', uid]
    .filter(Boolean)
    .join('_')
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_')
    .trim()
    .slice(0, MAX_EML_NAME)
  // A hundred characters beyond ASCII are more bytes than a file system takes.
  return `${Buffer.from(name)
    .toString('utf8', 0, 2 * MAX_EML_NAME)
    .replace(/\ufffd$/, '')}.eml`
}

/**
 * A mail that cannot be read, or for which `write` returns false, counts as an error and is passed over. One that lacks
 * its files counts as well.
 */
async function writeEach(
  folder: FolderPlace,
  localOrder: 'ASC' | 'DESC',
  write: (mail: ExportedMail) => Promise<boolean>,
  onProgress?: OnProgress,
): Promise<FolderResult> {
  const counts = { mailCount: 0, errorCount: 0 }
  try {
    await forEachMailOf(folder, localOrder, async (mail, inFolder) => {
      // The write comes before the test for completeness, so an incomplete mail is still exported
      // although it counts as an error. Each mail raises exactly one of the two counts.
      if (!mail || !(await write(mail)) || mail.isIncomplete) return void counts.errorCount++
      counts.mailCount++
      if (counts.mailCount % PROGRESS_EVERY === 0 || counts.mailCount === inFolder)
        onProgress?.(counts.mailCount, inFolder)
    })
    return counts
  } catch (error) {
    // Keeps the counts reached so far and adds one error for the failure that ended the folder.
    return {
      ...counts,
      errorCount: counts.errorCount + 1,
      error: failure('[export] A folder could not be exported:')(error).error,
    }
  }
}
