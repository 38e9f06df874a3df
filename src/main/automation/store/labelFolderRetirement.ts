/*
 * Applies the rewrite verdicts to stored rules and smart folders whose label folders are retired,
 * and reports names by outcome. Rules are judged together and replaced as one list, then marked,
 * then announced; smart folders are saved one by one. Unchanged entries appear in neither list of
 * names.
 */
import { guarded } from '#main/foundation/failures.ts'
import { listSmartFolders, updateSmartFolder } from '#main/search/smartFolders/SmartFolderStore.ts'
import { markRuleNeedsAttention } from './AutomationRuleAttentionDAO.ts'
import { listAutomationRules, replaceAutomationRules } from './AutomationRuleDAO.ts'
import {
  type RetiredFolders,
  rewriteRuleForLabelFolders,
  rewriteSmartFolderForLabelFolders,
} from './labelFolderRewrite.ts'
import { announceRulesChanged } from './ruleCache.ts'

/** Stores the rules that can be rewritten, and switches off and marks the others. Returns their names. */
export function adaptRulesToRetiredFolders(retired: RetiredFolders) {
  const judged = listAutomationRules().map(rule => ({
    rule,
    verdict: rewriteRuleForLabelFolders(rule, retired),
  }))
  const updatedAt = Date.now()
  const adapted = judged.map(({ rule, verdict }) => {
    if (verdict.kind === 'rewritten') return { ...verdict.value, updatedAt }
    // A rule needing attention that is already off stays the same object, so it causes no write of
    // its own but still gets its mark below.
    return verdict.kind === 'attention' && rule.enabled ? { ...rule, enabled: false, updatedAt } : rule
  })
  // Comparing identity is enough, since both changed cases build a new object.
  const isChanged = adapted.some((rule, index) => rule !== judged[index]!.rule)
  if (isChanged) replaceAutomationRules(adapted)
  // The digest stored with a mark leaves out the switch, so marking the rule as first read still
  // matches its row after it was disabled.
  for (const { rule, verdict } of judged) {
    if (verdict.kind === 'attention')
      markRuleNeedsAttention(rule, { reason: 'gmail-label-folders', labels: verdict.labels })
  }
  if (isChanged) announceRulesChanged()

  const namesOf = (kind: string) =>
    judged.filter(({ verdict }) => verdict.kind === kind).map(({ rule }) => rule.name)
  return { rulesRewritten: namesOf('rewritten'), rulesNeedingAttention: namesOf('attention') }
}

/** Saves the smart folders that can be rewritten; the others stay as they are. Returns their names. */
export function adaptSmartFoldersToRetiredFolders(retired: RetiredFolders) {
  const smartFoldersRewritten: string[] = []
  const smartFoldersNeedingAttention: string[] = []
  for (const folder of listSmartFolders()) {
    const verdict = rewriteSmartFolderForLabelFolders(folder.criteria, retired)
    if (verdict.kind === 'unchanged') continue
    // A save without a truthy result puts the folder among those needing attention, just as an
    // attention verdict does.
    const isSaved =
      verdict.kind === 'rewritten' &&
      guarded('[gmail-labels] smart folder not rewritten:', () =>
        updateSmartFolder({ ...folder, criteria: verdict.value }),
      )
    if (isSaved) smartFoldersRewritten.push(folder.name)
    else smartFoldersNeedingAttention.push(folder.name)
  }
  return { smartFoldersRewritten, smartFoldersNeedingAttention }
}
