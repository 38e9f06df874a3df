/*
 * Keeps the recurring work of the main process in two tables and sets a timer for each row. A row
 * holds a label, a period and a function; `arm` passes these to `runEvery` and hands the result to
 * `trackCron`. The small table is armed by startup.ts before the database steps, the large one
 * near the end of the steps that follow the database. The helpers below the tables put a condition
 * in front of the work or join several cleanups into one job.
 */
import { refreshMsTokensIfNeeded } from '#main/accounts/oauth/tokenRefresh.ts'
import { discardOldPreviews } from '#main/attachments/PreviewFiles.ts'
import { cleanupOrphanedCacheDirectories, evictIfNeeded } from '#main/attachments/stores/AttachmentCache.ts'
import { checkNewSenders } from '#main/authenticity/arrivalChecks.ts'
import { followSystemResolvers } from '#main/authenticity/DnsRecordLookup.ts'
import { processCalDAVWriteQueue } from '#main/calendar/caldav/CalDAVWriteQueue.ts'
import { cleanupOrphanedDraftAttachments } from '#main/compose/drafts/DraftAttachmentStore.ts'
import { runDraftRetryPass } from '#main/compose/upload/draftRetry.ts'
import { fetchQuotaForAllAccounts } from '#main/connections/ImapQuota.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { syncContacts } from '#main/contacts/contactSync.ts'
import { cleanupOrphanedProfileImages } from '#main/contacts/photos.ts'
import { runCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { desktopSettings } from '#main/desktop/settings.ts'
import { isDoNotDisturbOn } from '#main/desktop/shared/doNotDisturb.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting, writeSetting } from '#main/foundation/settings.ts'
import { cleanupOrphanedLocalMailFiles } from '#main/localCopy/mails/LocalMailStore.ts'
import { setPicturesApart } from '#main/localCopy/mails/setPicturesApart.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { broadcastAppSettings } from '#main/runtime/IPC-Store.ts'
import { runEvery, trackCron } from '#main/runtime/runEvery.ts'
import { followSystemTimeZone } from '#main/runtime/systemTimeZone.ts'
import { cleanupOrphanedOutboxAttachments } from '#main/sending/outbox/OutboxDAO.ts'
import { processOutbox } from '#main/sending/outbox/processOutbox.ts'
import { processSentCopies } from '#main/sending/sentCopies/processSentCopies.ts'
import { cleanupOrphanedSentCopies } from '#main/sending/sentCopies/SentCopyDAO.ts'
import { runSafetySync } from '#main/sync/recovery/AccountCatchUp.ts'
import { saveHeldBackTagChanges } from '#main/tags/keywords/HeldBackTagPersistence.ts'
import { processDueFollowUps, runFollowUpReplyCheck } from '#main/triage/followUps/followUpJobs.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { processDueSnoozes } from '#main/triage/snooze/wakeUp.ts'
import { windows } from '#platform/windows.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const FIRST_QUOTA_FETCH_MS = 30_000

/**
 * One row of a job table, with its period in milliseconds. `run` may return anything, so a row can
 * be written as `condition && work()` and give plain `false` on a tick where the condition does
 * not hold.
 */
interface PeriodicJob {
  label: string
  everyMs: number
  run: () => unknown
}

/** Armed while the app loads: their periods count from there. */
const EARLY_JOBS: readonly PeriodicJob[] = [
  { label: 'contact sync', everyMs: 30 * MINUTE, run: () => networkMonitor.isOnline && syncContacts() },
  { label: 'quota fetch', everyMs: HOUR, run: () => fetchQuota('Cron quota fetch error:') },
]

/**
 * The setting is read on each tick, so switching it takes effect at the next one, at most about a
 * minute later, without arming anything again. While it is off, due snoozes stay as they are.
 */
export const wakeDueSnoozes = () => readSetting(triageSettings.snoozeEnabled) && processDueSnoozes()
/**
 * Gated by its own setting in the same way. The reply check that runs every two minutes has no
 * such gate in its row.
 */
export const fireDueFollowUps = () => readSetting(triageSettings.followUpEnabled) && processDueFollowUps()

/** Armed once the database is up and the main window created. */
const JOBS: readonly PeriodicJob[] = [
  { label: 'offline queue', everyMs: 30_000, run: processQueue },
  { label: 'safety sync', everyMs: 10 * MINUTE, run: runSafetySync },
  { label: 'snooze', everyMs: MINUTE, run: wakeDueSnoozes },
  { label: 'follow-ups', everyMs: MINUTE, run: fireDueFollowUps },
  { label: 'follow-up reply check', everyMs: 2 * MINUTE, run: runFollowUpReplyCheck },
  { label: 'outbox', everyMs: 5_000, run: processOutbox },
  { label: 'sent copies', everyMs: MINUTE / 2, run: processSentCopies },
  { label: 'calendar changes', everyMs: MINUTE / 2, run: () => processCalDAVWriteQueue() },
  { label: 'held-back tag changes', everyMs: 5_000, run: () => saveHeldBackTagChanges() },
  { label: 'sender checks', everyMs: 2_000, run: checkNewSenders },
  { label: 'long mails', everyMs: 2_000, run: setPicturesApart },
  // Keys that could not be read for a moment tell nobody when they are back.
  { label: 'encrypted mail', everyMs: 10 * MINUTE, run: runCryptoFollowUp },
  { label: 'draft uploads', everyMs: 5 * MINUTE, run: runDraftRetryPass },
  { label: 'OAuth token refresh', everyMs: 5 * MINUTE, run: refreshMsTokensIfNeeded },
  { label: 'attachment cache eviction', everyMs: HOUR, run: tidyAttachmentCache },
  { label: 'local mail cleanup', everyMs: HOUR, run: () => cleanupOrphanedLocalMailFiles() },
  { label: 'outgoing file cleanup', everyMs: HOUR, run: tidyOutgoingStores },
  { label: 'opened attachments', everyMs: HOUR, run: discardOldPreviews },
  { label: 'contact photo cleanup', everyMs: HOUR, run: cleanupOrphanedProfileImages },
  { label: 'do not disturb', everyMs: MINUTE, run: endDoNotDisturb },
  { label: 'time zone', everyMs: 5_000, run: followTimeZone },
  { label: 'name servers', everyMs: MINUTE / 2, run: followSystemResolvers },
]

export function armEarlyJobs(): void {
  arm(EARLY_JOBS)
  // `setTimeout` passes its third argument on to `fetchQuota` as `failure`, so the first fetch and
  // the hourly one share the function but log under different words. `unref` keeps this timer from
  // holding the process open by itself.
  setTimeout(fetchQuota, FIRST_QUOTA_FETCH_MS, 'Initial quota fetch error:').unref()
}

/**
 * Startup calls this after it has reset the sends and queue actions that the last run left
 * unfinished, so no timer from this table can start the queue or the outbox before that.
 */
export function armPeriodicJobs(): void {
  arm(JOBS)
}

function arm(jobs: readonly PeriodicJob[]): void {
  for (const { label, everyMs, run } of jobs) trackCron(runEvery(everyMs, label, run))
}

/**
 * One after the other, so the search for orphaned directories sees the cache as the eviction left
 * it. If the eviction rejects, the second step waits for the next hourly run.
 */
async function tidyAttachmentCache(): Promise<void> {
  await evictIfNeeded()
  await cleanupOrphanedCacheDirectories()
}

function tidyOutgoingStores(): void {
  cleanupOrphanedOutboxAttachments()
  cleanupOrphanedDraftAttachments()
  cleanupOrphanedSentCopies()
}

/**
 * Offline it does nothing, and the next chance is the next hourly tick. `failure` is the wording
 * that `guarded` gets for an error of the fetch.
 */
async function fetchQuota(failure: string): Promise<void> {
  if (networkMonitor.isOnline) await guarded(failure, fetchQuotaForAllAccounts)
}

function followTimeZone(): void {
  // Runs every five seconds, but the windows are told only when `followSystemTimeZone` returns a
  // zone.
  const zone = followSystemTimeZone()
  if (zone) windows.setTimeZone(zone)
}

/** Shows the user that it is over. */
export function endDoNotDisturb(): void {
  // Acts in one case only: the stored flag still says on, while `isDoNotDisturbOn` says that it no
  // longer holds. Once the flag is false, the next run returns here, so one ending is announced
  // once and not every minute.
  if (!readSetting(desktopSettings.dndEnabled) || isDoNotDisturbOn()) return
  // Both values are written before the broadcast, so that pages are told when the flag and the end
  // time agree.
  writeSetting(desktopSettings.dndEnabled, false)
  writeSetting(desktopSettings.dndEndTime, null)
  broadcastAppSettings()
}
