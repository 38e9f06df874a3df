/*
 * Builds automation rules from short tuples, so a test states only the fields it cares about, and
 * passes them through the app's sanitizer.
 */
import { sanitizeAutomationRule } from '#main/automation/store/AutomationRuleDAO.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'

type Condition = [field: string, operator: string, value: unknown, unit?: string]
type Action = [type: string, value?: unknown]

/** `testRule([['subject', 'contains', 'Invoice']], [['move_to_trash']])` */
export function testRule(
  conditions: Condition[],
  actions: Action[] = [],
  rest: Partial<AutomationRule> = {},
): AutomationRule {
  // `rest` is spread last, so conditions or actions given there replace those built from the
  // tuples.
  return sanitizeAutomationRule({
    conditions: conditions.map(([field, operator, value, unit]) => ({
      field,
      operator,
      value,
      options: { unit },
    })),
    actions: actions.map(([type, value], index) => ({ id: `action${index}`, type, value })),
    ...rest,
  })
}
