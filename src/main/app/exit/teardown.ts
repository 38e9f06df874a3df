import {
  discardPlainCopies,
  discardSealedForwardExports,
  discardSealedPreviews,
} from '#main/attachments/PreviewFiles.ts'
import { shutdownPhishingWorker } from '#main/authenticity/phishing/PhishingAnalyzerService.ts'
import { suspendDraftUploadsForExit } from '#main/compose/upload/uploadState.ts'
import { openComposeWindows } from '#main/compose/windows/DraftWindowRegistry.ts'
import { saveHeldDraftOf } from '#main/compose/windows/SessionEndDrafts.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { cleanupAllImapConnections } from '#main/connections/useImapflow.ts'
import { shutdownDBWorker } from '#main/database/dbWorkerPool.ts'
import { closeDB } from '#main/database/sqliteDatabase.ts'
import { integrityCheck } from '#main/database/upkeep/integrityCheck.ts'
import { takeBackRunningTries } from '#main/decryption/begunDecryptions.ts'
import { currentSettingsWindow } from '#main/desktop/createSettingsWindow.ts'
import { openThreadWindows } from '#main/desktop/createThreadWindow.ts'
import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { giveUpUnsentRequests } from '#main/integrations/httpRequest.ts'
import { stopRunningScripts } from '#main/integrations/scripts/executeScript.ts'
import { stopAllImapLiveSync } from '#main/live/monitors/ImapLiveSync.ts'
import { stopImapMigration } from '#main/migration/imap/imapMigrationRequests.ts'
import { shutdownPool } from '#main/mime/parser/nativeParserPool.ts'
import { forgetStarts } from '#main/queue/begunChanges.ts'
import { workBeforeExitEnded } from '#main/runtime/exitState.ts'
import { cancelWindowStateSave } from '#main/runtime/mainWindowState.ts'
import { stopTrackedJobs } from '#main/runtime/runEvery.ts'
import { getMainWindow } from '#main/runtime/windowEvents.ts'
import { endUploads, isAnswerDue } from '#main/sending/deliverMessage.ts'
import { sendsUnderWayEnded } from '#main/sending/outbox/processOutbox.ts'
import { drainSyncAndHydrationForShutdown } from '#main/sync/shutdownDrain.ts'
import { saveHeldBackTagChanges } from '#main/tags/keywords/HeldBackTagPersistence.ts'
import { shutdownThreadBuilder } from '#main/threads/build/threadBuilderPool.ts'
import { app } from '#platform/app.ts'
import { channels } from '#platform/channels.ts'
import { isMailtoLink } from '../mailto/MailtoLink.ts'
import { flushComposeWindowsForExit } from './windowSaves.ts'

/**
 * Every way out of the app (quit, restart, install of an update) ends in the same
 * teardown. Each step logs its own failure, so the database is closed whatever
 * went wrong before; every wait has a limit of its own below the hard exit.
 */

const OTHERS_SAVE_MS = 1_500
const SENDS_MS = 6_000
/** What the system holds of a mail needs that long over a slow line. */
const ANSWERS_MS = 10_000
const DRAIN_MS = 4_500
const STOP_MS = 3_000

/** Until then a draft may still name the temporary files of a compose window. */
let composeSavesConfirmed = false

type ExitReason = 'on before-quit' | 'before restart' | 'before install'

/** Gives the open windows a moment to save what they hold. */
export async function saveWindowsForExit(): Promise<void> {
  suspendDraftUploadsForExit()
  const settingsWindow = currentSettingsWindow()
  const composeWindows = openComposeWindows()
  // There a note may be half written, unless the app ends while it starts: their pages would not answer yet.
  const readingWindows = [getMainWindow(), ...openThreadWindows()]
    .filter(window => window !== null)
    .filter(window => !window.page.isLoading())
  const [answers] = await Promise.all([
    flushComposeWindowsForExit(composeWindows),
    settingsWindow && flushComposeWindowsForExit([settingsWindow], { timeoutMs: OTHERS_SAVE_MS }),
    flushComposeWindowsForExit(readingWindows, { timeoutMs: OTHERS_SAVE_MS }),
  ])
  composeSavesConfirmed = answers.size >= composeWindows.length
  // A page that no longer answers has handed over what it held.
  if (!composeSavesConfirmed) composeWindows.forEach(saveHeldDraftOf)
}

/** The only place that closes the database. */
export async function closeForExit(reason: ExitReason): Promise<void> {
  // What pages still ask would start again what ends here.
  channels.close()
  discardSealedPreviews(reason)
  await guarded(`stopBackgroundActivities ${reason} failed:`, stopBackgroundActivities)
  discardPlainCopies(reason, { withForward: true, withCompose: composeSavesConfirmed })
  discardSealedForwardExports(reason)
  saveHeldBackTagChanges()
  forgetStarts()
  takeBackRunningTries()
  closeDB()
}

async function stopBackgroundActivities(): Promise<void> {
  stopTrackedJobs()
  networkMonitor.stop()
  cancelWindowStateSave()
  const checkStopped = integrityCheck.stop('shutdown')
  const migration = within(DRAIN_MS, 'stopImapMigration', stopImapMigration())
  giveUpUnsentRequests()
  await Promise.all([
    within(DRAIN_MS, 'work that still writes', workBeforeExitEnded()),
    within(DRAIN_MS, 'drainSyncAndHydration', drainSyncAndHydrationForShutdown()),
  ])
  // Not before: a rule's script is not run again.
  const scripts = stopRunningScripts()
  await within(
    STOP_MS,
    'stopAllImapLiveSync',
    Promise.all([stopAllImapLiveSync(), cleanupAllImapConnections()]),
  )
  await Promise.all([
    within(STOP_MS, 'DBWorkerPool', shutdownDBWorker()),
    within(STOP_MS, 'nativeParserPool', shutdownPool()),
    within(STOP_MS, 'ThreadBuilder', shutdownThreadBuilder()),
    within(STOP_MS, 'PhishingWorker', shutdownPhishingWorker()),
    checkStopped,
    scripts,
    migration,
  ])
}

/** The next start sends every mail once more whose answer nobody has heard. */
export async function finishSendsForExit(sends = sendsUnderWayEnded()): Promise<void> {
  await within(SENDS_MS, 'sends under way', sends)
  endUploads()
  if (isAnswerDue()) await within(ANSWERS_MS, 'answers to sent mails', sends)
}

/** The link that this start opened must not open again. */
export function relaunch(): void {
  app.relaunch({ args: process.argv.slice(2).filter(argument => !isMailtoLink(argument)) })
}

/** Waits for the work, but never longer than the limit. */
function within(limitMs: number, label: string, work: Promise<unknown>): Promise<unknown> {
  const warn = () => console.warn(`[shutdown] ${label} timed out after ${limitMs}ms, continuing`)
  return guarded(`[shutdown] ${label} failed:`, () => withTimeout(work, limitMs, warn))
}
