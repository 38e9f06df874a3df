import { defineAsyncComponent, onMounted } from 'vue'
import type { MailImportRequest, RestoreReport } from '#main/backup/channels.ts'
import { showDialog } from '#pages/composables/useDialog.ts'
import { useEvent } from '#pages/composables/useEvent.ts'
import { type NewToast, useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { sourcesOf } from './mailImport.ts'

const ExportDialog = defineAsyncComponent(() => import('./ExportDialog.vue'))
const ImportDialog = defineAsyncComponent(() => import('./ImportDialog.vue'))

/** For the main window: the dialogs that the File menu asks for, how a restore ended, and an import that did not end. */
export function useBackupNotices(): void {
  useEvent('import-export-requested', openRequestedDialog)
  onMounted(async () => {
    void openRequestedDialog()
    const report = await window.windowAPI.takeRestoreReport()
    if (report) useToast().add({ ...reportToast(report), timeoutMs: 0 })
    const unfinished = await window.channelAPI.invoke('unfinished-file-import')
    if (unfinished) offerToGoOn(unfinished)
  })
}

function offerToGoOn(unfinished: MailImportRequest): void {
  useToast().add({
    type: 'warning',
    title: t('backup.mailImport.title'),
    message: t('movingOver.interrupted', { program: sourcesOf(unfinished)[0]!.name }),
    timeoutMs: 0,
    action: { label: t('wizard.continue'), callback: () => void showDialog(ImportDialog, { unfinished }) },
  })
}

async function openRequestedDialog(): Promise<void> {
  const mode = await window.channelAPI.invoke('import-export:take-request')
  if (mode) await showDialog(mode === 'export' ? ExportDialog : ImportDialog)
}

function reportToast(report: RestoreReport): NewToast {
  if (!report.ok)
    return {
      type: 'error',
      title: t('backup.report.failed'),
      message: `${t('backup.report.unchanged')} ${report.error}`,
    }
  const held = report.outboxHeld + report.queueHeld + report.calendarHeld
  const keys = report.privateKeysUnreadable.pgp + report.privateKeysUnreadable.smime
  const setAgain = [
    report.lacksMasterPassword && t('settings.security.password'),
    report.lacksStartAtLogin && t('settings.general.startAtLogin'),
  ].filter(Boolean)
  const toDo = [
    report.hasOtherKey && t('backup.report.otherKey'),
    report.credentialsNotTransferred && t('backup.report.credentials'),
    report.integrationsNotTransferred.length > 0 &&
      t('backup.report.integrations', { names: report.integrationsNotTransferred.join(', ') }),
    setAgain.length > 0 && t('backup.report.setAgain', { names: setAgain.join(', ') }),
    report.scriptsSwitchedOff && t('backup.report.scripts'),
    keys > 0 && t('backup.report.keys', { count: keys }),
    held > 0 && t('backup.report.held', { count: held }),
  ].filter(Boolean)
  return {
    type: toDo.length > 0 ? 'warning' : 'success',
    title: t('backup.report.restored'),
    message: toDo.join(' '),
  }
}
