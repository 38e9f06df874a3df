import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import { listAutomationRules } from './AutomationRuleDAO.ts'
import { missingMailboxRefsByRule } from './folderReferences.ts'

/** Everything that a run depends on, as one text: far cheaper to compare than the rules are to parse. */
const TABLE_AS_TEXT = `
  SELECT group_concat(
    concat_ws(char(31), id, name, enabled, match_mode, stop_processing, conditions_json, actions_json, created_at), char(30)
  ) AS text FROM automation_rules`

let cached: { text: string | null; rules: readonly AutomationRule[] } = { text: null, rules: [] }
/** The missing folders of each paused rule, as last logged. */
const loggedPauses = new Map<string, string>()

/**
 * The table as it is now, also after a change that nobody announced. The caller must not change the rules. Throws when
 * it can't be read: without rules, an arrived mail would count as dealt with.
 */
export function getAutomationRulesSnapshot(): readonly AutomationRule[] {
  const { text } = prepared<{ text: string | null }>(db, TABLE_AS_TEXT).get()!
  if (text !== cached.text) cached = { text, rules: listAutomationRules() }
  return cached.rules
}

/** Tells the windows of the stored list, and returns it. */
export function announceRulesChanged(): AutomationRule[] {
  const rules = listAutomationRules()
  guarded('broadcast automation-rules-updated failed:', () => broadcast('automation-rules-updated', rules))
  return rules
}

/**
 * A rule that names a folder that is gone pauses as a whole: without its move, it would still mark a mail
 * that stays where it is.
 */
export function getExecutableRules(rules: readonly AutomationRule[]): AutomationRule[] {
  const enabled = rules.filter(rule => rule.enabled)
  const missing = missingMailboxRefsByRule(enabled)
  for (const { id } of enabled) logPause(id, missing.get(id))
  return enabled.filter(rule => !missing.has(rule.id))
}

function logPause(ruleId: string, missing: string[] | undefined): void {
  if (!missing) return void loggedPauses.delete(ruleId)
  if (loggedPauses.get(ruleId) === missing.join('\n')) return
  loggedPauses.set(ruleId, missing.join('\n'))
  console.warn(`[automation] rule ${ruleId} paused: ${missing.length} folder(s) it names no longer exist`)
}
