/*
 * Stores a signature, or finds the equal one already stored, and makes it the default for the
 * addresses that used it for new mail. For each address makeDefaultOf picks the matching accounts,
 * or aliases if there is no account, and setDefault writes to those rows without replacing a
 * different default. It all runs in one transaction, so an error leaves neither a signature nor
 * half of the defaults behind.
 */
import { accountIdsForAddress, normalizeAccountAddress } from '#main/accounts/AccountSetupMatch.ts'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import type { ParsedSignature } from '../importModel.ts'
import type { AccountImportResult, SignatureImportResult } from '../importResults.ts'

/** It becomes the default of the accounts, or else the aliases, that used it for new mail and have none yet. */
export function importSignature(
  sourceSignature: ParsedSignature,
  imported: AccountImportResult[],
): SignatureImportResult {
  const refused = (error: string) => ({ success: false, sourceSignature, defaultFor: [], errors: [error] })
  const { name, contentHtml, associatedAccounts = [] } = sourceSignature
  if (!name.trim() || !contentHtml.trim()) return refused('Signature has no name or content')
  const addresses = associatedAccounts.filter(({ useForNew }) => useForNew).map(({ email }) => email.trim())
  // Spellings of one address that normalize alike form a group, of which the first spelling is
  // kept. The address is thus handled once and reported as the source wrote it.
  const distinct = [...Map.groupBy(addresses.filter(Boolean), normalizeAccountAddress).values()].map(
    ([first]) => first!,
  )
  try {
    return db.transaction(() => {
      const createdSignatureId = findOrCreateSignature(name.trim(), contentHtml)
      // This filter also writes: each call sets the default, and only addresses for which a row
      // took it are reported.
      const defaultFor = distinct.filter(address =>
        makeDefaultOf(normalizeAccountAddress(address), createdSignatureId, imported),
      )
      return { success: true, sourceSignature, createdSignatureId, defaultFor, errors: [] }
    })()
  } catch (error) {
    console.error('[Migration] Failed to create signature:', error)
    return refused(errorMessage(error))
  }
}

function findOrCreateSignature(name: string, content: string): number {
  const named = db.prepare<[string], { id: number; content_html: string }>(
    'SELECT id, content_html FROM signatures WHERE name = ? ORDER BY id',
  )
  // If "Work" is stored with other content, "Work (2)" is tried next, and so on until a name holds
  // the same content or is free. Importing the same signature again therefore finds the earlier
  // row instead of adding a copy.
  for (let number = 1; ; number++) {
    const candidate = number === 1 ? name : `${name} (${number})`
    const rows = named.all(candidate)
    const same = rows.find(row => row.content_html === content)
    if (same) return same.id
    if (rows.length === 0)
      return Number(
        db.prepare('INSERT INTO signatures (name, content_html) VALUES (?, ?)').run(candidate, content)
          .lastInsertRowid,
      )
  }
}

function makeDefaultOf(address: string, signatureId: number, imported: AccountImportResult[]): boolean {
  const here = accountIdsForAddress(db, address)
  // Accounts created by this import go before older ones with the same address. Older ones are
  // used only if this import created none.
  const ofThisImport = here.filter(id => imported.some(({ createdAccountId }) => createdAccountId === id))
  if (here.length > 0)
    return setDefault('mail_accounts', ofThisImport.length > 0 ? ofThisImport : here, signatureId)
  // The addresses are normalized in code and not in SQL, so all aliases are read and then
  // filtered. Aliases of deleted accounts are left out.
  const aliasIds = db
    .prepare<[], { id: number; mail_account_id: number; email_address: string }>(
      'SELECT id, mail_account_id, email_address FROM mail_account_aliases',
    )
    .all()
    .filter(
      alias =>
        normalizeAccountAddress(alias.email_address) === address && !isAccountDeleted(alias.mail_account_id),
    )
    .map(({ id }) => id)
  return setDefault('mail_account_aliases', aliasIds, signatureId)
}

/** True when one of the rows has this signature as its default afterwards. */
function setDefault(
  table: 'mail_accounts' | 'mail_account_aliases',
  ids: number[],
  signatureId: number,
): boolean {
  // An empty default passes because ifnull replaces it with the new id. With a new id of 7, a row
  // holding null or 7 matches, while one holding 5 is left alone. The ids travel as one JSON text,
  // so a list of any length fits the same statement, and an empty one matches nothing.
  const update = db.prepare(`
    UPDATE ${table} SET default_signature_id = @signatureId
    WHERE id IN (SELECT value FROM json_each(@ids)) AND ifnull(default_signature_id, @signatureId) = @signatureId`)
  // SQLite also counts rows that already held this value, so a repeated import still returns true.
  return update.run({ signatureId, ids: JSON.stringify(ids) }).changes > 0
}
