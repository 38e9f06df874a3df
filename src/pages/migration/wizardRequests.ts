/*
 * Opens the two migration wizards and offers to go on with a migration that stopped halfway. The
 * window that calls the composable listens for events from elsewhere and, once mounted, also asks
 * the main process for work left over from before. Both paths end in the same few functions, which
 * either open a wizard at once or add a toast whose button opens it.
 */
import { defineAsyncComponent, onMounted } from 'vue'
import type { ImapMigrationResult } from '#main/migration/imap/imapModel.ts'
import { CLIENT_DISPLAY_NAMES } from '#main/migration/shared/clients.ts'
import { openDialog, showDialog } from '#pages/composables/useDialog.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'

const MovingOverWizard = defineAsyncComponent(() => import('./MovingOverWizard.vue'))
const ServerMigrationWizard = defineAsyncComponent(() => import('./ServerMigrationWizard.vue'))

export const showMovingOverWizard = () => void showDialog(MovingOverWizard)
export const showServerMigrationWizard = () => void showDialog(ServerMigrationWizard)

/** For the main window, which shows the wizards that a menu or another window asks for. */
export function useMigrationRequests(): void {
  useEvent('open-migration-wizard', showMovingOverWizard)
  useEvent('open-imap-migration-wizard', showServerMigrationWizard)
  useEvent('imap-migrate:complete', tellEndOfCopying)
  // The same function serves the event and the mount, so a resume that became available before
  // this window listened is still offered. It asks for the pending state itself and takes nothing
  // from the event.
  useEvent('migration:fda-resume-available', offerToGoOn)
  onMounted(offerToGoOn)
  onMounted(offerUnfinishedImport)
  onMounted(offerUnfinishedCopying)
}

/** The wizard tells it, too, but copying goes on without it. */
function tellEndOfCopying({ success }: Pick<ImapMigrationResult, 'success'>): void {
  // The open view is compared by identity, which works because the same component constant goes to
  // showDialog above.
  if (openDialog.value?.view === ServerMigrationWizard) return
  useToast().add({
    type: success ? 'success' : 'warning',
    title: t('serverMigration.title'),
    message: t(success ? 'serverMigration.done' : 'serverMigration.notDone'),
    timeoutMs: 0,
    action: success ? undefined : { label: t('wizard.continue'), callback: showServerMigrationWizard },
  })
}

async function offerToGoOn(): Promise<void> {
  if (!(await window.migrationAPI.getPendingFdaResume())) return
  const action = { label: t('wizard.continue'), callback: showMovingOverWizard }
  useToast().add({ type: 'info', message: t('movingOver.accessGranted'), timeoutMs: 0, action })
}

async function offerUnfinishedImport(): Promise<void> {
  const unfinished = await window.migrationAPI.getUnfinished()
  if (!unfinished) return
  // Used directly while the import is running, and as the button of the toast when it is not.
  const goOn = () => void showDialog(MovingOverWizard, { goesOn: true })
  // The window was closed meanwhile.
  if (unfinished.isRunning) return goOn()
  useToast().add({
    type: 'warning',
    title: t('movingOver.title'),
    message: t('movingOver.interrupted', { program: CLIENT_DISPLAY_NAMES[unfinished.client] }),
    timeoutMs: 0,
    action: { label: t('wizard.continue'), callback: goOn },
  })
}

async function offerUnfinishedCopying(): Promise<void> {
  const session = await window.imapMigrationAPI.getSession()
  // A session with neither progress nor result was begun but has no outcome to show, so it is told
  // like a failed copying, with the button to continue.
  if (session && !session.progress && !session.result) tellEndOfCopying({ success: false })
}
