/*
 * Reads rules from whichever table has "rule" in its name and converts each row, in the order the
 * rules run, by one of two ways: a Sieve script in code, or conditions and actions held in columns
 * or JSON. Sieve rules that cannot be converted are reported by name. If such a rule would have
 * stopped later ones, the rules after it are marked, because they may now touch mails that it used
 * to keep from them.
 */
import { t } from '#main/i18n/mainI18n.ts'
import type { ParsedAction, ParsedCondition, ParsedRule } from '../../importModel.ts'
import { mappedAction, mappedField, mappedOperator } from '../../mapping/ruleVocabulary.ts'
import { allRows, type ForeignDatabase } from '../formats/foreignDatabase.ts'
import { quoteSqlIdentifier } from '../formats/SqlIdentifier.ts'
import { sieveToRule } from '../formats/sieve/SieveRule.ts'
import { unreadableCondition } from '../ruleParts.ts'
import {
  type Dictionary,
  dictionary,
  firstOf,
  firstText,
  fromJson,
  isSet,
  list,
  scalar,
  text,
  verbatim,
} from '../values.ts'
import { guid } from './emClientAccounts.ts'

/** `leftOut` names the Sieve rules that cannot be carried over faithfully. */
export function parseRulesFromDb(db: ForeignDatabase, addresses: Map<string, string>) {
  const rules: ParsedRule[] = []
  const leftOut: string[] = []
  let lacksGuard = false
  // The position counts sorted rows, skipped ones included, so it serves for fallback ids and for
  // names such as #4.
  for (const [position, row] of ruleRows(db).entries()) {
    const isSieve = typeof row.code === 'string'
    const rule = isSieve ? parseSieveRuleRow(row, position, addresses) : parseRuleRow(row, position)
    if (rule) rules.push(lacksGuard ? { ...rule, lacksGuard } : rule)
    else if (isSieve) {
      leftOut.push(text(row.name) || `#${position + 1}`)
      const account = guid(row.boundAccount)
      // A rule bound to an account that is not among the addresses guarded none of the imported
      // mail. Neither did a switched-off one, so neither marks the rules that follow.
      const hasMailHere = !account || addresses.has(account)
      // Once set, this stays set. If an unreadable script with "stop;" stands at position 1, the
      // rule at 0 is unmarked and those from 2 on are marked.
      lacksGuard ||= hasMailHere && isActive(row) && /\bstop\s*;/.test(verbatim(row.code))
    }
  }
  return { rules, leftOut }
}

/**
 * The table name comes from the database itself and has to be quoted before it goes into the
 * query. Rows without a usable order count as 0, and the stable sort keeps them in the order they
 * were read.
 */
function ruleRows(db: ForeignDatabase): Dictionary[] {
  const table = db
    .prepare<[], string>(
      "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite_%' AND name LIKE '%rule%'",
    )
    .pluck()
    .get()
  if (!table) return []
  const rows = allRows(db, `SELECT * FROM ${quoteSqlIdentifier(table)}`)
  return rows.sort((a, b) => (Number(a.order) || 0) - (Number(b.order) || 0))
}

/**
 * A missing or null active column means that the rule is on.
 */
const isActive = (row: Dictionary) => Number(row.active ?? 1) !== 0

function parseSieveRuleRow(
  row: Dictionary,
  position: number,
  addresses: Map<string, string>,
): ParsedRule | undefined {
  const script = sieveToRule(verbatim(row.code))
  if (!script.ok) {
    console.warn('[EmClientParser] Rule not readable:', script.reason)
    return undefined
  }
  const boundAccount = guid(row.boundAccount)
  // Stays an empty string for a rule bound to no account, which then applies to all; undefined
  // means that the binding leads nowhere.
  const address = boundAccount && addresses.get(boundAccount)
  // Without its account the rule would act on the mail of all.
  if (boundAccount && !address) return undefined
  const { conditions, actions, matchMode, stopProcessing } = script
  return {
    sourceClient: 'em-client',
    id: `emclient-rule-${row.id ?? position}`,
    name: text(row.name) || t('migrationImport.ruleFallbackName'),
    enabled: isActive(row),
    conditions,
    actions,
    matchMode,
    stopProcessing,
    ...(address && { account: { address } }),
  }
}

/** A rule without a script: its parts stand in the row's columns, or as JSON in its `value`. */
function parseRuleRow(row: Dictionary, position: number): ParsedRule | undefined {
  const stored = text(row.value) ? dictionary(fromJson(row.value)) : undefined
  // The JSON may wrap the rule in TypeValue or be the rule itself. Without JSON the row's own
  // columns are used.
  const data = stored ? dictionary(stored.TypeValue || stored) : row
  // A list may itself be stored as JSON text, as in Actions: '[{"Type":"Star"}]'.
  const elements = (...keys: string[]) => list(fromJson(firstOf(data, ...keys))).map(dictionary)
  // Unreadable conditions stay in the list as undefined and become placeholders below. Dropping
  // one would widen a rule that needs all of them to match.
  const conditions = elements('Conditions', 'conditions').map(parseCondition)
  const actions = elements('Actions', 'actions').flatMap(action => parseAction(action) ?? [])
  // A column has 1 for true.
  const stopProcessing = isSet(data.StopProcessing)
  // One that only keeps mails from later rules is passed on, so that none of those deletes them.
  if (!conditions.some(Boolean) || (actions.length === 0 && !stopProcessing)) return undefined
  return {
    sourceClient: 'em-client',
    id: scalar(row.key) || scalar(data.Id) || `emclient-rule-${position}`,
    name: firstText(data, 'Name', 'name', 'RuleName') || `Rule ${position + 1}`,
    // A column has 0 for false.
    enabled: ![data.Enabled, data.enabled].some(value => value === false || value === 0),
    conditions: conditions.map(condition => condition ?? unreadableCondition()),
    actions,
    matchMode: firstOf(data, 'MatchAny', 'matchAny') || data.MatchMode === 'any' ? 'any' : 'all',
    stopProcessing,
  }
}

/**
 * Undefined when no field is named. Words without a mapping are passed on unchanged, and a missing
 * operator means contains.
 */
function parseCondition(element: Dictionary): ParsedCondition | undefined {
  const field = firstText(element, 'Field', 'field', 'Header', 'Property')
  if (!field) return undefined
  const operator = firstText(element, 'Operator', 'operator', 'Comparison') || 'contains'
  const value = firstOf(element, 'Value', 'value', 'Pattern')
  // Its recipients are those of the To line alone.
  const isTo = /^recipients?$/i.test(field)
  return {
    field: isTo ? 'to' : (mappedField(field) ?? field),
    operator: mappedOperator(operator) ?? operator,
    value: verbatim(value) || scalar(value),
  }
}

/**
 * An element without a type yields nothing and is dropped by the caller, unlike an unreadable
 * condition.
 */
function parseAction(element: Dictionary): ParsedAction | undefined {
  const type = firstText(element, 'Type', 'type', 'Action', 'ActionType')
  const value = firstText(element, 'Value', 'value', 'Target', 'Folder', 'Path')
  return type ? { type: mappedAction(type) ?? type, ...(value && { value }) } : undefined
}
