/*
 * Writes a JSON report on the installation to a file that the user chooses. `exportReport` asks
 * for the place first, so a cancelled dialog costs no work, and then gathers system data,
 * settings, database counts and the structure of the rules. Settings pass through `scrub`, which
 * replaces listed paths and text that looks like an address or a file path. Browser version,
 * counts and rules each have a fallback, so a failure there still leaves a report.
 */
import { statSync } from 'node:fs'
import { release } from 'node:os'
import { getDatabasePath } from '#main/database/databaseFile.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { answerOrFailure, guarded } from '#main/foundation/failures.ts'
import { isRecord } from '#main/foundation/isRecord.ts'
import { writeFileOntoStick } from '#main/foundation/moveFile.ts'
import { parseRowJsonArray, type Row } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { app } from '#platform/app.ts'
import type { Saved } from './channels.ts'
import { askWhereToSave, CANCELED, currentMeta, JSON_FILES, newStamp } from './fileChoice.ts'

const REDACTED_VALUE = '[redacted]'
/**
 * Compared exactly with the paths that `scrub` builds, so an entry needs the full dotted path from
 * the top of the settings. A renamed setting has to be renamed here too.
 */
const PERSONAL_SETTING_PATHS = [
  'privacy.trustedSenders',
  'privacy.trustedImageDomains',
  'emailDetail.extraHeaders',
  'compose.ownWords',
  // These name folders, and people name folders after clients and illnesses.
  'startingMailboxId',
  'dock.badgeMailboxIds',
  'search.excludeMailboxIds',
  'sidebar.collapsedFolders',
]
/** An address anywhere, or the beginning of a file path. */
const PERSONAL_TEXT = /[^\s@<>"']@[^\s@<>"']|^(?:\/|~[/\\]|[a-z]:[/\\]|\\\\)/i

/**
 * Each text completes a `SELECT` and has to name its result `count`. The keys appear in the report
 * as they are, and `exceeds` accepts only these. Keys stored under the same fingerprint count
 * once.
 */
const COUNTED = {
  totalMails: 'COUNT(*) AS count FROM mails',
  totalThreads: 'COUNT(*) AS count FROM threads',
  totalAttachments: 'COUNT(*) AS count FROM attachments',
  totalContacts: 'COUNT(*) AS count FROM contacts WHERE is_deleted = 0',
  totalTags: 'COUNT(*) AS count FROM tags',
  totalMailAccounts: 'COUNT(*) AS count FROM mail_accounts',
  totalMailboxes: 'COUNT(*) AS count FROM mailboxes',
  totalAutomationRules: 'COUNT(*) AS count FROM automation_rules',
  totalPgpKeys: 'COUNT(DISTINCT fingerprint) AS count FROM pgp_keys',
  totalSignatures: 'COUNT(*) AS count FROM signatures',
  pendingSnoozes: `COUNT(*) AS count FROM snoozed_mails WHERE status = 'pending'`,
}
/**
 * Accounts with a NULL and with an empty provider fall into one group, `unknown`, because the
 * grouping uses the first result column and not the stored one.
 */
const PROVIDERS = `
  SELECT ifnull(nullif(provider, ''), 'unknown') AS provider, COUNT(*) AS count FROM mail_account_credentials GROUP BY 1`

export const diagnosticRequests = {
  'feedback:export-diagnostic': () => answerOrFailure('feedback:export-diagnostic error:', exportReport),
} satisfies Handlers

async function exportReport(): Promise<Saved> {
  const path = await askWhereToSave(`pendravell-diagnostic-${newStamp()}.json`, {
    title: t('mainProcess.fileDialog.exportDiagnosticReport'),
    filters: [JSON_FILES],
  })
  if (!path) return CANCELED
  const meta = currentMeta()
  const appSettings = store.get('appSettings')
  const databaseStats = await readDatabaseStats()
  // True only above the given number, so `multipleAccounts` needs at least 2. A count that is
  // absent after a database error becomes `NaN`, and every comparison with that is false.
  const exceeds = (name: keyof typeof COUNTED, least: number) => Number(databaseStats[name]) > least
  const report = {
    type: 'pendravell-diagnostic-report',
    ...meta,
    system: {
      appVersion: meta.version ?? 'unknown',
      platform: process.platform,
      arch: process.arch,
      osVersion: release(),
      browser: await guarded(
        'feedback:export-diagnostic browser failed:',
        () => app.readBrowserVersion(),
        'unknown',
      ),
      locale: app.getLocale() || 'unknown',
    },
    appSettings: isRecord(appSettings) ? scrub(appSettings, '') : null,
    databaseStats,
    automationRulesStructure: await guarded(
      'feedback:export-diagnostic automation rules failed:',
      readRuleShapes,
      [],
    ),
    featureUsage: {
      hasPgpKeys: exceeds('totalPgpKeys', 0),
      hasAutomationRules: exceeds('totalAutomationRules', 0),
      hasSignatures: exceeds('totalSignatures', 0),
      hasTags: exceeds('totalTags', 0),
      hasSnoozedMails: exceeds('pendingSnoozes', 0),
      multipleAccounts: exceeds('totalMailAccounts', 1),
    },
    notes:
      'This diagnostic report does not contain any email content, passwords, OAuth tokens, or personal data. It is safe to share with the developer for troubleshooting.',
  }
  await writeFileOntoStick(path, JSON.stringify(report, null, 2))
  return { success: true, path, meta }
}

async function readDatabaseStats(): Promise<Row> {
  // Filled one query at a time and declared outside the `try`, so that an error keeps the counts
  // read before it and adds an `error` field beside them.
  const stats: Row = {}
  try {
    for (const [name, counted] of Object.entries(COUNTED))
      stats[name] = (await dbAsync.get<{ count: number }>(`SELECT ${counted}`))?.count ?? 0
    stats.providerBreakdown = await dbAsync.all(PROVIDERS)
    const { size } = statSync(getDatabasePath())
    // `toFixed` returns text, hence the conversion back to a number: 1,572,864 bytes give `'1.50'`
    // and then 1.5.
    return { ...stats, dbSizeBytes: size, dbSizeMB: Number((size / 1024 / 1024).toFixed(2)) }
  } catch (error) {
    console.error('feedback:export-diagnostic db stats failed:', error)
    return { ...stats, error: 'Failed to read database statistics' }
  }
}

/** Never a rule's name or values. */
async function readRuleShapes(): Promise<Row[]> {
  const rules = await dbAsync.all<Row>(
    'SELECT enabled, match_mode, stop_processing, conditions_json, actions_json FROM automation_rules',
  )
  return rules.map(rule => {
    // The parsed lists can hold null entries. They still count, and such a condition appears as
    // `undefined:undefined`.
    const conditions = parseRowJsonArray<Row | null>(rule.conditions_json)
    const actions = parseRowJsonArray<Row | null>(rule.actions_json)
    return {
      enabled: Boolean(rule.enabled),
      matchMode: rule.match_mode,
      stopProcessing: Boolean(rule.stop_processing),
      conditionCount: conditions.length,
      conditionTypes: conditions.map(condition => `${condition?.field}:${condition?.operator}`),
      actionCount: actions.length,
      actionTypes: actions.map(action => action?.type),
    }
  })
}

/**
 * Walks the settings and returns a copy with the personal parts replaced. The listed paths are
 * checked before the type of the value, so a whole list or object goes at once: three ids under
 * `search.excludeMailboxIds` become `{ redacted: true, count: 3 }`.
 */
function scrub(value: unknown, path: string): unknown {
  // The top level has an empty path and adds no dot, so `dock` leads to `dock.badgeMailboxIds`.
  // Positions in arrays become parts of the path as well.
  const below = (name: string | number) => (path ? `${path}.${name}` : String(name))
  if (PERSONAL_SETTING_PATHS.includes(path)) return { redacted: true, count: countOf(value) }
  // One match replaces the whole text, not just the matching piece.
  if (typeof value === 'string') return PERSONAL_TEXT.test(value) ? REDACTED_VALUE : value
  if (Array.isArray(value)) return value.map((entry, index) => scrub(entry, below(index)))
  if (!isRecord(value)) return value
  // Names are tested too, as a setting can be keyed by an address. Redacted names within one
  // object coincide, and the last entry remains. The path goes on with the real name, so listed
  // paths below it still match.
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      PERSONAL_TEXT.test(name) ? REDACTED_VALUE : name,
      scrub(member, below(name)),
    ]),
  )
}

/**
 * Lists and objects give their number of entries, null and empty text give 0, and any other single
 * value gives 1.
 */
function countOf(value: unknown): number {
  if (value === null || value === '') return 0
  return typeof value === 'object' ? Object.keys(value).length : 1
}
