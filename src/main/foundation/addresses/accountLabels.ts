/** How accounts are named in lists and notices, by the main process and the pages alike. */

export interface LabelledAccount {
  id: number
  name?: string | null
  internal_name?: string | null
  email_address?: string | null
}

/** The name under which the sidebar shows the account. */
export function accountDisplayName({ internal_name, name, email_address }: Partial<LabelledAccount>): string {
  return internal_name || name || email_address || ''
}

/** The account's address; with its name when another account of the list has the same address. */
export function accountAddressLabel(account: LabelledAccount, accounts: readonly LabelledAccount[]): string {
  const address = textOf(account.email_address)
  const name = textOf(account.internal_name) || textOf(account.name)
  if (address === '') return name
  const isShared = accounts.some(
    other =>
      Number(other.id) !== Number(account.id) &&
      textOf(other.email_address).toLowerCase() === address.toLowerCase(),
  )
  return isShared && name !== '' && name.toLowerCase() !== address.toLowerCase()
    ? `${address} · ${name}`
    : address
}

/**
 * Notices name an account as the user does, else as the caller did (`fallback`), unless that could mean another one: for
 * a shared name they switch to the address, and for a shared address to "address · name".
 */
export function accountNoticeLabel(
  accountId: unknown,
  accounts: readonly LabelledAccount[] | null | undefined,
  fallback: string,
): string {
  const id = Number(accountId)
  if (!(id > 0) || !accounts) return fallback
  const account = accounts.find(entry => Number(entry.id) === id)
  const address = textOf(account?.email_address)
  if (!account || address === '') return fallback
  const label = accountAddressLabel(account, accounts)
  const called = textOf(account.internal_name) || fallback
  const isOfOther = accounts.some(
    other =>
      Number(other.id) !== id && [other.internal_name, other.name].some(name => textOf(name) === called),
  )
  return label === address && !isOfOther ? called : label
}

/** One toast an account for its expired sign-in, whoever reports it. */
export function signInExpiredToastKey(accountId: number): string {
  return `sign-in-expired:${accountId}`
}

function textOf(value: unknown): string {
  return String(value ?? '').trim()
}
