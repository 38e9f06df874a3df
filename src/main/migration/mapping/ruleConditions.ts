import { randomUUID } from 'node:crypto'
import { normalizeFlagColorCondition } from '#main/foundation/flags/flagColors.ts'
import { normalizeDateInput } from '#main/foundation/format/calendarDays.ts'
import {
  ADDRESS_FIELDS,
  addressBehindName,
  isValidOperatorForField,
  operatorsForField,
  regexPatternProblem,
} from '#main/search/shared/conditionValidation.ts'
import type { RuleCondition } from '#main/search/shared/ruleTypes.ts'
import type { ParsedCondition, ParsedRule } from '../importModel.ts'
import type { ImportNotes } from './ImportNotes.ts'
import { compactKey, isNegative, mappedField, mappedOperator } from './ruleVocabulary.ts'

const MONTH_ABBREVIATIONS = [
  'jan',
  'feb',
  'mar',
  'apr',
  'may',
  'jun',
  'jul',
  'aug',
  'sep',
  'oct',
  'nov',
  'dec',
]
const KILOBYTES_IN: Record<string, number> = { b: 1 / 1024, k: 1, m: 1024, g: 1024 * 1024 }
const UNSUPPORTED = 'Condition not supported:'

/** Without a resolver, the value stays as the other program wrote it. */
export interface ValueResolvers {
  resolveTag?(text: string): number | null | undefined
  resolveAccount?(text: string): number | null | undefined
}

/**
 * "All addresses" is two fields here. A positive test holds when it holds for either, a negative one only when it
 * holds for both; beside other conditions that can be said only in a rule of the same mode.
 */
export function splitConditions(rule: ParsedRule) {
  let { matchMode } = rule
  const refused: ParsedCondition[] = []
  const conditions = rule.conditions.flatMap(condition => {
    if (compactKey(condition.field) !== 'all addresses') return condition
    const needed = isNegative(condition.operator) ? 'all' : 'any'
    if (needed !== matchMode && rule.conditions.length > 1) {
      refused.push(condition)
      return []
    }
    matchMode = needed
    return ['from', 'recipient'].map(field => ({ ...condition, field }))
  })
  return { conditions, matchMode, refused }
}

/** Nothing for a condition that cannot be carried over; `notes` is told why where there is more to say than that. */
export function mapCondition(
  source: ParsedCondition,
  notes: ImportNotes,
  resolvers: ValueResolvers = {},
): RuleCondition | undefined {
  const field = mappedField(source.field)
  if (!field) return undefined
  let text = String(source.value ?? '')
  const id = randomUUID()
  if (field === 'has_attachments')
    return {
      id,
      field,
      operator: 'equals',
      value: isNegative(source.operator) === /^(false|no|0)$/i.test(text.trim()),
    }

  let operator = mappedOperator(source.operator)
  if (compactKey(source.field) === 'age in days') return mapAge(Number(text), operator, notes)
  if (field === 'tag') operator = operator?.replace('contains', 'equals')
  if (!operator) {
    const params = { field, operator: source.operator }
    return notes.add(
      'condition-operator-unknown',
      `${UNSUPPORTED} unknown operator "${source.operator}" for field "${field}"`,
      params,
    )
  }
  if (operator === 'matches' && regexPatternProblem(text)) return undefined
  if (ADDRESS_FIELDS.includes(field) && /[<>]/.test(text)) {
    // Here a name and its address are compared apart: no mail would contain both in one text, and each mail not.
    const address = addressBehindName(text)
    if (!address) return undefined
    operator = isNegative(operator) ? 'not_equals' : 'equals'
    text = address
  }
  const value = mapValue(field, operator, text, notes, resolvers)
  if (value == null) return undefined
  if (isValidOperatorForField(field, operator)) return { id, field, operator, value }
  const supported = operatorsForField(field).join(', ')
  const reason = `operator "${operator}" is not valid for field "${field}"${supported && ` (supported: ${supported})`}`
  return notes.add('condition-operator-invalid', `${UNSUPPORTED} ${reason}`, { field, operator, supported })
}

function mapAge(count: number, operator: string | undefined, notes: ImportNotes): RuleCondition | undefined {
  if (!(Number.isFinite(count) && count > 0)) return undefined
  if (operator === 'less_than')
    return {
      id: randomUUID(),
      field: 'date_received',
      operator: 'within_last',
      value: count,
      options: { unit: 'days' },
    }
  if (operator?.startsWith('greater'))
    notes.add('condition-older-than', `${UNSUPPORTED} older than ${count} days has no counterpart here`, {
      count,
    })
  return undefined
}

function mapValue(
  field: string,
  operator: string,
  value: string,
  notes: ImportNotes,
  { resolveTag, resolveAccount }: ValueResolvers,
) {
  if (field === 'size') return parseSizeValueKb(value)
  if (field === 'flag_color') return normalizeFlagColorCondition(value)
  if (field === 'date_received' && ['before', 'after'].includes(operator)) return parseDayValue(value)
  if (field === 'tag' && operator.endsWith('equals') && resolveTag)
    return (
      resolveTag(value) ?? notes.add('condition-no-tag', `${UNSUPPORTED} no tag for "${value}"`, { value })
    )
  if (field === 'mail_account' && resolveAccount)
    return (
      resolveAccount(value) ??
      notes.add('condition-no-account', `${UNSUPPORTED} no account for "${value}"`, { value })
    )
  // Here "CC does not contain" and no text holds for every mail without a CC.
  const isEmpty = !value.trim() && !(field === 'subject' && operator === 'not_equals')
  return isEmpty ? undefined : value
}

/** Thunderbird writes "14-Nov-2026". */
function parseDayValue(value: string): string | null {
  const [, day, month, year] = /^(\d{1,2})-([a-z]{3})-(\d{4})$/.exec(value.trim().toLowerCase()) ?? []
  return normalizeDateInput(month ? `${day}.${MONTH_ABBREVIATIONS.indexOf(month) + 1}.${year}` : value.trim())
}

/** Nothing for a text without a number: "larger than 0" would match every mail. */
function parseSizeValueKb(value: string): number | undefined {
  const [, number, unit = 'k'] =
    /^(\d+(?:\.\d+)?)\s*([kmg]?b|(?:kilo|mega|giga)?bytes?)?$/.exec(value.toLowerCase()) ?? []
  const size = number ? Number(number) * KILOBYTES_IN[unit[0]!]! : Number.parseInt(value, 10)
  return Number.isFinite(size) ? size : undefined
}
