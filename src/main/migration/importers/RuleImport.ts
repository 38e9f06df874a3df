/*
 * Turns one parsed rule into a stored automation rule, or into a result that tells why it was
 * skipped or failed. The caller passes the same lostGuards list for its rules in their order,
 * since a guard lost earlier affects the rules after it. importMapped maps a rule first without
 * the database to judge it, then through mapWithDatabase, which may create tags. A rule equal in
 * meaning to a stored one is not inserted again but reported with the stored id.
 */
import { isDeepStrictEqual } from 'node:util'
import { accountIdsForAddress } from '#main/accounts/AccountSetupMatch.ts'
import {
  getAutomationRuleById,
  insertAutomationRule,
  listAutomationRules,
  sanitizeAutomationRule,
} from '#main/automation/store/AutomationRuleDAO.ts'
import { announceRulesChanged } from '#main/automation/store/ruleCache.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import { tagIdForKeyword, tagIdForName } from '#main/tags/keywords/TagKeywordStore.ts'
import { resolveOrAdoptKeyword } from '#main/tags/keywords/tagAdoption.ts'
import { announceTagsUpdated } from '#main/tags/TagsUpdatedBroadcast.ts'
import type { ParsedMailFolder, ParsedRule } from '../importModel.ts'
import type { RuleImportResult } from '../importResults.ts'
import { canImport, mapRule } from '../mapping/RuleMapper.ts'
import { mappedAction } from '../mapping/ruleVocabulary.ts'
import { CLIENT_DISPLAY_NAMES } from '../shared/clients.ts'
import {
  accountForServer,
  recordPendingRuleFolders,
  resolveImportedRuleFolder,
} from './ImportedRuleFolderTargets.ts'

const NEVER_IMPORTED_ACTIONS = ['forward', 'reply', 'delete_from_server']

/**
 * `lostGuards` gathers the rules that kept mails from later ones and do not do so here, or not for all of them.
 * Among those mails may be some that a later rule would delete.
 */
export function importRule(
  source: ParsedRule,
  skipIncompatible: boolean,
  lostGuards: ParsedRule[],
  mailFolders: readonly ParsedMailFolder[] = [],
): RuleImportResult {
  // When the lost guard or this rule names no account, it may concern the same mails, so that
  // counts as a match. Otherwise the two accounts must be deeply equal.
  const lacksGuard =
    source.lacksGuard ||
    lostGuards.some(
      ({ account }) => !account || !source.account || isDeepStrictEqual(account, source.account),
    )
  const result = importMapped(source, skipIncompatible, lacksGuard, mailFolders)
  // Codes beginning with condition- or action-folder- mark a rule that no longer does quite what
  // its source did. The code actions-not-imported does not match, so losing a forward alone does
  // not count as reduced.
  const isReduced = result.notes.some(({ code }) => /^(condition|action-folder)-/.test(code))
  // Read back from the store, since the id may belong to a rule known from before that the user
  // has switched off. A skipped or failed rule has no id and so is not in force.
  const isInForce = !isReduced && getAutomationRuleById(result.createdRuleId)?.enabled
  // Added after the rule's own import, so a rule never counts as its own lost guard.
  if (isGuard(source) && !isInForce) lostGuards.push(source)
  return result
}

/** Whether it kept mails from later rules, other than by deleting them. */
export function isGuard({ enabled, stopProcessing, runsOnNewMail, actions }: ParsedRule): boolean {
  const deletes = actions.some(({ type }) => mappedAction(type) === 'move_to_trash')
  // An unknown runsOnNewMail counts as running, while stopProcessing must be stated as true.
  return enabled && stopProcessing === true && runsOnNewMail !== false && !deletes
}

function importMapped(
  sourceRule: ParsedRule,
  skipIncompatible: boolean,
  lacksGuard: boolean,
  mailFolders: readonly ParsedMailFolder[],
): RuleImportResult {
  const failed = { success: false, sourceRule, mappingNotes: [], notes: [] }
  const skipped = (code: string, skipReason: string) => ({
    ...failed,
    wasSkipped: true,
    skipReason,
    skipNote: { code },
  })
  const verdict = canImport(sourceRule)
  // Type names are compared in lower case. The finding leads to a skip when skipIncompatible is
  // set, and otherwise to a note on a rule imported without these actions.
  const losesActions = sourceRule.actions.some(({ type }) =>
    NEVER_IMPORTED_ACTIONS.includes(type.toLowerCase()),
  )
  // Without skipIncompatible the verdict is ignored, and the rule goes on with whatever can be
  // mapped.
  if (skipIncompatible && !verdict.canImport) return skipped(verdict.code, verdict.reason)
  if (skipIncompatible && losesActions)
    return skipped(
      'skip-unsupported-actions',
      'Contains unsupported actions (forward, reply, or delete from server)',
    )

  // The English text and the code are added together, so that both lists tell of the lost actions.
  // It serves the trial as well as the final mapping.
  const notesOf = ({ warnings, notes }: ReturnType<typeof mapRule>) => ({
    mappingNotes: losesActions
      ? [...warnings, 'Some actions were not imported: forward, reply, delete from server']
      : warnings,
    notes: losesActions ? [...notes, { code: 'actions-not-imported' }] : notes,
  })
  // Without the database first, so that a hopeless rule makes no tags.
  const trial = mapRule(sourceRule)
  // A rule needs at least one condition and one action. This holds even when skipIncompatible is
  // off.
  if (trial.rule.conditions.length === 0 || trial.rule.actions.length === 0)
    return {
      ...skipped('skip-nothing-after-mapping', 'No valid conditions or actions after mapping'),
      ...notesOf(trial),
    }
  try {
    const mapped = mapWithDatabase(sourceRule, lacksGuard, mailFolders)
    const { rule, warnings, notes, pendingFolders } = mapped
    // Checked again, since mapping with the database's accounts, folders and tags can end
    // differently from the trial. When both lists are empty, conditions are the ones named.
    const missing = (['conditions', 'actions'] as const).find(part => rule[part].length === 0)
    if (missing)
      return {
        ...failed,
        mappingNotes: [...warnings, `No valid ${missing} after mapping`],
        notes: [...notes, { code: 'skip-nothing-after-mapping' }],
      }
    // The new rule is sanitized before the comparison, so that differences which sanitizing
    // removes do not make it look new.
    const known = listAutomationRules().find(
      stored => meaningOf(stored) === meaningOf(sanitizeAutomationRule(rule)),
    )
    // The stored rule is left as it is: nothing is inserted, no folders are recorded as pending
    // and no change is announced.
    if (known) return { success: true, sourceRule, createdRuleId: known.id, ...notesOf(mapped) }
    const { id } = insertAutomationRule(rule)
    // Needs the id from the insert, and comes before the announcement so that the rule's pending
    // folders are recorded by then.
    recordPendingRuleFolders(id, pendingFolders)
    announceRulesChanged()
    return { success: true, sourceRule, createdRuleId: id, ...notesOf(mapped) }
  } catch (error) {
    console.error('[Migration] Failed to create rule:', error)
    const message = errorMessage(error)
    // The error becomes a failed result instead of being thrown, so the caller can go on with
    // further rules.
    return { ...failed, mappingNotes: [message], notes: [{ code: 'error', params: { message } }] }
  }
}

/** Equal for a rule that an earlier import has brought, also when the user has switched it off since. */
function meaningOf({ name, matchMode, stopProcessing, conditions, actions }: AutomationRule): string {
  // Reduced to lists of fixed order, so that neither further fields nor the order of keys affects
  // the text. The order of conditions and actions does count: the same two actions swapped make
  // another rule.
  const tests = conditions.map(({ field, operator, value }) => [field, operator, value])
  return JSON.stringify([
    name,
    matchMode,
    stopProcessing,
    tests,
    actions.map(({ type, value }) => [type, value]),
  ])
}

function mapWithDatabase(source: ParsedRule, lacksGuard: boolean, mailFolders: readonly ParsedMailFolder[]) {
  // When several accounts have the address, the first one is taken. A missing address is looked up
  // as an empty one.
  const resolveAccount = (address = '') => accountIdsForAddress(db, address)[0]
  return mapRule(source, {
    resolveTag: tagIdForImportedKey,
    resolveAccount,
    // The server identifies the account more closely, so the address is asked only when no server
    // is given or no account belongs to it.
    resolveBoundAccount: ({ server, address }) =>
      (server && accountForServer(server.host, server.username)) ?? resolveAccount(address),
    resolveFolder: (target, context) =>
      resolveImportedRuleFolder(target, { ...context, mailFolders, ownServer: source.account?.server }),
    lacksGuard,
    description: t('migrationImport.ruleDescription', { client: CLIENT_DISPLAY_NAMES[source.sourceClient] }),
    fallbackName: t('migrationImport.ruleFallbackName'),
  })
}

/**
 * The value is the keyword on the other program's mails, also when its tag was not chosen for the import. Programs
 * that keep their tags to themselves write the tag's name, which need not be one.
 */
function tagIdForImportedKey(value: string): number | undefined {
  const keyword = value.trim()
  if (!keyword) return undefined
  // A known keyword comes first, then adopting it as a new one, and a tag of that name comes last,
  // for texts that gave no tag as a keyword. Changed tags are announced only when adopting created
  // one.
  const known = tagIdForKeyword(keyword)
  if (known) return known
  const adopted = resolveOrAdoptKeyword(keyword)
  if (adopted?.created) announceTagsUpdated()
  return adopted?.tagId ?? tagIdForName(keyword) ?? undefined
}
