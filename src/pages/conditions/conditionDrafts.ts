/*
 * Builds and alters the rule conditions that an editor works on, and words what still keeps one
 * from being saved. Field and operator lead through the catalogue to an operator definition, whose
 * component decides both the empty value and the checks. A change gives a new object under the
 * same id and leaves the old one untouched.
 */
import type { MessageKey } from '#main/i18n/mainI18n.ts'
import {
  CONDITION_DEFINITIONS,
  conditionDefinitionOf,
  type OperatorDefinition,
  type ValueDefinition,
} from '#main/search/shared/catalogue.ts'
import { regexPatternProblem } from '#main/search/shared/conditionValidation.ts'
import { type RuleCondition, valueAsText } from '#main/search/shared/ruleTypes.ts'
import { t } from '#pages/i18n.ts'

/** For the catalogue's labels, none of which has parameters. */
export const labelText = (key: MessageKey): string => (t as (key: MessageKey) => string)(key)

/** An operator that the editor does not offer, as in an imported rule, takes the input of the field's first. */
export function operatorDefinitionOf({ field, operator }: RuleCondition): OperatorDefinition | undefined {
  const operators = conditionDefinitionOf(field)?.operators
  return operators?.find(definition => definition.operator === operator) ?? operators?.[0]
}

export function newCondition(field: string = CONDITION_DEFINITIONS[0]!.field): RuleCondition {
  const condition = {
    id: crypto.randomUUID(),
    field,
    operator: conditionDefinitionOf(field)!.defaultOperator,
  }
  return { ...condition, ...emptyValue(operatorDefinitionOf(condition)!) }
}

/** The value stays when the new input can take it. */
export function changedCondition(
  old: RuleCondition,
  change: { field: string } | { operator: string },
): RuleCondition {
  const next = 'field' in change ? { ...newCondition(change.field), id: old.id } : { ...old, ...change }
  const [before, after] = [operatorDefinitionOf(old), operatorDefinitionOf(next)!]
  // Another operator keeps the value if the component stays the same. Another field keeps it only
  // from text to text, as a value picked from one field's list need not exist in another's.
  const keepsValue =
    before?.component === after.component && ('operator' in change || after.component === 'text')
  // An empty value also resets the options, so that a unit such as mb goes together with the size
  // it belonged to.
  return { ...next, ...(keepsValue ? { value: old.value } : emptyValue(after)) }
}

function emptyValue({ component }: ValueDefinition): Pick<RuleCondition, 'value' | 'options'> {
  if (component === 'size') return { value: 1, options: { unit: 'mb' } }
  if (component === 'duration') return { value: 7, options: { unit: 'days' } }
  if (component === 'boolean') return { value: true, options: undefined }
  return { value: component.endsWith('-multi') ? [] : '', options: undefined }
}

/** What keeps the condition from being saved, in words; nothing when it is complete. */
export function conditionProblem(condition: RuleCondition): string | undefined {
  const definition = operatorDefinitionOf(condition)
  // False is a full answer too, so booleans leave before the check for an empty text.
  if (!definition || definition.component === 'boolean') return undefined
  const value = valueAsText(condition.value)
  if (!value) return t('conditions.problems.empty')
  // Where the catalogue sets no minimum, 0 applies, so a size of -1 is refused.
  const min = definition.componentProps?.min ?? 0
  if (
    typeof condition.value === 'number' &&
    ['size', 'duration', 'number'].includes(definition.component) &&
    condition.value < min
  )
    return t('conditions.problems.tooSmall', { min })
  const problem = condition.operator === 'matches' && regexPatternProblem(value)
  return problem ? t(`conditions.problems.${problem}`) : undefined
}
