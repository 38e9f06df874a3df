import type { MessageKey } from '#main/i18n/mainI18n.ts'
import type { ProfileScanResult } from '#main/migration/importModel.ts'
import type {
  ImportNote,
  MailFolderImportResult,
  MigrationSessionResult,
} from '#main/migration/importResults.ts'
import { CLIENT_DISPLAY_NAMES, type ClientId } from '#main/migration/shared/clients.ts'
import { mailCountsText } from '#pages/backup/mailImport.ts'
import { formatCount, formatSize } from '#pages/formats.ts'
import { i18n, t } from '#pages/i18n.ts'
import type { Kind } from './movingOver.ts'

/** How the English warning of each code begins: a scan lists codes and warnings apart. */
const WARNING_STARTS: Record<string, string> = {
  'pop-accounts-not-set-up': 'POP accounts are not set up. Left out: ',
  'thunderbird-pop-accounts': 'POP accounts are not set up. The mails',
  'outlook-no-registry-accounts': 'No email accounts found in Outlook',
  'outlook-cloud-only-accounts': 'No importable accounts found',
  'outlook-rules-server-side': 'Outlook rules are stored server-side',
  'emclient-rules-unreadable': 'eM Client rules that could not be read: ',
}

interface Outcome {
  id: string
  name: string
  isDone: boolean
  lines: string[]
}

function noteText({ code, params = {} }: ImportNote, inEnglish = code): string {
  if (code === 'account-oauth-skipped') return t('accountWizard.access.signInOnly', { provider: 'Microsoft' })
  const key = `movingOver.notes.${code}` as MessageKey
  return i18n.global.te(key, 'en') ? t(key, params) : inEnglish
}

const noteTexts = (notes: ImportNote[], inEnglish: string[]) =>
  notes.map((note, at) => noteText(note, inEnglish[at]))

export function scanWarnings({ warnings, warningCodes = [] }: ProfileScanResult): string[] {
  return warnings.map(warning => {
    const code = warningCodes.find(one => WARNING_STARTS[one] && warning.startsWith(WARNING_STARTS[one]))
    return code
      ? noteText({ code, params: { names: warning.slice(WARNING_STARTS[code]!.length) } }, warning)
      : warning
  })
}

/** Their own folders are not read, and they can write them to files. */
const KEEP_MAIL_HERE: ClientId[] = ['apple-mail', 'em-client', 'evolution', 'claws-mail', 'kmail']

export function localMailStays(client: ClientId | undefined): string | undefined {
  if (!client || !KEEP_MAIL_HERE.includes(client)) return undefined
  return t('movingOver.mailStays', { program: CLIENT_DISPLAY_NAMES[client] })
}

const PREVIEW_LENGTH = 120

/** Enough of a signature's text to see what file it came from. */
function beginningOf(html: string): string {
  const text = new DOMParser().parseFromString(html, 'text/html').body.textContent.replace(/\s+/g, ' ').trim()
  return text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH)}…` : text
}

export function itemsOf(scan: ProfileScanResult): Record<Kind, { id: string; label: string }[]> {
  const named = (items: { id: string; name: string }[]) => items.map(({ id, name }) => ({ id, label: name }))
  return {
    accounts: scan.accounts.map(({ id, email, displayName, aliases = [] }) => ({
      id,
      label: [email || displayName, ...aliases.map(alias => alias.email)].join(', '),
    })),
    mailFolders: (scan.mailFolders ?? []).map(({ id, storeName, levels, bytes }) => ({
      id,
      label: `${[storeName, ...levels.map(({ name }) => name)].join(' / ')} (${formatSize(bytes)})`,
    })),
    rules: named(scan.rules),
    signatures: scan.signatures.map(({ id, name, outsideFile, contentHtml }) => ({
      id,
      label: outsideFile ? `${name} (${outsideFile}): ${beginningOf(contentHtml)}` : name,
    })),
    tags: named(scan.tags),
  }
}

export function outcomesOf(result: MigrationSessionResult): Record<Kind, Outcome[]> {
  return {
    accounts: result.accounts.map(account => ({
      id: account.sourceAccount.id,
      name: account.sourceAccount.email || account.sourceAccount.displayName,
      isDone: account.success && !account.requiresAuthentication,
      lines: [
        ...noteTexts(account.errorNotes, account.errors),
        ...noteTexts(account.warningNotes, account.warnings),
      ],
    })),
    mailFolders: result.mailFolders.map(folder => ({
      id: folder.sourceFolder.id,
      name: folder.targetLevels.join(' / '),
      isDone: folder.success,
      lines: folderLines(folder),
    })),
    rules: result.rules.map(({ success, sourceRule, skipNote, skipReason, notes, mappingNotes }) => ({
      id: sourceRule.id,
      name: sourceRule.name,
      isDone: success,
      lines: [...(skipNote ? [noteText(skipNote, skipReason)] : []), ...noteTexts(notes, mappingNotes)],
    })),
    signatures: result.signatures.map(({ success, sourceSignature, defaultFor, errors }) => ({
      id: sourceSignature.id,
      name: sourceSignature.name,
      isDone: success,
      lines: success && defaultFor.length === 0 ? [t('movingOver.signatureUnassigned')] : errors,
    })),
    tags: result.tags.map(({ success, sourceTag, errors }) => ({
      id: sourceTag.id,
      name: sourceTag.name,
      isDone: success,
      lines: errors.map(code => noteText({ code: `tag-${code}` }, code)),
    })),
  }
}

function folderLines({
  imported,
  duplicates,
  deleted,
  failed,
  canceled,
  error,
}: MailFolderImportResult): string[] {
  const counts = mailCountsText([
    { importedCount: imported, skippedCount: duplicates, deletedCount: deleted, errorCount: failed },
  ])
  return [
    counts,
    error && t(`movingOver.folderErrors.${error}`),
    canceled && t('backup.mailImport.stopped'),
  ].flatMap(line => line || [])
}

export function outcomeHeading(kind: Kind, outcomes: Outcome[]): string {
  const done = formatCount(outcomes.filter(({ isDone }) => isDone).length)
  return t('movingOver.doneOf', {
    kind: t(`movingOver.kinds.${kind}`),
    done,
    total: formatCount(outcomes.length),
  })
}
