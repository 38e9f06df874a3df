import { readDecimal } from '../mailboxIds.ts'
import { buildFromHeader } from './addressHeaders.ts'
import { comparableAddress, withoutPlusTag } from './comparableAddress.ts'

/**
 * Which identity a mail leaves from: an account, or one of its aliases. The
 * choice travels as a short text, "acct:3" or "alias:7". Accounts and aliases
 * come from the caller; their order decides where several match.
 */

export interface SenderAccount {
  id: number
  name?: string | null
  email_address?: string | null
  default_signature_id?: number | null
  hide_from_compose?: number | null
}

export interface SenderAlias {
  id: number
  mail_account_id: number
  email_address?: string | null
  display_name?: string | null
  default_signature_id?: number | null
}

interface SenderChoice {
  kind: 'account' | 'alias'
  id: number
}

export interface SenderIdentity {
  /** The account the mail is sent through, also for an alias. */
  mailAccountId: number
  fromAddress: string
  fromName: string
  fromHeader: string
  signatureId: number | null
}

export function fromSelectionValueForAccount(accountId: number): string {
  return `acct:${accountId}`
}

export function fromSelectionValueForAlias(aliasId: number): string {
  return `alias:${aliasId}`
}

/** Also reads a bare account id. */
export function parseFromSelectionValue(value: unknown): SenderChoice | null {
  const text = String(value ?? '').trim()
  if (text === '') return null
  const colon = text.indexOf(':')
  const id = readDecimal(text.slice(colon + 1))
  if (!Number.isFinite(id)) return null
  const prefix = colon < 0 ? 'acct' : text.slice(0, colon)
  if (prefix === 'acct') return { kind: 'account', id }
  return prefix === 'alias' ? { kind: 'alias', id } : null
}

/**
 * The choice that owns an address, the preferred account's own first. Where one
 * account has several with that address, the name of the mail's sender tells;
 * without it an alias wins over its account, as its name and signature are the
 * ones the user set for it.
 */
export function fromSelectionForAddress(
  address: string | null | undefined,
  accounts: readonly SenderAccount[],
  aliases: readonly SenderAlias[] = [],
  preferredAccountId?: number | null,
  name?: string,
): string | null {
  const wanted = comparableAddress(address)
  if (wanted === '') return null
  const isWanted = (entry: { email_address?: string | null }) =>
    comparableAddress(entry.email_address) === wanted
  const ownedBy = (account: SenderAccount | undefined): string | null => {
    if (!account) return null
    const choices = aliases
      .filter(entry => isSameId(entry.mail_account_id, account.id) && isWanted(entry))
      .map(({ id }) => fromSelectionValueForAlias(id))
    if (isWanted(account)) choices.push(fromSelectionValueForAccount(account.id))
    const isNamed = (choice: string) => resolveFromSelection(choice, accounts, aliases)?.fromName === name
    return choices.find(isNamed) ?? choices[0] ?? null
  }

  const preferred =
    preferredAccountId === null || preferredAccountId === undefined
      ? null
      : ownedBy(
          accounts.find(account => isSameId(account.id, preferredAccountId)) ?? { id: preferredAccountId },
        )
  const owner = preferred ?? ownedBy(accounts.find(isWanted))
  if (owner) return owner
  const alias = aliases.find(isWanted)
  return alias ? fromSelectionValueForAlias(alias.id) : null
}

/** Null when the value is no choice, or names an identity that is not in the lists. */
export function resolveFromSelection(
  value: unknown,
  accounts: readonly SenderAccount[],
  aliases: readonly SenderAlias[],
): SenderIdentity | null {
  const choice = parseFromSelectionValue(value)
  if (!choice) return null
  const alias = choice.kind === 'alias' ? aliases.find(entry => isSameId(entry.id, choice.id)) : undefined
  if (choice.kind === 'alias' && !alias) return null
  const accountId = alias ? alias.mail_account_id : choice.id
  const account = accounts.find(entry => isSameId(entry.id, accountId))
  if (!account) return null
  const fromAddress = (alias ?? account).email_address ?? ''
  const fromName = alias?.display_name?.trim() || (account.name ?? '').trim()
  return {
    mailAccountId: Number(account.id),
    fromAddress,
    fromName,
    fromHeader: buildFromHeader(fromName, fromAddress),
    signatureId: alias?.default_signature_id ?? account.default_signature_id ?? null,
  }
}

/** The mail that is answered: the account that holds it and its bare addresses. */
export interface AnsweredMail {
  mailAccountId?: number | null
  from?: readonly string[] | null
  to?: readonly string[] | null
  cc?: readonly string[] | null
  /** Whom it came to by Bcc or through a list, with blanks between them. */
  deliveredTo?: string | null
}

/**
 * The identity a reply leaves from: the one that sent the mail or that it was
 * addressed to, within the account that holds it, as two people may share the
 * app; else the one it was addressed to in another account (an old address that
 * forwards here); else the account that holds it. One that the user has hidden
 * answers only the mail that it holds.
 */
export function determineReplyIdentity(
  mail: AnsweredMail,
  allAccounts: readonly SenderAccount[],
  allAliases: readonly SenderAlias[],
): (SenderIdentity & { selection: string }) | null {
  const owner = allAccounts.find(account => isSameId(account.id, mail.mailAccountId))
  const accounts = allAccounts.filter(account => account === owner || !account.hide_from_compose)
  const aliases = allAliases.filter(alias => accounts.some(({ id }) => isSameId(id, alias.mail_account_id)))
  const ownerAccounts = owner ? [owner] : accounts
  const ownerAliases = owner ? aliases.filter(alias => isSameId(alias.mail_account_id, owner.id)) : aliases
  // What comes to an alias is delivered to the account, too.
  const delivered = (mail.deliveredTo ?? '')
    .split(' ')
    .filter(address => comparableAddress(address) !== comparableAddress(owner?.email_address))
  const recipients = [...(mail.to ?? []), ...(mail.cc ?? []), ...delivered].flatMap(address => [
    address,
    withoutPlusTag(address),
  ])
  const selection =
    firstChoice([...(mail.from ?? []), ...recipients], ownerAccounts, ownerAliases, mail.mailAccountId) ??
    firstChoice(recipients, accounts, aliases, mail.mailAccountId) ??
    (owner ? fromSelectionValueForAccount(owner.id) : null)
  const identity = selection && resolveFromSelection(selection, accounts, aliases)
  return identity ? { ...identity, selection } : null
}

function firstChoice(
  addresses: readonly string[],
  accounts: readonly SenderAccount[],
  aliases: readonly SenderAlias[],
  preferredAccountId: number | null | undefined,
): string | null {
  for (const address of addresses) {
    const choice = fromSelectionForAddress(address, accounts, aliases, preferredAccountId)
    if (choice) return choice
  }
  return null
}

function isSameId(a: unknown, b: unknown): boolean {
  return a !== null && a !== undefined && b !== null && b !== undefined && Number(a) === Number(b)
}
