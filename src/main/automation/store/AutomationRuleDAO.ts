import { randomUUID } from 'node:crypto'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { withBareAddress } from '#main/search/shared/conditionValidation.ts'
import {
  type AutomationRule,
  MATCH_MODES,
  type RuleAction,
  type RuleCondition,
} from '#main/search/shared/ruleTypes.ts'

// Whoever changes the list calls `announceRulesChanged` afterwards. What cannot be read throws: saved back, an empty
// list in its place would delete every rule.

const INSERT_RULE = `
  INSERT INTO automation_rules
    (id, name, description, enabled, match_mode, stop_processing, conditions_json, actions_json, created_at, updated_at)
  VALUES (@id, @name, @description, @enabled, @matchMode, @stopProcessing, @conditionsJson, @actionsJson, @createdAt, @updatedAt)`

/** Takes a record, a row or a mix of the two. Never throws. */
export function sanitizeAutomationRule(given: unknown): AutomationRule {
  const raw: Record<string, unknown> = Object(given)
  const mode = String(raw.matchMode || raw.match_mode).toUpperCase()
  const listOf = <Entry>(list: unknown, json: unknown): Entry[] =>
    Array.isArray(list) ? list : parseRowJsonArray(json)
  const timeOf = (value: unknown) =>
    value != null && Number.isFinite(Number(value)) ? Number(value) : Date.now()
  return {
    id: raw.id ? String(raw.id) : randomUUID(),
    name: String(raw.name || 'Automation rule'),
    description: typeof raw.description === 'string' ? raw.description : '',
    enabled: raw.enabled !== false && raw.enabled !== 0,
    matchMode: MATCH_MODES.find(known => known === mode) ?? 'ALL',
    stopProcessing: raw.stopProcessing === true || raw.stop_processing === 1,
    conditions: listOf<RuleCondition>(raw.conditions, raw.conditions_json)
      .map(withBareAddress)
      .map(normalizeSenderCondition),
    actions: listOf<RuleAction>(raw.actions, raw.actions_json),
    createdAt: timeOf(raw.createdAt ?? raw.created_at),
    updatedAt: timeOf(raw.updatedAt ?? raw.updated_at),
  }
}

/** "from" also compares display names, where any sender can put somebody else's address. */
function normalizeSenderCondition<Condition extends Partial<RuleCondition>>(condition: Condition): Condition {
  const namesAddress =
    condition?.field === 'from' && typeof condition.value === 'string' && condition.value.includes('@')
  return namesAddress ? { ...condition, field: 'from_address' } : condition
}

/** In the order of evaluation. */
export function listAutomationRules(): AutomationRule[] {
  return prepared(db, 'SELECT * FROM automation_rules ORDER BY created_at, rowid')
    .all()
    .map(sanitizeAutomationRule)
}

export function getAutomationRuleById(id: unknown): AutomationRule | undefined {
  return listAutomationRules().find(rule => rule.id === String(id ?? ''))
}

/** All or nothing. A rule that somebody added since the caller read its list is lost. */
export function replaceAutomationRules(given: readonly unknown[]): AutomationRule[] {
  const rules = given.map(sanitizeAutomationRule)
  db.transaction(() => {
    deleteAllAutomationRules()
    rules.forEach(writeRule)
  }).immediate()
  return rules
}

/** Under a new id, and last in the order even when the clock was set back. */
export function insertAutomationRule(given: unknown): AutomationRule {
  const now = Math.max(Date.now(), listAutomationRules().at(-1)?.createdAt ?? 0)
  const rule = { ...sanitizeAutomationRule(given), id: randomUUID(), createdAt: now, updatedAt: now }
  writeRule(rule)
  return rule
}

export function deleteAutomationRule(id: unknown): boolean {
  return db.prepare('DELETE FROM automation_rules WHERE id = ?').run(String(id ?? '')).changes > 0
}

export function deleteAllAutomationRules(): number {
  return db.prepare('DELETE FROM automation_rules').run().changes
}

function writeRule({ conditions, actions, ...rule }: AutomationRule): void {
  prepared(db, INSERT_RULE).run({
    ...rule,
    enabled: Number(rule.enabled),
    stopProcessing: Number(rule.stopProcessing),
    conditionsJson: JSON.stringify(conditions),
    actionsJson: JSON.stringify(actions),
  })
}
