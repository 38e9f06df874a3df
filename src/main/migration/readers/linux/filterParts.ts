// What the filters of the Linux programs have in common.
import type { ParsedAccount, ParsedCondition, ParsedRule } from '../../importModel.ts'
import { ruleAccountRef } from '../accountParts.ts'
import { accountCondition, HEADER_FIELDS, imapFolderTarget } from '../ruleParts.ts'
import { lookUp } from '../values.ts'

/** A header without a field of its own keeps its name. */
export const headerField = (name: string) => lookUp(HEADER_FIELDS, name.trim().toLowerCase()) ?? name.trim()

export const condition = (
  field: string,
  operator: string,
  value: string | number | boolean = '',
): ParsedCondition => ({
  field,
  operator,
  value: String(value),
})

/** A test of the mail's state, such as "Message is Read". It has no counterpart here. */
export const stateCondition = (sentence: string) => condition(sentence, 'is', true)

export const kilobytes = (bytes: number) => Math.max(1, Math.round(bytes / 1024))

/** The bare path for a folder on this computer or of an account that was not found. */
export function folderTarget(account: ParsedAccount | undefined, levels: string[]): string {
  const server = account?.incomingServer
  return server?.hostname && levels.length > 0
    ? imapFolderTarget(server.username, server.hostname, levels)
    : levels.join('/')
}

/** A rule needs a condition here, so one for all mail of an account gets the account as its condition. */
export function limitedToAccount(rule: ParsedRule, account: ParsedAccount | undefined): ParsedRule {
  if (account && rule.conditions.length === 0)
    return { ...rule, conditions: [accountCondition(account.email)] }
  return { ...rule, account: ruleAccountRef(account) }
}
