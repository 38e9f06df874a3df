import path from 'node:path'
import { provideAccountsToConnections } from '#main/accounts/accountConnections.ts'
import { sweepStaleAppTempDirs } from '#main/attachments/AppTempDir.ts'
import { pullSignInRetriesBack } from '#main/connections/AccountSignInGate.ts'
import { registerQuotaRequests } from '#main/connections/ImapQuota.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { warmMailTrustAnchors } from '#main/connections/MailTrustAnchors.ts'
import { startSignInPauseBroadcast } from '#main/connections/SignInPauseBroadcast.ts'
import { startImapPool } from '#main/connections/useImapflow.ts'
import { db, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { provideShutdownState } from '#main/database/upkeep/integrityCheck.ts'
import { registerWindowApi } from '#main/desktop/IPC-WindowAPI.ts'
import { provideAccountNotices } from '#main/foundation/addresses/accountNotices.ts'
import { provideConnectionClosedTest } from '#main/foundation/flags/imapFlagColors.ts'
import { overrideConsole, startLog } from '#main/foundation/Logger.ts'
import { setLocale, t } from '#main/i18n/mainI18n.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { environmentFile, loadAppEnvironment } from '#main/security/AppEnvironment.ts'
import { installAppLockGuards } from '#main/security/AppLockMain.ts'
import { registerEulaRequests } from '#main/security/EulaAcceptanceMain.ts'
import { installFileRequestGuard } from '#main/security/FileRequestGuard.ts'
import { registerSecurityRequests } from '#main/security/IPC-Security.ts'
import { installPermissionGuard } from '#main/security/PermissionGuard.ts'
import { installWebContentsGuard } from '#main/security/WebContentsGuard.ts'
import { registerBackoffIpc } from '#main/sync/BackoffIpc.ts'
import { BackoffManager } from '#main/sync/BackoffManager.ts'
import { onWallClockStepBack, startWallClockWatch } from '#main/sync/WallClockStepBack.ts'
import { app } from '#platform/app.ts'
import { fillAppSettingsDefaults } from './appSettingsDefaults.ts'
import { setupAutoUpdates } from './autoUpdates.ts'
import { bringUpDatabase } from './databaseBringUp.ts'
import { isLeaving } from './exitState.ts'
import { registerImportExportRequestIpc } from './ImportExportRequest.ts'
import { registerStoreRequests } from './IPC-Store.ts'
import { getMainWindow, setupLinuxDevModeIcon } from './MainProcessHelper.ts'
import { createWindow } from './mainWindow.ts'
import { mainWindowReveal, provideMainWindowFactory, revealMainWindow } from './mainWindowState.ts'
import { registerNetworkRequests, startNetworkMonitor, startWakeHandling } from './networkWatch.ts'
import { servePages } from './pageServer.ts'
import { armEarlyJobs, armPeriodicJobs } from './periodicJobs.ts'
import { installProcessErrorHandlers } from './processErrors.ts'
import { trackCron } from './runEvery.ts'
import { registerSpellcheckRequest } from './SpellcheckSession.ts'
import { store } from './Store.ts'
import { registerShellRequests } from './shellRequests.ts'
import { handleBeforeQuit, registerRestartRequest } from './shutdown.ts'
import { showStartupErrorDialog } from './startupDialogs.ts'
import { runSteps, type Step } from './steps.ts'
import { registerWindowSaveAnswers } from './windowSaves.ts'

const URL_SCHEME = 'pendravell'

/** Each answers pages, which exist only once the database is up. */
const REQUEST_HANDLERS = [
  registerStoreRequests,
  registerWindowApi,
  registerWindowSaveAnswers,
  registerShellRequests,
  registerSpellcheckRequest,
  registerImportExportRequestIpc,
  registerRestartRequest,
  registerQuotaRequests,
  registerNetworkRequests,
  registerBackoffIpc,
  startSignInPauseBroadcast,
  registerSecurityRequests,
  registerEulaRequests,
]

/** Until the database opens: the guards of the pages, and what its dialogs need. */
const BEFORE_DATABASE: readonly Step[] = [
  { run: warmMailTrustAnchors, inBackground: true, ifItFails: 'warmMailTrustAnchors failed:' },
  { run: () => loadAppEnvironment(environmentFile(), app.isPackaged) },
  { run: installPermissionGuard },
  { run: installFileRequestGuard },
  { run: servePages },
  { run: () => setLocale(String(store.get('appSettings.language') ?? ''), app.getLocale()) },
]

/** From the open database to the running app. */
const AFTER_DATABASE: readonly Step[] = [
  { run: fillAppSettingsDefaults, ifItFails: 'ensure appSettings defaults failed:' },
  // The lock must not hide the splashes and the key prompt of the start.
  { run: installAppLockGuards },
  { run: createWindow },
  { run: sweepStaleAppTempDirs, inBackground: true, ifItFails: '[startup] temp sweep failed:' },
  { run: keepDefaultMailClient, ifItFails: 'Auto-register mailto protocol failed:' },
  { run: startNetworkMonitor, ifItFails: 'NetworkMonitor start failed:' },
  { run: startWakeHandling, ifItFails: 'Wake handling start failed:' },
  { run: watchWallClock },
  { run: armPeriodicJobs },
  { run: setupAutoUpdates },
]

/** Brings the app from a loading browser to its main window. Never rejects. */
export async function startUp(): Promise<void> {
  startLog({ logsPath: path.join(app.getPath('userData'), 'logs'), isPackaged: app.isPackaged })
  overrideConsole()
  installProcessErrorHandlers()
  joinModules()
  registerRequestHandlers()
  followAppEvents()
  setupLinuxDevModeIcon()
  registerUrlScheme()
  armEarlyJobs()

  await app.whenReady()
  try {
    await runSteps(BEFORE_DATABASE)
    if (await bringUpDatabase()) await runSteps(AFTER_DATABASE)
    else app.quit()
  } catch (error) {
    showStartupErrorDialog(error, 'appStartup', 'application startup')
  }
}

/** The lower folders know nothing of those above them; they get what they need from there here. */
function joinModules(): void {
  provideSchemaSetUp(setUpSchema)
  provideShutdownState(isLeaving)
  provideConnectionClosedTest(isImapConnectionClosed)
  provideAccountNotices({ translate: t, readRows: sql => db.prepare(sql).all() })
  provideMainWindowFactory(createWindow)
  provideAccountsToConnections()
  startImapPool()
}

function registerRequestHandlers(): void {
  for (const register of REQUEST_HANDLERS) {
    try {
      register()
    } catch (error) {
      console.error(`${register.name} failed:`, error)
    }
  }
}

function followAppEvents(): void {
  app.on('page-created', installWebContentsGuard)
  app.on('before-quit', handleBeforeQuit)
  app.on('second-instance', revealMainWindow)
  app.on('activate', () => {
    const window = getMainWindow()
    if (!window || window.isMinimized() || !window.isVisible()) revealMainWindow()
  })
  app.on('window-all-closed', () => {
    // The dialogs and splashes of the start come and go before there is a main window.
    if (mainWindowReveal.everCreated && process.platform !== 'darwin') app.quit()
  })
}

/** Every wait that is stored as a moment would last longer by the step. */
function watchWallClock(): void {
  onWallClockStepBack(stepMs => {
    BackoffManager.pullBackoffsBack(stepMs)
    pullSignInRetriesBack(stepMs)
  })
  trackCron(startWallClockWatch())
}

function registerUrlScheme(): void {
  try {
    app.setAsDefaultProtocolClient(URL_SCHEME)
  } catch (error) {
    console.error(`Register ${URL_SCHEME}:// protocol failed:`, error)
  }
}

function keepDefaultMailClient(): void {
  if (store.get('appSettings.dock.defaultMailClient') === true) app.setAsDefaultProtocolClient('mailto')
}
