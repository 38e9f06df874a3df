/*
 * Decides which field and operator pairs a rule condition may use, whether a regular expression
 * compiles, and which part of an address value is compared. The catalogue supplies the operators
 * that the editor offers, and ALSO_EVALUABLE widens them for stored conditions, so the evaluable
 * check accepts whatever the editor check accepts. A field without a catalogue entry fails both.
 */
import { type ConditionField, conditionDefinitionOf } from './catalogue.ts'
import type { RuleCondition } from './ruleTypes.ts'

export const INVALID_CONDITION_ERROR_PREFIX = 'ZV_INVALID_CONDITION:'

const MAX_PATTERN_LENGTH = 500

const STRING_OPERATORS = [
  'contains',
  'not_contains',
  'starts_with',
  'ends_with',
  'equals',
  'not_equals',
  'matches',
]
const NUMBER_OPERATORS = ['greater_than', 'less_than', 'equals', 'not_equals']

/** What a stored smart folder may use beyond the operators that the editor offers. */
const ALSO_EVALUABLE: Partial<Record<ConditionField, readonly string[]>> = {
  from: STRING_OPERATORS,
  from_address: STRING_OPERATORS,
  sender_name: STRING_OPERATORS,
  recipient: STRING_OPERATORS,
  to: STRING_OPERATORS,
  cc: STRING_OPERATORS,
  bcc: STRING_OPERATORS,
  reply_to: STRING_OPERATORS,
  body: STRING_OPERATORS,
  full_headers: STRING_OPERATORS,
  attachment_type: STRING_OPERATORS,
  attachment_extension: [...STRING_OPERATORS, 'not_in'],
  note_text: STRING_OPERATORS,
  flag_color: ['in', 'not_in'],
  tag: ['not_in'],
  size: NUMBER_OPERATORS,
  thread_count: NUMBER_OPERATORS,
  date_received: ['not_within_last'],
}

export function operatorsForField(field: string): string[] {
  return conditionDefinitionOf(field)?.operators.map(({ operator }) => operator) ?? []
}

export function isValidOperatorForField(field: string, operator: string): boolean {
  return operatorsForField(field).includes(operator)
}

export function isEvaluableOperatorForField(field: string, operator: string): boolean {
  // The table is read by the field name that the catalogue returns, not by the raw string.
  const known = conditionDefinitionOf(field)?.field
  if (!known) return false
  return isValidOperatorForField(field, operator) || (ALSO_EVALUABLE[known]?.includes(operator) ?? false)
}

/** A pattern with a problem matches nothing. */
export function regexPatternProblem(pattern: string): 'too_long' | 'invalid' | null {
  // Checked before compiling: 500 UTF-16 units still pass, 501 do not.
  if (pattern.length > MAX_PATTERN_LENGTH) return 'too_long'
  try {
    // Compiled only to see whether it throws. Without the "u" flag, `\p{L}` passes here but is no
    // letter class.
    new RegExp(pattern, 'i')
    return null
  } catch {
    return 'invalid'
  }
}

export const ADDRESS_FIELDS = ['from', 'from_address', 'to', 'cc', 'bcc', 'recipient', 'reply_to']

/** The address of "Ann <ann@example.org>". */
export const addressBehindName = (text: string): string | undefined =>
  /^[^<>]*<([^\s<>@]+@[^\s<>@]+)>$/.exec(text.trim())?.[1]

/** Names and addresses are compared apart: no mail would contain "Ann <ann@example.org>", and each would not contain it. */
export function withBareAddress<Condition extends Partial<RuleCondition>>(condition: Condition): Condition {
  // Object() turns null into an empty object, so an incomplete stored condition comes back
  // unchanged instead of throwing.
  const { field = '', operator, value } = Object(condition) as Partial<RuleCondition>
  // A "matches" value is a pattern, in which angle brackets may be meant literally.
  const isAddress = ADDRESS_FIELDS.includes(field) && operator !== 'matches' && typeof value === 'string'
  const address = isAddress && addressBehindName(value)
  return address ? { ...condition, value: address } : condition
}
