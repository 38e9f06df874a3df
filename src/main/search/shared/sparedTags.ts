import { positiveIds } from '#main/foundation/positiveIds.ts'
import type { SmartFolderCriteria } from '../saved/channels.ts'
import { type RuleCondition, valueAsList } from './ruleTypes.ts'

/** The tags whose mails the conditions leave out. Once such a tag is gone, they would take these mails too. */
export function sparedTagIds({ matchMode, conditions }: SmartFolderCriteria): number[] {
  // What is stored of a condition may be incomplete.
  const spares = (condition: RuleCondition | null) =>
    condition?.field === 'tag' &&
    (/^not_/.test(condition.operator) ? matchMode !== 'NONE' : ['NONE', 'EXACTLY_ONE'].includes(matchMode))
  return positiveIds(conditions.filter(spares).flatMap(({ value }) => valueAsList(value)))
}
