import { hash } from 'node:crypto'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonArray, parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { mailboxRefLabels } from '#main/localCopy/folders/MailboxExistence.ts'
import { type AutomationRule, type RuleCondition, valueAsList } from '#main/search/shared/ruleTypes.ts'
import type { RuleAttentionMark } from '../channels.ts'
import { listAutomationRules } from './AutomationRuleDAO.ts'
import { missingMailboxRefsByRule } from './folderReferences.ts'

interface MarkRow {
  rule_id: string
  reason: RuleAttentionMark['reason']
  detail_json: string
  rule_digest: string
}

/** What the rule says. Ids, names and its switch play no part, so saving it back keeps its mark. */
function ruleDigest({ matchMode, conditions, actions }: AutomationRule): string {
  const plain = (value: unknown) => {
    if (Array.isArray(value)) return value.map(entry => String(entry ?? ''))
    if (value == null) return null
    return typeof value === 'object' ? JSON.stringify(value, Object.keys(value).sort()) : String(value)
  }
  const said = [
    matchMode,
    conditions.map(entry => [
      entry?.field,
      entry?.operator,
      plain(entry?.value),
      plain(entry?.secondaryValue),
    ]),
    actions.map(entry => [entry?.type, plain(entry?.value)]),
  ]
  return hash('sha256', JSON.stringify(said))
}

/** The mark stands until the rule is edited; switching it on again is no answer. */
export function markRuleNeedsAttention(rule: AutomationRule, { reason, labels }: RuleAttentionMark): void {
  db.prepare(`
    INSERT OR REPLACE INTO automation_rule_attention (rule_id, reason, detail_json, rule_digest, created_at)
    VALUES (@id, @reason, @detail, @digest, @now)
  `).run({
    id: rule.id,
    reason,
    detail: JSON.stringify({ labels }),
    digest: ruleDigest(rule),
    now: Date.now(),
  })
}

/** They match no mail any more. */
function rulesOfRemovedAccounts(rules: AutomationRule[]): AutomationRule[] {
  const existing = new Set(db.prepare<[], number>('SELECT id FROM mail_accounts').pluck().all())
  const isOfNone = (condition: RuleCondition | null) => {
    const named = valueAsList(condition?.value).map(Number)
    return (
      condition?.field === 'mail_account' &&
      ['equals', 'in'].includes(condition.operator) &&
      named.length > 0 &&
      named.every(id => id > 0 && !existing.has(id))
    )
  }
  return rules.filter(({ matchMode, conditions }) => matchMode === 'ALL' && conditions.some(isOfNone))
}

/** By rule id. Deletes the marks of rules that were edited or deleted; throws, and deletes none, on a failed read. */
export function rulesNeedingAttentionNow(): Record<string, RuleAttentionMark> {
  const rules = listAutomationRules()
  const marks = new Map<string, RuleAttentionMark>()
  for (const { id } of rulesOfRemovedAccounts(rules)) marks.set(id, { reason: 'missing-account', labels: [] })
  for (const [id, refs] of missingMailboxRefsByRule(rules))
    marks.set(id, { reason: 'missing-folders', labels: [], folders: mailboxRefLabels(refs) })

  // A stored mark wins: it says why the folder went.
  for (const row of db.prepare<[], MarkRow>('SELECT * FROM automation_rule_attention').all()) {
    const rule = rules.find(({ id }) => id === row.rule_id)
    if (rule && ruleDigest(rule) === row.rule_digest) {
      const labels = parseRowJsonArray(parseRowJsonObject(row.detail_json).labels).map(String)
      marks.set(rule.id, { reason: row.reason, labels })
    } else db.prepare('DELETE FROM automation_rule_attention WHERE rule_id = ?').run(row.rule_id)
  }
  return Object.fromEntries(marks)
}
