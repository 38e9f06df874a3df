import { db } from '#main/database/sqliteDatabase.ts'
import { readSmartFolders } from '#main/folders/operations/storedReferences.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import type { RuleCondition } from '../shared/ruleTypes.ts'
import { markRuleNeedsAttention } from './AutomationRuleAttentionDAO.ts'
import { readAutomationRules, replaceAutomationRules } from './AutomationRuleDAO.ts'
import {
  type RetiredFolders,
  rewriteRuleForLabelFolders,
  rewriteSmartFolderForLabelFolders,
} from './labelFolderRewrite.ts'
import { announceRulesChanged } from './ruleCache.ts'

/** Stores the rules that can be rewritten, and switches off and marks the others. Returns their names. */
export function adaptRulesToRetiredFolders(retired: RetiredFolders) {
  const judged = readAutomationRules().map(rule => ({
    rule,
    verdict: rewriteRuleForLabelFolders(rule, retired),
  }))
  if (judged.some(({ verdict }) => verdict.kind !== 'unchanged')) {
    const updatedAt = Date.now()
    replaceAutomationRules(
      judged.map(({ rule, verdict }) => {
        if (verdict.kind === 'rewritten') return { ...verdict.value, updatedAt }
        return verdict.kind === 'attention' ? { ...rule, enabled: false, updatedAt } : rule
      }),
    )
    for (const { rule, verdict } of judged) {
      if (verdict.kind === 'attention')
        markRuleNeedsAttention(rule, { reason: 'gmail-label-folders', labels: verdict.labels })
    }
    announceRulesChanged()
  }
  const namesOf = (kind: string) =>
    judged.filter(({ verdict }) => verdict.kind === kind).map(({ rule }) => rule.name)
  return { rulesRewritten: namesOf('rewritten'), rulesNeedingAttention: namesOf('attention') }
}

/** Saves the smart folders that can be rewritten; the others stay as they are. Returns their names. */
export function adaptSmartFoldersToRetiredFolders(retired: RetiredFolders) {
  const smartFoldersRewritten: string[] = []
  const smartFoldersNeedingAttention: string[] = []
  for (const { id, name, criteria } of readSmartFolders()) {
    const conditions = parseRowJsonArray<RuleCondition>(criteria.conditions)
    const verdict = rewriteSmartFolderForLabelFolders({ ...criteria, conditions }, retired)
    if (verdict.kind === 'unchanged') continue
    const isSaved =
      verdict.kind === 'rewritten' &&
      guarded('[gmail-labels] could not save a smart folder:', () =>
        db
          .prepare('UPDATE saved_searches SET criteria_json = ?, updated_at = ? WHERE id = ?')
          .run(JSON.stringify(verdict.value), Date.now(), id),
      )
    if (isSaved) smartFoldersRewritten.push(name)
    else smartFoldersNeedingAttention.push(name)
  }
  if (smartFoldersRewritten.length > 0) broadcast('saved-searches:changed')
  return { smartFoldersRewritten, smartFoldersNeedingAttention }
}
