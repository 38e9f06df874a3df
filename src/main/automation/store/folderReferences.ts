import { existingMailboxIds } from '#main/localCopy/folders/MailboxExistence.ts'
import { targetsFolder } from '#main/search/shared/catalogue.ts'
import { type AutomationRule, valueAsList, valueAsText } from '#main/search/shared/ruleTypes.ts'

/** Not the empty text, a bare account id (the older form of a local target) or one of the app's own views. */
function isCheckableMailboxRef(ref: string): boolean {
  return !/^\d*$|^0+-/.test(ref)
}

/** The folders in its conditions, whatever the operator, and then its targets; each once. */
function mailboxRefsOfRule({ conditions, actions }: AutomationRule): string[] {
  const naming = [
    ...conditions.filter(condition => condition?.field === 'mailbox'),
    ...actions.filter(action => action && targetsFolder(action)),
  ]
  return [...new Set(naming.flatMap(({ value }) => valueAsList(value).map(valueAsText)))].filter(
    isCheckableMailboxRef,
  )
}

/** One look-up for all rules. When it fails nothing counts as missing, or every rule would pause. */
export function missingMailboxRefsByRule(rules: readonly AutomationRule[]): Map<string, string[]> {
  const named = rules.map(rule => [rule.id, mailboxRefsOfRule(rule)] as const)
  const all = new Set(named.flatMap(([, refs]) => refs))
  const existing = all.size > 0 ? existingMailboxIds(all) : null
  if (!existing) return new Map()
  const missing = named.map(([id, refs]) => [id, refs.filter(ref => !existing.has(ref))] as const)
  return new Map(missing.filter(([, refs]) => refs.length > 0))
}

export const ruleNamesMissingFolder = (rule: AutomationRule) => missingMailboxRefsByRule([rule]).size > 0

/** A deferred move runs after the sync, which may have removed its target in between. */
export function targetMailboxIsGone(mailboxId: string): boolean {
  return isCheckableMailboxRef(mailboxId) && existingMailboxIds([mailboxId])?.size === 0
}
