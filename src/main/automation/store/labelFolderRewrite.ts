import { randomUUID } from 'node:crypto'
import { effectOf, targetsFolder } from '#main/search/shared/catalogue.ts'
import {
  type AutomationRule,
  type RuleAction,
  type RuleCondition,
  valueAsList,
  valueAsText,
} from '#main/search/shared/ruleTypes.ts'

// What becomes of a rule or smart folder that names a Gmail label folder, once that label is a tag. Nothing is
// ever rewritten in part.

interface RetiredFolder {
  accountId: number
  label: string
  /** Null when the label has no tag that the app may use. */
  tagId: number | null
}

/** By mailbox id. */
export type RetiredFolders = ReadonlyMap<string, RetiredFolder>

type RewriteVerdict<Value> =
  { kind: 'unchanged' } | { kind: 'attention'; labels: string[] } | { kind: 'rewritten'; value: Value }

function retiredIn(value: unknown, retired: RetiredFolders): RetiredFolder[] {
  return valueAsList(value).flatMap(ref => retired.get(valueAsText(ref)) ?? [])
}

const namedByCondition = (condition: RuleCondition, retired: RetiredFolders) =>
  condition?.field === 'mailbox' ? retiredIn(condition.value, retired) : []

const attention = (folders: RetiredFolder[]) => ({
  kind: 'attention' as const,
  labels: [...new Set(folders.map(({ label }) => label))],
})

/** Tags and the archive exist in every account, so a rule for all of them would change its meaning. */
function reachesOnlyAccount({ matchMode, conditions }: AutomationRule, accountId: number): boolean {
  const pinsAccount = ({ field, operator, value }: RuleCondition) => {
    const named = valueAsList(value).map(valueAsText).filter(Boolean)
    if (named.length === 0 || (operator !== 'equals' && operator !== 'in')) return false
    if (field === 'mail_account') return named.every(id => id === String(accountId))
    return field === 'mailbox' && named.every(id => id.startsWith(`${accountId}-`))
  }
  return matchMode === 'ALL' && conditions.filter(Boolean).some(pinsAccount)
}

/** On Gmail a copy means "give it the label", and a move also takes the mail out of the inbox. */
export function rewriteRuleForLabelFolders(
  rule: AutomationRule,
  retired: RetiredFolders,
): RewriteVerdict<AutomationRule> {
  const given = rule.actions.filter(Boolean)
  const namedBy = (action: RuleAction) => (targetsFolder(action) ? retiredIn(action.value, retired) : [])
  const inConditions = rule.conditions.flatMap(condition => namedByCondition(condition, retired))
  const inActions = given.flatMap(namedBy)
  if (inConditions.length > 0) return attention([...inConditions, ...inActions])
  if (inActions.length === 0) return { kind: 'unchanged' }

  const moves = given.filter(({ type }) => effectOf(type) === 'move').length
  const addedTags = new Set(given.filter(({ type }) => type === 'add_tag').map(({ value }) => String(value)))
  const actions: RuleAction[] = []
  for (const action of given) {
    const [folder] = namedBy(action)
    if (!folder) {
      actions.push(action)
      continue
    }
    const isMove = action.type === 'move_to_mailbox'
    if (folder.tagId === null || !reachesOnlyAccount(rule, folder.accountId) || (isMove && moves > 1))
      return attention(inActions)
    if (!addedTags.has(String(folder.tagId)))
      actions.push({ id: randomUUID(), type: 'add_tag', value: folder.tagId })
    addedTags.add(String(folder.tagId))
    if (isMove) actions.push({ id: randomUUID(), type: 'move_to_archive', value: null })
  }
  return { kind: 'rewritten', value: { ...rule, actions } }
}

export function rewriteSmartFolderForLabelFolders<Criteria extends { conditions: RuleCondition[] }>(
  criteria: Criteria,
  retired: RetiredFolders,
): RewriteVerdict<Criteria> {
  const named = criteria.conditions.flatMap(condition => namedByCondition(condition, retired))
  if (named.length === 0) return { kind: 'unchanged' }
  const conditions: RuleCondition[] = []
  for (const condition of criteria.conditions) {
    const [folder] = namedByCondition(condition, retired)
    const namesOne =
      folder &&
      valueAsList(condition.value).length === 1 &&
      ['equals', 'not_equals'].includes(condition.operator)
    if (folder && (!namesOne || folder.tagId === null)) return attention(named)
    conditions.push(folder ? { ...condition, field: 'tag', value: folder.tagId } : condition)
  }
  return { kind: 'rewritten', value: { ...criteria, conditions } }
}
