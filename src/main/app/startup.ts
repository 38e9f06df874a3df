/*
 * Brings the main process from launch to a running app, in a fixed order. `startUp` first connects
 * modules and events, then runs the steps before the database, those of the database itself and
 * those after it. The order inside the lists matters: a staged restore is applied and the language
 * set before the database is opened, and interrupted work is reset before the queue and the outbox
 * run. Timers for recurring work are set early for two jobs and near the end for the others. An
 * error that gets through ends in a dialog, and in a quit if no main window was ever created.
 */
import { handleZoomCallback, ZOOM_CALLBACK_URL_PREFIX } from '#main/accounts/conferencing/OAuthZoom.ts'
import {
  mirrorStarttlsFlagsFromStore,
  sweepOrphanedStoredCredentials,
} from '#main/accounts/credentialsUpkeep.ts'
import { loadMailboxSwitchState } from '#main/accounts/MailboxSwitch.ts'
import { refreshMsTokensIfNeeded } from '#main/accounts/oauth/tokenRefresh.ts'
import { holdUnfinishedArrivals } from '#main/arrivals/waitingArrivals.ts'
import { sweepStaleAppTempDirs } from '#main/attachments/AppTempDir.ts'
import { ensureBimiCacheTable } from '#main/authenticity/bimi/bimiCache.ts'
import { ensureDkimDnsCacheTable } from '#main/authenticity/dkim/dkimKeys.ts'
import { applyStagedRestore } from '#main/backup/full/stagedRestore.ts'
import { processCalDAVWriteQueue } from '#main/calendar/caldav/CalDAVWriteQueue.ts'
import { migrateDraftAttachmentsToStore } from '#main/compose/drafts/DraftAttachmentStore.ts'
import { ensureDomainIntelTable } from '#main/compose/insights/domainDns.ts'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import { provideMailtoOpener } from '#main/connections/web/urlSafety.ts'
import { initDBWorker } from '#main/database/dbWorkerPool.ts'
import { db, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { provideShutdownState } from '#main/database/upkeep/integrityCheck.ts'
import { createAppMenu } from '#main/desktop/appMenu.ts'
import { followUnreadCount } from '#main/desktop/badge/UnreadBadge.ts'
import { checkAndInsertChangelogMail } from '#main/desktop/changelog/changelogMail.ts'
import { desktopSettings } from '#main/desktop/settings.ts'
import { provideAccountNotices } from '#main/foundation/addresses/accountNotices.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { provideCatalogues, setLocale, t } from '#main/i18n/mainI18n.ts'
import { startImapLiveSyncForAccounts } from '#main/live/monitors/ImapLiveSync.ts'
import {
  createMissingCredentialsStore,
  takeBackUnreadableCredentials,
} from '#main/localCopy/accounts/sealedCredentials.ts'
import { cleanupOrphanedLocalMailFiles } from '#main/localCopy/mails/LocalMailStore.ts'
import { checkFdaResumeAfterRestart } from '#main/migration/fullDiskAccess.ts'
import { pruneOrphanedReplayUidOverrides } from '#main/queue/endings/sweeps.ts'
import { processQueue, resetInterruptedActions } from '#main/queue/run/processQueue.ts'
import { provideAppRestart } from '#main/runtime/appRestart.ts'
import { readCatalogueFile } from '#main/runtime/catalogueFiles.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { limitHeapGrowth } from '#main/runtime/heapGrowth.ts'
import {
  mainWindowReveal,
  mainWindowShown,
  provideMainWindowFactory,
  revealMainWindow,
} from '#main/runtime/mainWindowState.ts'
import { trackCron } from '#main/runtime/runEvery.ts'
import { applySpellcheckSettings } from '#main/runtime/SpellcheckSession.ts'
import { runtimeSettings } from '#main/runtime/settings.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { environmentFile, loadAppEnvironment } from '#main/security/AppEnvironment.ts'
import { installAppLockGuards } from '#main/security/AppLockMain.ts'
import { installFileRequestGuard } from '#main/security/guards/FileRequestGuard.ts'
import { installPermissionGuard } from '#main/security/guards/PermissionGuard.ts'
import { installWebContentsGuard } from '#main/security/guards/WebContentsGuard.ts'
import { rearmDelayedSendTimers } from '#main/sending/outbox/delayedSends.ts'
import { resetInterruptedSends } from '#main/sending/outbox/interruptedSends.ts'
import { processOutbox } from '#main/sending/outbox/processOutbox.ts'
import {
  cleanupOrphanedSentCopies,
  reactivateFailedSentCopies,
  resetInterruptedSentCopies,
} from '#main/sending/sentCopies/SentCopyDAO.ts'
import { seedSystemRootCAs } from '#main/smime/roots/trustedRoots.ts'
import { replayPendingMailDeletions } from '#main/sync/reconcile/guardedDeletion.ts'
import { shouldRunStartupThreadRebuild } from '#main/sync/threadRebuild.ts'
import { startWallClockWatch } from '#main/sync/WallClockStepBack.ts'
import { keepThreadRebuildMarks } from '#main/threads/build/buildSchedule.ts'
import { repairInterruptedSnoozes } from '#main/triage/snooze/snoozeRepair.ts'
import { app } from '#platform/app.ts'
import { secureStorage } from '#platform/secureStorage.ts'
import { armStepsAfterFirstLoad } from './afterFirstLoad.ts'
import { fillAppSettingsDefaults } from './appSettingsDefaults.ts'
import { finishChangesOfLastRun } from './begunChanges.ts'
import { seedMicrosoftClientId, seedZoomClient } from './clientIds.ts'
import { BRING_UP_DATABASE } from './databaseBringUp.ts'
import { followEndOfSession } from './exit/endOfSession.ts'
import { handleBeforeQuit, restartApp } from './exit/shutdown.ts'
import { sendSetupNotification } from './firstRunNotice.ts'
import { requestImportExport } from './ImportExportRequest.ts'
import { isMailtoLink } from './mailto/MailtoLink.ts'
import { mailtoInbox, releaseMailtoLinks } from './mailto/mailtoLinks.ts'
import { createWindow } from './mainWindow.ts'
import { startNetworkMonitor, startWakeHandling } from './networkWatch.ts'
import { servePages } from './pageServer.ts'
import { armEarlyJobs, armPeriodicJobs } from './periodicJobs.ts'
import { installProcessErrorHandlers } from './processErrors.ts'
import { showStartupErrorDialog } from './startupDialogs.ts'
import { runSteps, type Step } from './steps.ts'
import { joinSubsystems } from './subsystems.ts'
import { checkForUpdates, hasUpdates, setupAutoUpdates } from './updates/autoUpdates.ts'
import { keepWindowIcons } from './windowIcons.ts'

/**
 * Claimed at each start, whatever the settings say, unlike `mailto`, which is claimed only while
 * the user's setting asks for it.
 */
const URL_SCHEME = 'pendravell'

/** Until the database opens: the guards of the pages, and what its dialogs need. */
const BEFORE_DATABASE: readonly Step[] = [
  { run: () => loadAppEnvironment(environmentFile(), app.isPackaged) },
  { run: installPermissionGuard },
  { run: installFileRequestGuard },
  { run: servePages },
  { run: () => secureStorage.tryAgain(), ifItFails: 'The keyring could not be started:', level: 'warn' },
  { run: applyStagedRestore },
  { run: () => setLocale(readSetting(runtimeSettings.language), app.getLocale()) },
  { run: applySpellcheckSettings },
]

/** From the open database to the running app. */
const AFTER_DATABASE: readonly Step[] = [
  { run: fillAppSettingsDefaults, ifItFails: 'ensure appSettings defaults failed:' },
  { run: createMissingCredentialsStore, ifItFails: 'createMissingCredentialsStore failed:' },
  { run: seedMicrosoftClientId, ifItFails: 'Seeding MICROSOFT_OAUTH_CLIENT_ID failed:', level: 'warn' },
  { run: seedZoomClient, ifItFails: 'Seeding ZOOM_OAUTH_* failed:', level: 'warn' },
  { run: loadMailboxSwitchState, ifItFails: 'loadMailboxSwitchState failed:' },
  { run: ensureDomainIntelTable, ifItFails: '[RecipientIntel] Failed to create domain_intel_cache table:' },
  { run: ensureBimiCacheTable, ifItFails: '[BIMI] Failed to create bimi_cache table:' },
  { run: ensureDkimDnsCacheTable, ifItFails: '[DKIM-DNS] Failed to create dkim_dns_cache table:' },
  // The lock must not hide the splashes and the key prompt of the start.
  { run: installAppLockGuards },
  { run: keepWindowIcons },
  { run: () => createAppMenu({ requestImportExport, hasUpdates, checkForUpdates }) },
  { run: createWindow },
  { run: followUnreadCount },
  { run: checkFdaResumeAfterRestart, ifItFails: 'checkFdaResumeAfterRestart failed:' },
  { run: () => checkAndInsertChangelogMail(), ifItFails: 'checkAndInsertChangelogMail failed:' },
  // Asked while the database may still be empty, so that a new profile's first mails bring no splash.
  { run: shouldRunStartupThreadRebuild, ifItFails: 'shouldRunStartupThreadRebuild failed:' },
  { run: armStepsAfterFirstLoad },
  { run: () => onceShown(initDBWorker), inBackground: true, ifItFails: 'initDBWorker failed:' },
  { run: sweepStaleAppTempDirs, inBackground: true, ifItFails: '[startup] temp sweep failed:' },
  {
    // `onceShown` is given the function itself. Calling it here would start the work at once and
    // take time from the window.
    run: () => onceShown(mailTrustAnchorsSettled),
    inBackground: true,
    ifItFails: 'Reading the certificate store failed:',
  },
  {
    run: () => onceShown(seedSystemRootCAs),
    inBackground: true,
    ifItFails: 'S/MIME root seeding failed:',
  },
  { run: ignoreZoomCallbackOfThisStart },
  { run: keepDefaultMailClient, ifItFails: 'Auto-register mailto protocol failed:' },
  {
    // The async wrapper gives `onceShown` the promise it expects and turns a throw into a
    // rejection.
    run: () => onceShown(async () => app.renewLaunchAtLogin()),
    inBackground: true,
    ifItFails: 'The start at login could not be renewed:',
  },
  { run: sendSetupNotification, ifItFails: 'check setup status/notify failed:' },
  { run: takeBackUnreadableCredentials, ifItFails: 'takeBackUnreadableCredentials failed:' },
  { run: sweepOrphanedStoredCredentials },
  { run: mirrorStarttlsFlagsFromStore },
  {
    run: keepThreadRebuildMarks,
    ifItFails: '[ThreadBuilder] Could not restore the accounts due a thread build:',
  },
  { run: () => holdUnfinishedArrivals(), ifItFails: 'holdUnfinishedArrivals failed:' },
  { run: startImapLiveSyncForAccounts, ifItFails: 'startImapLiveSyncForAccounts failed:' },
  { run: startNetworkMonitor, ifItFails: 'NetworkMonitor start failed:' },
  { run: startWakeHandling, ifItFails: 'Wake handling start failed:' },
  { run: releaseMailtoLinks },
  // Before the jobs of the Sent copies are touched: they tell which mails the server took.
  { run: () => resetInterruptedSends({ includeEditing: true }), ifItFails: 'resetInterruptedSends failed:' },
  { run: () => resetInterruptedSentCopies(), ifItFails: 'resetInterruptedSentCopies failed:' },
  { run: reactivateFailedSentCopies, ifItFails: 'reactivateFailedSentCopies failed:' },
  { run: cleanupOrphanedSentCopies, ifItFails: 'cleanupOrphanedSentCopies failed:' },
  { run: migrateDraftAttachmentsToStore, ifItFails: 'migrateDraftAttachmentsToStore failed:' },
  // Before the first run of the queue.
  { run: resetInterruptedActions, ifItFails: 'resetInterruptedActions failed:' },
  { run: pruneOrphanedReplayUidOverrides, ifItFails: 'pruneOrphanedReplayUidOverrides failed:' },
  { run: repairInterruptedSnoozes, ifItFails: 'repairInterruptedSnoozes failed:' },
  { run: finishChangesOfLastRun, inBackground: true, ifItFails: 'finishChangesOfLastRun failed:' },
  {
    run: replayPendingMailDeletions,
    inBackground: true,
    ifItFails: '[sync] pending-deletion replay failed:',
  },
  { run: processQueue, inBackground: true, ifItFails: 'startup offline queue drain failed:' },
  {
    run: cleanupOrphanedLocalMailFiles,
    inBackground: true,
    ifItFails: 'cleanupOrphanedLocalMailFiles failed:',
  },
  { run: processOutbox, inBackground: true, ifItFails: 'Outbox processing at start failed:' },
  { run: () => processCalDAVWriteQueue(), inBackground: true },
  { run: rearmDelayedSendTimers, ifItFails: '[Outbox] rearmDelayedSendTimers failed:' },
  { run: () => trackCron(startWallClockWatch()) },
  { run: armPeriodicJobs },
  {
    run: refreshMsTokensIfNeeded,
    inBackground: true,
    ifItFails: 'Initial MS/Google token refresh failed:',
  },
  { run: setupAutoUpdates },
]

/** Brings the app from a loading browser to its main window. `links` are the arguments and addresses it was given so far. Never rejects. */
export async function startUp(links: readonly string[]): Promise<void> {
  process.title = app.name
  limitHeapGrowth()
  // In place before the first module is connected, so that errors from timers, listeners and
  // promises nobody awaits are handled during the start too.
  installProcessErrorHandlers()
  try {
    // Has to come before the steps: opening the database needs the schema function, and setting
    // the language needs the reader of the catalogues, both of which are provided here.
    joinModules()
    joinSubsystems()
    // The listeners are attached before the steps can open a page. The guard for web contents
    // would miss a page created earlier.
    followAppEvents()
    followEndOfSession()
    // These are handed over unfiltered, whatever kind of argument they are, and long before
    // `releaseMailtoLinks` runs, which comes after the main window has been created.
    for (const link of links) mailtoInbox.receive(link)
    registerUrlScheme()
    // The 30 seconds to the first quota fetch count from here, not from the end of the start.
    armEarlyJobs()
    // The browser comes up meanwhile.
    await runSteps([...BEFORE_DATABASE, ...BRING_UP_DATABASE])
    // Only now is the browser waited for, because the steps that follow build the menu and the
    // main window. Waiting earlier would put the work on the database behind the loading browser
    // instead of beside it.
    await app.whenReady()
    // The order in this list keeps several promises. Interrupted sends are reset before the Sent
    // copies, interrupted queue actions before `processQueue`, and both before `armPeriodicJobs`,
    // so that no timer gets ahead of a reset. The window is created before live sync starts. A new
    // step that touches the queue or the outbox belongs after the resets.
    await runSteps(AFTER_DATABASE)
  } catch (error) {
    // If the main window already exists, the app stays open after this with whatever the finished
    // steps have set up. The steps that had not yet run are not made up for.
    showStartupErrorDialog(error, 'appStartup', 'application startup')
    // Without a window nobody could end the app, and every further start would only end in this one.
    if (!mainWindowReveal.everCreated) app.quit()
  }
}

/** The lower folders know nothing of those above them; they get what they need from there here. */
function joinModules(): void {
  provideSchemaSetUp(setUpSchema)
  // The restart asked for by lower modules is this one kind, with a new database; they cannot
  // choose other options.
  provideAppRestart(() => restartApp({ withNewDatabase: true }))
  provideCatalogues(readCatalogueFile)
  provideShutdownState(isLeaving)
  // The query is wrapped in a function because the database is not open yet. `db` is first used
  // when a notice asks for rows, which must not happen before the database steps are done.
  provideAccountNotices({ translate: t, readRows: sql => db.prepare(sql).all() })
  // The same function that runs as a step of the start, so a window asked for later is built in
  // the same way as the first.
  provideMainWindowFactory(createWindow)
  // Handed over without its object, so `receive` must not depend on `this`.
  provideMailtoOpener(mailtoInbox.receive)
}

/**
 * Connects the events that can come at any time after launch. A second start reaches this process
 * as `second-instance`, with the arguments it was given.
 */
function followAppEvents(): void {
  app.on('page-created', installWebContentsGuard)
  app.on('before-quit', handleBeforeQuit)
  app.on('second-instance', argv => {
    // Only the first match of each kind is used, so a start with two mail links opens one of them.
    const zoomCallback = argv.find(isZoomCallback)
    // Nobody waits for the result here; a rejection would end up with the handler for unhandled
    // rejections.
    if (zoomCallback) void handleZoomCallback(zoomCallback)
    // The compose window of a link comes forward by itself.
    const link = argv.find(isMailtoLink)
    if (link) mailtoInbox.receive(link)
    // With only a mail link the main window stays where it is. With a Zoom callback it comes
    // forward, even if there is a link too, and so it does when the arguments hold neither, as
    // when the user just starts the app again.
    if (zoomCallback || !link) revealMainWindow()
  })
  app.on('window-all-closed', () => {
    // The dialogs and splashes of the start come and go before there is a main window.
    // On macOS too: the icon in the dock is the browser's, and would not bring the app back.
    if (mainWindowReveal.everCreated) app.quit()
  })
}

/**
 * For what would only slow the browser down until the window has shown. Who needs the database workers or the certificates
 * earlier has them started.
 */
async function onceShown(work: () => Promise<unknown>): Promise<void> {
  await mainWindowShown()
  // Asked after the wait, not before it: the user may quit while the window is still on its way,
  // and then workers or certificate reads should not be started for an app that is ending.
  if (!isLeaving()) await work()
}

function registerUrlScheme(): void {
  // Caught here because an error that reached `startUp` would end the start with a dialog, while
  // the app can run without the scheme.
  try {
    app.setAsDefaultProtocolClient(URL_SCHEME)
  } catch (error) {
    console.error(`Register ${URL_SCHEME}:// protocol failed:`, error)
  }
}

function isZoomCallback(argument: string): boolean {
  // Only the beginning is compared, so the parameters that follow the address do not matter.
  return argument.startsWith(ZOOM_CALLBACK_URL_PREFIX)
}

/**
 * A callback belongs to a sign-in that was begun in a running process. If it is among the
 * arguments of this start, no such process took it over and nothing here is waiting for it, so it
 * is only noted. With the app running, the callback arrives through `second-instance` and is
 * handled there.
 */
function ignoreZoomCallbackOfThisStart(): void {
  if (process.argv.some(isZoomCallback))
    console.warn('[zoom-oauth] callback received on cold start; no pending flow — ignored.')
}

function keepDefaultMailClient(): void {
  // Repeated at each start while the setting is on. When it is off nothing is taken back here;
  // that happens when the page asks for it, in shellRequests.ts.
  if (readSetting(desktopSettings.defaultMailClient)) app.setAsDefaultProtocolClient('mailto')
}
