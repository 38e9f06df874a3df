import { db } from '#main/database/sqliteDatabase.ts'
import { spellingsOf } from '#main/foundation/addresses/outgoingAddresses.ts'

/** The roles of the folders whose mails do not count as the user's traffic. */
export const UNCOUNTED_SPECIAL_USE_SQL = "('trash', 'junk', 'drafts', 'all')"

const OF_ACCOUNT = `
  SELECT email_address FROM mail_accounts WHERE id = @accountId
  UNION ALL SELECT email_address FROM mail_account_aliases WHERE mail_account_id = @accountId`

const OF_ALL = `
  SELECT email_address FROM mail_accounts WHERE account_type IS NOT 'local'
  UNION ALL SELECT email_address FROM mail_account_aliases`

export function normalizeAddress(value: unknown): string | null {
  return (
    String(value ?? '')
      .trim()
      .toLowerCase() || null
  )
}

export function getOwnAddressesForAccount(accountId: number): Set<string> {
  return readAddresses(OF_ACCOUNT, { accountId })
}

/** Throws when it cannot be read: without it, a key or a block could be taken for an address of the user. */
export function getAllOwnAddresses(): Set<string> {
  return readAddresses(OF_ALL, {})
}

/** For statements that read them with `json_each(@own)`. */
export const ownAddressesJson = (): string => JSON.stringify([...getAllOwnAddresses()])

function readAddresses(sql: string, values: object): Set<string> {
  const rows = db.prepare<object, { email_address: string | null }>(sql).all(values)
  return new Set(rows.flatMap(row => normalizeAddress(row.email_address) ?? []).flatMap(spellingsOf))
}
