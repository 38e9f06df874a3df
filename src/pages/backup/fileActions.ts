import type { FileMeta, Saved } from '#main/backup/channels.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { formatCount, formatDay, formatSize } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'

/** Each of these tells the user how it went. */

function tellRefusal({ error }: { error?: string }): void {
  if (error) useToast().add({ type: 'error', message: error, timeoutMs: 0 })
}

/** `notCarried` says what the file lacks by design. */
export async function saveFile(save: () => Promise<Saved>, notCarried = ''): Promise<void> {
  const saved = await save()
  if (!saved.success) return tellRefusal(saved)
  const title = t('backup.saved', { path: saved.path })
  const leftOut = saved.leftOut && t('backup.full.leftOut', { count: formatCount(saved.leftOut) })
  const message = [leftOut, notCarried].filter(Boolean).join(' ')
  if (message) useToast().add({ type: leftOut ? 'warning' : 'success', title, message, timeoutMs: 0 })
  else useToast().success(title)
}

export async function saveAsEml({ pid, subject, message_id }: MailSummary): Promise<void> {
  const saved = await window.windowAPI.saveMailAsEml({ pid, subject, message_id })
  if (saved.success) useToast().success(t('backup.saved', { path: saved.filePath }))
  else if (saved.error) useToast().error(t('mainProcess.toast.saveMailFailed'))
}

function origin({ version, exportedAt }: FileMeta): string {
  return version && exportedAt ? t('backup.origin', { date: formatDay(exportedAt), version }) : ''
}

export async function importSettings(): Promise<void> {
  const { windowAPI } = window
  const picked = await windowAPI.pickSettingsImport()
  if (!picked.success) return tellRefusal(picked)
  const isSure = await useConfirm().confirm({
    title: t('backup.settings.question'),
    message: `${origin(picked.meta)} ${t('backup.settings.consequence')}`.trim(),
    confirmLabel: t('backup.import'),
    variant: 'final',
  })
  if (!isSure) return windowAPI.cancelSettingsImport(picked.token)
  const applied = await windowAPI.applySettingsImport(picked.token)
  if (!applied.success) return tellRefusal(applied)
  useToast().success(t('backup.settings.imported'))
}

export async function restoreBackup(): Promise<void> {
  const { windowAPI } = window
  const picked = await windowAPI.pickFullBackupImport()
  if (!picked.success) return tellRefusal(picked)
  const { databaseBytes, unsent, replacesMail, endsEncryption } = picked.meta
  const texts = [
    origin(picked.meta),
    replacesMail && t('backup.full.consequence', { size: formatSize(databaseBytes) }),
    endsEncryption && t('wizard.privacy.plainText'),
    unsent > 0 && t('settings.accounts.removal.outbox', { count: formatCount(unsent) }),
  ]
  const isSure = await useConfirm().confirm({
    title: t(replacesMail ? 'backup.full.question' : 'backup.full.offer'),
    message: texts.filter(Boolean).join(' '),
    confirmLabel: t('backup.full.restoreAndRestart'),
    variant: replacesMail ? 'danger' : 'default',
  })
  if (!isSure) return windowAPI.cancelFullBackupImport(picked.token)
  const applied = await windowAPI.applyFullBackupImport(picked.token)
  if (applied.success) useToast().info(t('backup.full.restarting'))
  else tellRefusal(applied)
}
