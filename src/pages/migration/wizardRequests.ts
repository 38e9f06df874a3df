import { defineAsyncComponent, onMounted } from 'vue'
import type { ImapMigrationResult } from '#main/migration/imap/imapModel.ts'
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
  useEvent('migration:fda-resume-available', offerToGoOn)
  onMounted(offerToGoOn)
}

/** The wizard tells it, too, but copying goes on without it. */
function tellEndOfCopying({ success }: ImapMigrationResult): void {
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
