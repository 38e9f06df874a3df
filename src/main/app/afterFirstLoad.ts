/*
 * Runs the start-up work that can wait, on a timetable that begins when the main window's page has
 * loaded for the first time. The table pairs each piece of work with a delay and a log text, and
 * the function at the end gives every entry a timer of its own. Reopened mails and notices come
 * within the first second, the first sync after three seconds, and the last repairs after two
 * minutes. The steps do not wait for each other, so one may begin while an earlier one is still at
 * work.
 */
import { takeInNewerMails, tellOfDroppedWork } from '#main/backup/copiedProfile.ts'
import { tellOfLostDatabase } from '#main/backup/lostDatabase.ts'
import { tellOfRescuedDatabase } from '#main/backup/rescuedDatabase.ts'
import { hydrateWaitingLocalBodies } from '#main/bodies/fetch/storedBody.ts'
import { resumeNewsletterRegeneration } from '#main/bodies/newsletters/regeneration.ts'
import { keepComposeWindowPrepared } from '#main/compose/composeWindows/preparedWindow.ts'
import { removeLeftoversOfDiscardedDrafts } from '#main/compose/upload/discardedDrafts.ts'
import { runDraftRetryPass } from '#main/compose/upload/draftRetry.ts'
import { reopenUnsentMails, tellOfKeptDrafts } from '#main/compose/windows/unsentAtQuit.ts'
import { runCryptoFollowUp } from '#main/decryption/cryptoFollowUp.ts'
import { recheckStaleSmimeVerdicts } from '#main/decryption/verdictRecheck.ts'
import { preparePlayer } from '#main/desktop/sounds.ts'
import { guarded } from '#main/foundation/failures.ts'
import { forgetOldKnownMails } from '#main/identity/knownMails.ts'
import { runOneTimeRepairs } from '#main/intake/repairs/oneTimeRepairs.ts'
import { runSmimeBackfill } from '#main/intake/repairs/SmimeBackfill.ts'
import { repairServerBodies } from '#main/intake/repairs/wrongBodies.ts'
import { findLongMails } from '#main/localCopy/mails/setPicturesApart.ts'
import { backfillKeyValidation } from '#main/openpgp/keys/keyRequests.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { getMainWindow } from '#main/runtime/windowEvents.ts'
import { cleanupOrphanedRecordsAsync } from '#main/search/lists/orphanCleanup.ts'
import { fillMailTraffic } from '#main/search/overview/mailTrafficFill.ts'
import { backfillCertValidation } from '#main/smime/roots/trustedRoots.ts'
import {
  healOrphanedDupRowsInBackground,
  runFirstSync,
  scanUidGenerationsInBackground,
} from '#main/sync/startupSync.ts'
import { adoptTagsFromStoredFlags } from '#main/tags/keywords/storedFlagsAdoption.ts'
import { tellOfMissingRoom } from './databaseBringUp.ts'
import { fireDueFollowUps, wakeDueSnoozes } from './periodicJobs.ts'
import { askForNewMasterPassword } from './startupDialogs.ts'
import { runStartupThreadMaintenanceWithSplash } from './threadMaintenance.ts'

/**
 * One row of the timetable. The place of a row matters only among rows with the same delay, which
 * start in the order of the table.
 */
interface DelayedStep {
  /**
   * Counted in milliseconds from the load and not from the step before: a step at 3_000 begins
   * three seconds after the load, whether or not the steps at 2_000 have ended.
   */
  afterMs: number
  /**
   * May do its work at once or return a promise; no later step waits for that promise. A step that
   * needs the result of another cannot rely on the delays alone.
   */
  run: () => unknown
  /** What the log says when the step fails. */
  ifItFails: string
}

/** What would slow the start down; each runs once, counted from the first load of the main window's page. */
const AFTER_FIRST_LOAD: readonly DelayedStep[] = [
  { afterMs: 0, run: reopenUnsentMails, ifItFails: '[startup] opening the unsent mails failed:' },
  { afterMs: 0, run: runOneTimeRepairs, ifItFails: '[startup] repairing stored mails failed:' },
  {
    afterMs: 0,
    run: askForNewMasterPassword,
    ifItFails: '[startup] asking for a new master password failed:',
  },
  {
    afterMs: 0,
    run: removeLeftoversOfDiscardedDrafts,
    ifItFails: '[startup] taking down what discarded drafts left on the server failed:',
  },
  {
    afterMs: 1_000,
    run: tellOfDroppedWork,
    ifItFails: '[startup] telling of work that a copied profile has dropped failed:',
  },
  {
    afterMs: 1_000,
    run: tellOfLostDatabase,
    ifItFails: '[startup] telling that the database file was gone failed:',
  },
  {
    afterMs: 1_000,
    run: tellOfRescuedDatabase,
    ifItFails: '[startup] telling that a damaged database was rescued failed:',
  },
  {
    afterMs: 1_000,
    run: tellOfMissingRoom,
    ifItFails: '[startup] telling that an upgrade had no room failed:',
  },
  {
    afterMs: 1_000,
    run: tellOfKeptDrafts,
    ifItFails: '[startup] telling of the drafts that the last quit has closed failed:',
  },
  { afterMs: 1_000, run: preparePlayer, ifItFails: '[startup] preparing the sounds failed:' },
  {
    afterMs: 2_000,
    run: keepComposeWindowPrepared,
    ifItFails: '[startup] preparing a window to write in failed:',
  },
  {
    afterMs: 2_000,
    run: takeInNewerMails,
    ifItFails: '[startup] taking in the mails that are newer than the database failed:',
  },
  { afterMs: 2_000, run: wakeDueSnoozes, ifItFails: '[startup] waking what is due failed:' },
  // The first sync also looks for the answers that they wait for.
  { afterMs: 3_000, run: fireDueFollowUps, ifItFails: '[startup] reminding of what is due failed:' },
  { afterMs: 3_000, run: runFirstSync, ifItFails: 'Initial email sync failed:' },
  {
    afterMs: 10_000,
    run: cleanupOrphanedRecordsAsync,
    ifItFails: '[startup] Failed to clean up orphaned records:',
  },
  {
    afterMs: 10_000,
    run: hydrateWaitingLocalBodies,
    ifItFails: '[startup] loading the missing texts of Local Folders failed:',
  },
  { afterMs: 11_000, run: forgetOldKnownMails, ifItFails: '[known-mails] dropping old notes failed:' },
  { afterMs: 12_000, run: adoptTagsFromStoredFlags, ifItFails: '[startup] adopting stored tags failed:' },
  {
    afterMs: 14_000,
    run: scanUidGenerationsInBackground,
    ifItFails: '[uid-remap] scan for rows of an older UIDVALIDITY failed:',
  },
  { afterMs: 15_000, run: backfillKeyValidation, ifItFails: 'PGP key validation backfill failed:' },
  { afterMs: 15_000, run: backfillCertValidation, ifItFails: 'S/MIME cert validation backfill failed:' },
  {
    afterMs: 16_000,
    run: healOrphanedDupRowsInBackground,
    ifItFails: '[dup-rows] healing second copies whose first copy has gone failed:',
  },
  {
    afterMs: 20_000,
    run: runStartupThreadMaintenanceWithSplash,
    ifItFails: '[Main] Startup thread maintenance failed:',
  },
  { afterMs: 20_000, run: recheckStaleSmimeVerdicts, ifItFails: 'S/MIME verdict recheck failed:' },
  { afterMs: 25_000, run: fillMailTraffic, ifItFails: '[startup] filling the traffic of the mails failed:' },
  { afterMs: 28_000, run: findLongMails, ifItFails: '[startup] looking for long mails failed:' },
  { afterMs: 30_000, run: runCryptoFollowUp, ifItFails: '[CryptoContent] follow-up pass failed:' },
  { afterMs: 60_000, run: runDraftRetryPass, ifItFails: '[startup] uploading the owed drafts failed:' },
  {
    afterMs: 60_000,
    run: resumeNewsletterRegeneration,
    ifItFails: '[startup] counting the newsletters again failed:',
  },
  {
    afterMs: 120_000,
    run: repairServerBodies,
    ifItFails: '[startup] repairing the bodies of mails on servers failed:',
  },
  { afterMs: 120_000, run: runSmimeBackfill, ifItFails: 'S/MIME backfill failed:' },
]

/**
 * To be called when the main window exists and before its page has finished loading. Without a
 * window nothing is armed and none of the steps run in this session. After the load, the listener
 * would sit there until the page loads again. A second call before the load would arm every step
 * twice.
 */
export function armStepsAfterFirstLoad(): void {
  // A page that is loaded again sends this event again; with a lasting listener the whole
  // timetable would then run once more in the same session.
  getMainWindow()?.page.once('did-finish-load', () => {
    // All timers are set in one go. Steps at 0 ms get a timer too, so they begin only after this
    // handler has returned. With equal delays the table decides: at 3_000 the due follow-ups are
    // begun before the first sync.
    for (const { afterMs, run, ifItFails } of AFTER_FIRST_LOAD) {
      // Whether the app is leaving is asked when the timer fires, not when it is set, since up to
      // two minutes lie between. Each step goes to guarded on its own, together with its log text.
      // Without unref a waiting timer would keep the process alive: a quit ten seconds after the
      // load would still have the steps at 120_000 ahead of it.
      setTimeout(() => isLeaving() || guarded(ifItFails, run), afterMs).unref()
    }
  })
}
