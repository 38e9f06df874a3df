import type { ParsedAction, ParsedCondition, ParsedRule, RuleAccountRef } from '../../importModel.ts'
import { unreadableCondition } from '../ruleParts.ts'
import { type Dictionary, dictionaries, fromJson, isDictionary, list, lookUp, verbatim } from '../values.ts'

/** Both by Mailspring's ids. */
interface Sources {
  account(id: string): RuleAccountRef
  categoryPath(id: string): string | undefined
}

const MAILSPRING_FIELDS = {
  from: 'from',
  to: 'to',
  cc: 'cc',
  bcc: 'bcc',
  anyrecipient: 'recipient',
  replyto: 'reply_to',
  anyattachmentname: 'attachment_name',
  hasattachment: 'has_attachments',
  subject: 'subject',
  body: 'body',
}
const MAILSPRING_COMPARATORS = {
  contains: 'contains',
  doesnotcontain: 'not_contains',
  beginswith: 'starts_with',
  endswith: 'ends_with',
  equals: 'equals',
  matchesexpression: 'matches',
}
const ENUM_TEMPLATES = ['hasattachment', 'starred']
const PLAIN_ACTIONS = {
  markAsRead: 'mark_as_read',
  moveToTrash: 'move_to_trash',
  star: 'set_flag_color',
  archive: 'move_to_archive',
  markAsImportant: 'mark_important',
}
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
  const field = lookUp(MAILSPRING_FIELDS, template.toLowerCase()) ?? template
  if (ENUM_TEMPLATES.includes(template.toLowerCase()))
    return { field, operator: 'equals', value: value || 'true' }
  const operator = lookUp(MAILSPRING_COMPARATORS, comparator.toLowerCase()) ?? comparator
  return value ? { field, operator, value } : undefined
}

function readMailspringAction(element: Dictionary, sources: Sources): ParsedAction | undefined {
  const [template, value] = [verbatim(element.templateKey), verbatim(element.value)]
  if (!template) return undefined
  const plainType = lookUp(PLAIN_ACTIONS, template)
  if (plainType) return { type: plainType }
  const folderType = lookUp(FOLDER_ACTIONS, template)
  if (!folderType) return { type: template, ...(value && { value }) }
  const target = sources.categoryPath(value) || verbatim(element.valueName)
  return target ? { type: folderType, value: target } : { type: template }
}
