import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { accountAddressLabel, type LabelledAccount } from '#main/foundation/addresses/accountLabels.ts'
import { onDecryptionKeyAdded } from '#main/openpgp/decryptionKeys.ts'
import { certificatesChanged } from '#main/smime/certificates/certificatesChanged.ts'
import { normalizeAccountAddress } from './AccountSetupMatch.ts'
import type { AccountKeySummary } from './channels.ts'

/**
 * An account's keys and certificates go with its row. Another account of the same address, or of one that they name, can
 * take them over first, or the mails encrypted to them could never be read again.
 */

/** Each mark says which of an account's own keys is used; the taker's own choice stays. */
const TABLES = [
  { table: 'pgp_keys', marks: ['is_primary'] },
  { table: 'smime_certificates', marks: ['is_primary_signing', 'is_primary_encryption'] },
] as const

const NAMED_BY_OWN_KEYS = `
  SELECT value FROM pgp_keys, json_each(more_emails_json) WHERE mail_account_id = @accountId AND is_private = 1
  UNION SELECT lower(value) FROM smime_certificates, json_each(iif(json_valid(emails_json), emails_json, '[]'))
  WHERE mail_account_id = @accountId AND is_private = 1`

/** All accounts with a server, but those that are being removed. */
function liveMailAccounts(): LabelledAccount[] {
  return db
    .prepare<[], LabelledAccount>(`
      SELECT id, name, internal_name, email_address FROM mail_accounts
      WHERE ifnull(account_type, 'imap') <> 'local' ORDER BY order_number, id
    `)
    .all()
    .filter(account => !isAccountDeleted(account.id))
}

function keyTransferTargets(accountId: number): { id: number; label: string }[] {
  const storedAddress = db
    .prepare('SELECT email_address FROM mail_accounts WHERE id = ?')
    .pluck()
    .get(accountId)
  const address = normalizeAccountAddress(storedAddress)
  if (address === '') return []
  const named = db.prepare<object, string>(NAMED_BY_OWN_KEYS).pluck().all({ accountId })
  const accounts = liveMailAccounts()
  const having = (one: string) =>
    accounts.filter(
      ({ id, email_address }) => id !== accountId && normalizeAccountAddress(email_address) === one,
    )
  return [...new Set([address, ...named])]
    .flatMap(having)
    .map(account => ({ id: account.id, label: accountAddressLabel(account, accounts) }))
}

/** For the dialog that removes an account. */
export function accountKeySummary(accountId: number): AccountKeySummary {
  return {
    pgpPrivate: countOwnKeys('pgp_keys', accountId),
    smimePrivate: countOwnKeys('smime_certificates', accountId),
    transferTargets: keyTransferTargets(accountId),
  }
}

/** Moves all keys and certificates or none. Throws for an account that may not take them. */
export function transferKeysOnRemoval(from: number, to: number): { pgp: number; smime: number } {
  if (!keyTransferTargets(from).some(({ id }) => id === to)) {
    throw new Error(`Account ${to} cannot take the keys of account ${from}`)
  }
  const movesOwnKeys = TABLES.some(({ table }) => countOwnKeys(table, from) > 0)
  const [pgp, smime] = db.transaction(() => TABLES.map(store => moveKeys(store, from, to)))() as [
    number,
    number,
  ]
  if (smime > 0) certificatesChanged()
  if (movesOwnKeys) onDecryptionKeyAdded()
  if (pgp + smime > 0) {
    console.info(
      `[accounts] ${pgp} PGP keys and ${smime} S/MIME certificates of account ${from} went to account ${to}`,
    )
  }
  return { pgp, smime }
}

function moveKeys({ table, marks }: (typeof TABLES)[number], from: number, to: number): number {
  for (const mark of marks) {
    db.prepare(`
      UPDATE ${table} SET ${mark} = 0, updated_at = unixepoch()
      WHERE mail_account_id = @from AND ${mark} = 1 AND EXISTS (
        SELECT 1 FROM ${table} other
        WHERE other.mail_account_id = @to AND other.${mark} = 1 AND other.is_private = ${table}.is_private
      )
    `).run({ from, to })
  }
  const move = db.prepare(
    `UPDATE ${table} SET mail_account_id = ?, updated_at = unixepoch() WHERE mail_account_id = ?`,
  )
  return move.run(to, from).changes
}

function countOwnKeys(table: string, accountId: number): number {
  const count = db.prepare(`SELECT count(*) FROM ${table} WHERE mail_account_id = ? AND is_private = 1`)
  return count.pluck().get(accountId) as number
}

/** The account that a removal's `transferKeysTo` names: null for none, "invalid" for what is no id. */
export function keyTransferOption(
  options: { transferKeysTo?: unknown } | null | undefined,
): number | null | 'invalid' {
  const option = options?.transferKeysTo
  if (option === undefined || option === null) return null
  const accountId = Number(option)
  return Number.isInteger(accountId) && accountId > 0 ? accountId : 'invalid'
}
