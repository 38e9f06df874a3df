/*
 * Runs the one-time repair and rebuild of conversations behind a splash window that shows its
 * progress. Without work to do, or during a sync, it returns before any window opens.
 */
import { isEmailSyncActive } from '#main/connections/SyncState.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { runStartupThreadMaintenance, shouldRunStartupThreadRebuild } from '#main/sync/threadRebuild.ts'
import { showStartupSplash, splashPhaseText, splashProgress } from './StartupSplash.ts'

/** The rebuild of all conversations that a new version asks for once. During a sync it waits for the next start. */
export async function runStartupThreadMaintenanceWithSplash(): Promise<void> {
  if (!shouldRunStartupThreadRebuild() || isEmailSyncActive()) return
  console.info('[Main] Starting one-time References repair + thread rebuild for this version')
  const splash = await showStartupSplash({
    title: t('startupSplash.title.optimizingMailbox'),
    phase: splashPhaseText('preparing'),
    hidePercentUntilUpdate: true,
    settleMs: 0,
  })
  const show = splashProgress(splash)
  try {
    // The two phases count different things, messages' references first and accounts otherwise, so
    // each passes its own pair of numbers and its own text.
    await runStartupThreadMaintenance(status =>
      status.phase === 'references'
        ? show(status.referencesProcessed, status.referencesTotal, 'updatingConversations')
        : show(status.processedAccounts, status.totalAccounts, 'organizingConversations'),
    )
  } finally {
    // Closes the splash after a failure too; the error itself goes on to the caller.
    splash.close()
  }
}
