import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { updateView } from '#main/search/saved/savedViews.ts'
import { effectOf } from '#main/search/shared/catalogue.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import { sparedTagIds } from '#main/search/shared/sparedTags.ts'
import { type Clause, namesTag, withHeirOfTag } from '#main/search/shared/tagClauses.ts'
import { listSmartFolders, SMART_FOLDERS } from '#main/search/smartFolders/SmartFolderStore.ts'
import { markRuleNeedsAttention } from './AutomationRuleAttentionDAO.ts'
import { listAutomationRules, replaceAutomationRules } from './AutomationRuleDAO.ts'
import { announceRulesChanged } from './ruleCache.ts'

// What becomes of the rules and smart folders that name a tag which is about to go.

/** They go on with the tag that takes its place. */
export function followTag(tagId: number, heirId: number): void {
  const follow = <Entry extends Clause>(clauses: Entry[]) =>
    clauses.map(clause => withHeirOfTag(clause, tagId, heirId))
  changeRulesThat(
    rule => ruleNamesTag(rule, tagId),
    rule => ({ ...rule, conditions: follow(rule.conditions), actions: follow(rule.actions) }),
  )
  for (const folder of listSmartFolders()) {
    const { conditions } = folder.criteria
    if (!conditions.some(condition => namesTag(condition, tagId))) continue
    // Another condition may be one that only the user can correct.
    const criteria = { ...folder.criteria, conditions: follow(conditions) }
    updateView(SMART_FOLDERS, { ...folder, criteria })
  }
}

/**
 * All rules that name the tag say so. One that spares the mails with it would take every mail from now on, and one that
 * adds it and moves them would put them away without it, so both are switched off.
 */
export function markRulesNamingTag({ id, name }: { id: number; name: string }): void {
  const putsAway = ({ actions }: AutomationRule) =>
    actions.some(action => action?.type === 'add_tag' && namesTag(action, id)) &&
    actions.some(action => effectOf(action?.type) === 'move')
  const changed = changeRulesThat(
    rule => rule.enabled && (sparedTagIds(rule).includes(id) || putsAway(rule)),
    rule => ({ ...rule, enabled: false }),
  )
  for (const rule of changed) {
    const message = t('rules.attention.tags', { names: name })
    broadcast('show-toast', { type: 'warning', title: rule.name, message })
  }
  for (const rule of listAutomationRules().filter(rule => ruleNamesTag(rule, id)))
    markRuleNeedsAttention(rule, { reason: 'deleted-tags', labels: [name] })
  announceRulesChanged()
}

const ruleNamesTag = ({ conditions, actions }: AutomationRule, tagId: number) =>
  [...conditions, ...actions].some(clause => namesTag(clause, tagId))

/** Returns the rules as they are now stored. */
function changeRulesThat(
  isConcerned: (rule: AutomationRule) => boolean,
  change: (rule: AutomationRule) => AutomationRule,
): AutomationRule[] {
  const rules = listAutomationRules()
  const changed = new Map(
    rules.filter(isConcerned).map(rule => [rule, { ...change(rule), updatedAt: Date.now() }]),
  )
  if (changed.size === 0) return []
  replaceAutomationRules(rules.map(rule => changed.get(rule) ?? rule))
  announceRulesChanged()
  return [...changed.values()]
}
