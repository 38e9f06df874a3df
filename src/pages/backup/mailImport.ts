import type { MailFile, MailImportRequest, MailImportResult } from '#main/backup/channels.ts'
import { base64Of } from '#pages/composables/base64Of.ts'
import type { NewToast } from '#pages/composables/useToast.ts'
import { formatCount } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { reasonFor } from '#pages/reasons.ts'

export type ImportSource = { name: string } & MailFile

const COUNTS = [
  'importedCount',
  'skippedCount',
  'deletedCount',
  'errorCount',
  'uncertainCount',
  'takeoutUnknownCount',
] as const

type MailCounts = Pick<MailImportResult, (typeof COUNTS)[number]>

/** Many programs give their mbox files no extension. */
export async function sourceOfFile(file: File): Promise<ImportSource> {
  const format =
    (['eml', 'emlx'] as const).find(extension => file.name.toLowerCase().endsWith(`.${extension}`)) ?? 'mbox'
  const filePath = await window.windowAPI.getPathForFile(file)
  if (filePath) return { name: file.name, format, filePath }
  // The import refuses a file without content, as this is when it cannot be read.
  return { name: file.name, format, fileContent: await base64Of(file).catch(() => '') }
}

export const folderNameFor = ({ name }: ImportSource) => name.replace(/\.(mbox|mbx|emlx?)$/i, '')

/** On this computer alone. Where the name is taken, the folder gets a number; null when there can be none. */
export async function createFolder(
  name: string,
): Promise<Pick<MailImportRequest, 'mail_account_id' | 'mailbox_path'> | null> {
  for (let number = 1; ; number++) {
    const created = await window.localAccountAPI.createMailbox(number > 1 ? `${name} ${number}` : name)
    if (created.ok)
      return { mail_account_id: created.mailbox.mail_account_id, mailbox_path: created.mailbox.path }
    if (created.code !== 'already-exists' && created.code !== 'reserved-name') return null
  }
}

export function sourcesOf({ format, filePath, isDirectory, more = [] }: MailImportRequest): ImportSource[] {
  const nameOf = (path = '') => path.split(/[\\/]/).at(-1)!
  return [{ format, filePath, isDirectory }, ...more].map(file => ({ name: nameOf(file.filePath), ...file }))
}

/** What goes to the main process at once: all files that it reads by itself, and each other one alone. */
export function requestsFor(sources: readonly ImportSource[]): MailFile[][] {
  const files = sources.map(({ name: _, ...file }) => file)
  const onDisk = files.filter(({ filePath }) => filePath)
  const sent = files.filter(({ filePath }) => !filePath)
  return [onDisk, ...sent.map(file => [file])].filter(({ length }) => length > 0)
}

/** A sentence for each kind of outcome that occurred. */
export function mailCountsText(results: MailCounts[]): string {
  return COUNTS.flatMap(name => {
    const count = results.reduce((sum, result) => sum + (result[name] ?? 0), 0)
    return count > 0 ? t(`backup.mailImport.${name}`, { count: formatCount(count) }) : []
  }).join(' ')
}

export function importToast(results: MailImportResult[], wasStopped: boolean): NewToast {
  const refusals = new Set(results.flatMap(({ error }) => (error ? (reasonFor(error) ?? error) : [])))
  const message = [mailCountsText(results), ...refusals].join(' ').trim() || t('backup.mailImport.nothing')
  const toast = (type: NewToast['type'], title: string) => ({ type, title, message, timeoutMs: 0 })
  if (wasStopped) return toast('info', t('backup.mailImport.stopped'))
  if (!results.some(({ success }) => success)) return toast('error', t('backup.mailImport.failed'))
  const isFlawless = results.every(
    ({ success, errorCount, uncertainCount }) => success && !errorCount && !uncertainCount,
  )
  return toast(isFlawless ? 'success' : 'warning', t('notifications.importCompleteTitle'))
}
