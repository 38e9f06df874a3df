/*
 * Turns the JSON text of Mailspring's stored rules into the import model. Each list element
 * becomes a rule whose conditions and actions are translated one by one, and names without a
 * counterpart are kept as they stand. The caller passes in Sources to resolve account and folder
 * ids, so nothing here touches the profile.
 */
import type { ParsedAction, ParsedCondition, ParsedRule, RuleAccountRef } from '../../importModel.ts'
import { mappedAction, mappedField, mappedOperator } from '../../mapping/ruleVocabulary.ts'
import { unreadableCondition } from '../ruleParts.ts'
import { type Dictionary, dictionaries, fromJson, isDictionary, list, lookUp, verbatim } from '../values.ts'

/** Both by Mailspring's ids. */
interface Sources {
  account(id: string): RuleAccountRef
  categoryPath(id: string): string | undefined
}

/**
 * In lower case, as the template is lowered before the comparison. These conditions hold without a
 * value.
 */
const ENUM_TEMPLATES = ['hasattachment', 'starred']
/**
 * applyLabel becomes a copy because a label is added without taking the mail out of its place.
 */
const FOLDER_ACTIONS = { changeFolder: 'move', moveToLabel: 'move', applyLabel: 'copy' }

export function readMailspringRules(json: string, sources: Sources): ParsedRule[] {
  const elements = fromJson(json)
  if (!Array.isArray(elements)) throw new Error('not a list of rules')
  return elements.flatMap((element, position) =>
    isDictionary(element) ? readMailspringRule(element, position, sources) : [],
  )
}

function readMailspringRule(rule: Dictionary, position: number, sources: Sources): ParsedRule {
  const matchMode = verbatim(rule.conditionMode).toLowerCase() === 'any' ? 'any' : 'all'
  const conditions = list(rule.conditions).map(readMailspringCondition)
  // Has to be worked out before the undefined conditions are filtered out below. Under 'all',
  // dropping a condition that matches nothing would leave a rule that matches more mail than
  // before, so such a rule is imported disabled.
  const neverMatches = matchMode === 'all' && conditions.includes(undefined)
  const accountId = verbatim(rule.accountId)
  return {
    sourceClient: 'mailspring',
    id: `mailspring-rule-${verbatim(rule.id) || `rule-${position}`}`,
    name: verbatim(rule.name),
    enabled: rule.disabled !== true && !neverMatches,
    conditions: conditions.filter(condition => condition !== undefined),
    actions: dictionaries(rule.actions).flatMap(action => readMailspringAction(action, sources) ?? []),
    matchMode,
    ...(accountId && { account: sources.account(accountId) }),
  }
}

/** Undefined for a text condition without a text, which matches no mail in Mailspring. */
function readMailspringCondition(element: unknown): ParsedCondition | undefined {
  if (!isDictionary(element)) return unreadableCondition()
  const [template, comparator, value] = [
    verbatim(element.templateKey),
    verbatim(element.comparatorKey),
    verbatim(element.value),
  ]
  const field = mappedField(template) ?? template
  // Comes before the check for an empty value, which would otherwise discard a condition such as
  // hasAttachment that stores none.
  if (ENUM_TEMPLATES.includes(template.toLowerCase()))
    return { field, operator: 'equals', value: value || 'true' }
  const operator = mappedOperator(comparator) ?? comparator
  return value ? { field, operator, value } : undefined
}

function readMailspringAction(element: Dictionary, sources: Sources): ParsedAction | undefined {
  const [template, value] = [verbatim(element.templateKey), verbatim(element.value)]
  if (!template) return undefined
  const plainType = mappedAction(template)
  if (plainType) return { type: plainType }
  const folderType = lookUp(FOLDER_ACTIONS, template)
  if (!folderType) return { type: template, ...(value && { value }) }
  // The server path wins over the stored name. With neither, the action keeps its own template as
  // type and has no value.
  const target = sources.categoryPath(value) || verbatim(element.valueName)
  return target ? { type: folderType, value: target } : { type: template }
}
