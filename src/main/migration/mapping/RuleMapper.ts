// Turns another program's rule into one of ours. Whatever is left out gets a note, and a rule that would match
// more than it did comes in switched off.
import { randomUUID } from 'node:crypto'
import { APPLE_MAIL_FLAG_INDEX, normalizeFlagColor } from '#main/foundation/flags/flagColors.ts'
import type { AutomationRule, RuleAction, RuleCondition } from '#main/search/shared/ruleTypes.ts'
import type { ParsedAction, ParsedCondition, ParsedRule, RuleAccountRef } from '../importModel.ts'
import { CLIENT_DISPLAY_NAMES } from '../shared/clients.ts'
import { ImportNotes } from './ImportNotes.ts'
import { mapCondition, splitConditions, type ValueResolvers } from './ruleConditions.ts'
import { lookUp, mappedAction, mappedField, UNSUPPORTED_ACTIONS } from './ruleVocabulary.ts'

/**
 * Our colour, then the spellings it stands in for, so `lookUp` turns "violet" into purple.
 */
const NEAREST_COLORS = { purple: ['violet'], blue: ['cyan'], green: ['teal'] }
const FOLDER_PROBLEMS = {
  'action-folder-unresolved': 'belongs to no account here',
  'action-folder-missing': 'does not exist in the account',
}

export interface ResolvedFolder {
  /** Empty when the action names no target. */
  value: string
  note?: { code: keyof typeof FOLDER_PROBLEMS; folder: string }
  /** The account has no folder list yet. */
  pending?: { accountId: number; segments: string[] }
}

/**
 * Ties a folder whose account has no list yet to the action that names it: `actionId` is the id of
 * that action in the returned rule.
 */
export interface PendingFolder {
  actionId: string
  accountId: number
  segments: string[]
  value: string
}

interface MapOptions extends ValueResolvers {
  resolveBoundAccount?(account: RuleAccountRef): number | undefined
  resolveFolder?(target: string, context: { accountId?: number }): ResolvedFolder
  /** An earlier rule kept mails from this one, and does not run here. */
  lacksGuard?: boolean
  description?: string
  fallbackName?: string
}

interface ActionContext extends MapOptions {
  notes: ImportNotes
  accountId?: number
  pendingFolders: PendingFolder[]
}

/**
 * Maps conditions first, then the account, then the actions, since folders are looked up in the
 * account those two yield. The checks for switching off come last because they compare what is
 * left with what the source had.
 */
export function mapRule(source: ParsedRule, options: MapOptions = {}) {
  const notes = new ImportNotes()
  const { unmappedConditions, ...mapped } = mapConditions(source, notes, options)
  let { conditions, matchMode } = mapped

  const boundAccount = source.account && options.resolveBoundAccount?.(source.account)
  // Also where no other account is set up yet: the next one's mail would go where only this one's went.
  const cannotNameAccount = boundAccount && matchMode === 'any' && conditions.length > 1
  // Decided before the account is added: what is left of an "any" rule matches less than before, never more.
  const isWidened = matchMode === 'all' && unmappedConditions.length > 0
  // With a single condition "any" and "all" mean the same, so the account can join it: any of
  // [subject contains invoice], bound to account 3, becomes subject and account 3 both required.
  // Left at "any", every mail of the account would match. An empty list gets no account, or the
  // rule would take in all the account's mail.
  if (boundAccount && conditions.length > 0 && !cannotNameAccount) {
    conditions.push({ id: randomUUID(), field: 'mail_account', operator: 'equals', value: boundAccount })
    matchMode = 'all'
  }

  // The bound account wins over one named in a condition. The conditions are read here, before the
  // list may be emptied below.
  const context = {
    ...options,
    notes,
    accountId: boundAccount ?? boundAccountId(conditions),
    pendingFolders: [] as PendingFolder[],
  }
  const actions = mapActions(source.actions, context)

  const lacksBoundAccount = source.account && options.resolveBoundAccount && !boundAccount
  // Without their account the conditions would reach into the mail of other accounts, so the whole
  // list goes. The empty list also keeps the widened check below silent.
  if (lacksBoundAccount || unmappedConditions.some(({ field }) => mappedField(field) === 'mail_account')) {
    conditions = []
    notes.add('rule-account-missing', 'Rule is limited to an account that is not set up here')
  }
  // Nothing below sets it back to true, so several reasons can each leave a note and their order
  // does not change the outcome.
  let { enabled } = source
  const switchOff = (code: string, reason: string) => {
    enabled = false
    notes.add(code, `Rule is switched off: ${reason}`)
  }
  if (cannotNameAccount)
    switchOff(
      'rule-disabled-account-any',
      'it was limited to one account, which a rule matching any of its conditions cannot say here',
    )
  if (isWidened && conditions.length > 0)
    switchOff(
      'rule-disabled-widened',
      'without the conditions not imported it would match more mail than before',
    )
  const deletes = actions.some(({ type }) => type === 'move_to_trash')
  // `mapActions` yields at most one action for each source action, so a shorter list means that
  // one was dropped: forward and delete leave 1 of 2, delete alone 1 of 1.
  if (deletes && actions.length < source.actions.length)
    switchOff('rule-disabled-deletes', 'it would delete mail without the actions not imported')
  if (deletes && options.lacksGuard && source.enabled)
    switchOff(
      'rule-disabled-unguarded',
      'it would delete mail that an earlier rule kept from it, which does not run here',
    )
  // Undefined means that the source did not say, and leaves the rule as it is.
  if (source.runsOnNewMail === false && source.enabled)
    switchOff(
      'rule-disabled-not-on-new-mail',
      'it did not run on new mail before, only by hand or on other occasions',
    )
  if (conditions.length === 0 && source.conditions.length > 0)
    notes.add('conditions-none', 'None of the original conditions could be mapped')
  if (actions.length === 0 && source.actions.length > 0)
    notes.add('actions-none', 'None of the original actions could be mapped')

  const now = Date.now()
  const rule: AutomationRule = {
    id: randomUUID(),
    name: source.name || options.fallbackName || 'Imported Rule',
    description: options.description ?? `Imported from ${CLIENT_DISPLAY_NAMES[source.sourceClient]}`,
    enabled,
    matchMode: matchMode === 'any' ? 'ANY' : 'ALL',
    stopProcessing: source.stopProcessing ?? false,
    conditions,
    actions,
    createdAt: now,
    updatedAt: now,
  }
  return {
    rule,
    warnings: notes.texts,
    notes: notes.notes,
    pendingFolders: context.pendingFolders,
  }
}

/**
 * Tries the conditions with throwaway notes and no resolvers, so a yes means only that the words
 * are understood: `mapRule` may still drop a condition without a matching tag, or an action whose
 * folder comes back empty.
 */
export function canImport(
  source: ParsedRule,
): { canImport: true } | { canImport: false; code: string; reason: string } {
  const refusal = (code: string, reason: string) => ({ canImport: false, code, reason }) as const
  if (source.conditions.length === 0) return refusal('skip-no-conditions', 'Rule has no conditions')
  if (source.actions.length === 0) return refusal('skip-no-actions', 'Rule has no actions')
  if (mapConditions(source, new ImportNotes(), {}).conditions.length === 0)
    return refusal('skip-conditions-unmappable', 'No conditions can be mapped to Pendravell format')
  if (!source.actions.some(({ type }) => mappedAction(type)))
    return refusal('skip-actions-unmappable', 'No actions can be mapped to Pendravell format')
  return { canImport: true }
}

function mapConditions(source: ParsedRule, notes: ImportNotes, resolvers: ValueResolvers) {
  const split = splitConditions(source)
  // A copy, because conditions that fail further down are added to it.
  const unmappedConditions: ParsedCondition[] = [...split.refused]
  for (const { field } of split.refused) {
    const text = `Condition not supported: "${field}" stands for several fields here, which this rule's other conditions do not allow`
    notes.add('condition-split-impossible', text, { field })
  }
  const conditions = split.conditions.flatMap(condition => {
    // The count before the call shows whether `mapCondition` gave a reason of its own; the general
    // note follows only when the count is unchanged, so no condition is reported twice.
    const noted = notes.length
    const mapped = mapCondition(condition, notes, resolvers)
    if (mapped) return mapped
    unmappedConditions.push(condition)
    const { field, operator } = condition
    if (notes.length === noted)
      notes.add('condition-unsupported', `Condition not supported: ${field} ${operator}`, { field, operator })
    return []
  })
  return { conditions, matchMode: split.matchMode, unmappedConditions }
}

/**
 * Account 3 named twice still gives 3; 3 and 5 together give nothing, and neither does text that
 * is not a number. Folders are then resolved without an account.
 */
function boundAccountId(conditions: RuleCondition[]): number | undefined {
  const named = conditions.filter(({ field, operator }) => field === 'mail_account' && operator === 'equals')
  const ids = [...new Set(named.map(({ value }) => Number(value)))].filter(
    id => Number.isInteger(id) && id > 0,
  )
  return ids.length === 1 ? ids[0] : undefined
}

function mapActions(sources: ParsedAction[], context: ActionContext): RuleAction[] {
  const { notes } = context
  return sources.flatMap(source => {
    const noted = notes.length
    const mapped = mapAction(source, context)
    if (mapped) return mapped
    const action = source.type
    // A missing tag has left its own note by now and needs no second one. An empty folder leaves
    // none, so it gets the general note below.
    if (notes.length > noted) return []
    if (UNSUPPORTED_ACTIONS.includes(action.toLowerCase()))
      notes.add('action-unsupported', `Action not supported by Pendravell: ${action}`, { action })
    else notes.add('action-unmapped', `Could not map action: ${action}`, { action })
    return []
  })
}

function mapAction(
  { type: sourceType, value = '' }: ParsedAction,
  context: ActionContext,
): RuleAction | undefined {
  const type = mappedAction(sourceType)
  if (!type) return undefined
  const action = { id: randomUUID(), type }
  switch (type) {
    case 'move_to_mailbox':
    case 'copy_to_mailbox':
      return withFolder(action, value, context)
    case 'add_tag':
    case 'remove_tag': {
      const tag = context.resolveTag ? context.resolveTag(value) : value
      // Only null and undefined mean that there is no tag; a zero would be kept.
      if (tag != null) return { ...action, value: tag }
      return context.notes.add('action-no-tag', `Could not map action: no tag for "${value}"`, { value })
    }
    case 'set_flag_color':
      return { ...action, value: mapFlagColor(value) }
    case 'set_note':
      return { ...action, value }
    case 'run_sound':
      return { ...action, value: 'default' }
    default:
      return action
  }
}

function withFolder(action: RuleAction, target: string, context: ActionContext): RuleAction | undefined {
  if (!context.resolveFolder) return { ...action, value: target }
  const { value, note, pending } = context.resolveFolder(target, { accountId: context.accountId })
  // Comes before the note, which speaks of a rule resting until a folder is chosen; an action
  // dropped here must not be described that way.
  if (!value) return undefined
  if (note) {
    const { code, folder } = note
    context.notes.add(
      code,
      `Folder "${folder}" ${FOLDER_PROBLEMS[code]}; the rule rests until a folder is chosen`,
      { folder },
    )
  }
  if (pending) context.pendingFolders.push({ actionId: action.id, ...pending, value })
  return { ...action, value }
}

/**
 * Tries our own names first, then a number as an index, then the nearest colour, and ends at red,
 * so the action is never lost over its colour. The index wraps round: one equal to the length of
 * the list gives its first entry.
 */
function mapFlagColor(value: string): string {
  const byIndex = /^\d+$/.test(value)
    ? APPLE_MAIL_FLAG_INDEX[Number(value) % APPLE_MAIL_FLAG_INDEX.length]
    : undefined
  return normalizeFlagColor(value) ?? byIndex ?? lookUp(NEAREST_COLORS, value.toLowerCase()) ?? 'red'
}
