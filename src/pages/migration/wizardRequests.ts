import { defineAsyncComponent, onMounted } from 'vue'
import { showDialog } from '#pages/composables/useDialog.ts'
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
  useEvent('migration:fda-resume-available', offerToGoOn)
  onMounted(offerToGoOn)
}

async function offerToGoOn(): Promise<void> {
  if (!(await window.migrationAPI.getPendingFdaResume())) return
  const action = { label: t('wizard.continue'), callback: showMovingOverWizard }
  useToast().add({ type: 'info', message: t('movingOver.accessGranted'), timeoutMs: 0, action })
}
