/*
 * Builds the windowAPI requests for full backups, settings transfer, diagnostic export and for
 * saving or printing single mails. Backup and settings imports are each split into a pick, a
 * cancel and an apply request, so the page can stop between choosing a file and applying it. Each
 * method is a bound request without a wrapper.
 */
import type { Calls } from '../../calls.ts'

export function backupBridge({ request, allow }: Calls) {
  // The mailbox export and mail file import channels are only allowed by name; the methods below
  // do not cover them.
  allow('export-mailbox-as-mbox', 'export-mailboxes', 'export-progress')
  allow('import-mails-from-file', 'unfinished-file-import', 'cancel-import', 'import-progress')
  return {
    windowAPI: {
      exportFullBackup: request('backup:export-full'),
      pickFullBackupImport: request('backup:import-full-pick'),
      cancelFullBackupImport: request('backup:import-full-cancel'),
      applyFullBackupImport: request('backup:import-full-apply'),
      takeRestoreReport: request('backup:take-restore-report'),
      exportSettings: request('settings:export'),
      pickSettingsImport: request('settings:import-pick'),
      cancelSettingsImport: request('settings:import-cancel'),
      applySettingsImport: request('settings:import-apply'),
      exportDiagnosticReport: request('feedback:export-diagnostic'),
      chooseEmlxFiles: request('choose-emlx-files'),
      saveMailAsEml: request('save-mail-as-eml'),
      getRawEml: request('get-raw-eml'),
      getMailHeaders: request('get-mail-headers'),
      printCurrentWindow: request('print-current-window'),
    },
  }
}
