/*
 * Stores signatures and keeps the defaults of accounts and aliases in step with them. Reads and
 * writes turn rows into records through the same conversion, while both ways of deleting share one
 * transaction that clears defaults first.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { sortByText } from '#main/foundation/collation.ts'
import { Signature } from '#main/foundation/records/Signature.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import type { SignatureInput } from './channels.ts'

/**
 * RETURNING gives back the stored row after an insert as after an update, so no second read is
 * needed.
 */
const UPSERT = `
  INSERT INTO signatures (id, name, content_html) VALUES (@id, @name, @html)
  ON CONFLICT (id) DO UPDATE SET name = @name, content_html = @html RETURNING *`

const ALL_SIGNATURES = 'SELECT id, name, content_html FROM signatures ORDER BY id'

/** Every signature, in the order in which lists show them. */
export function findAll(): Signature[] {
  const rows = db.prepare<[], object>(ALL_SIGNATURES).all()
  const signatures = rows.map(row => Signature.fromDbRow(row))
  return sortByText(signatures, signature => signature.name, getLocale())
}

export function upsert({ id, name, content_html }: SignatureInput): Signature {
  // An id of 0 or none becomes NULL, which conflicts with no row, so a new one is inserted. An
  // update without content_html stores null over the former text.
  const row = db.prepare<object, object>(UPSERT).get({ id: id || null, name, html: content_html ?? null })
  return Signature.fromDbRow(row!)
}

export function remove(id: number): boolean {
  return deleteSignatures('= @id', { id }) > 0
}

export function removeAll(): { deleted: number } {
  const deleted = deleteSignatures('IS NOT NULL', {})
  console.log(`[signatures:delete-all] deleted ${deleted} signature(s)`)
  return { deleted }
}

/** Null clears it. */
export function setDefaultSignatureForMailAccount(accountId: number, signatureId: number | null): boolean {
  const sql = 'UPDATE mail_accounts SET default_signature_id = @signatureId WHERE id = @accountId'
  return db.prepare(sql).run({ accountId, signatureId }).changes > 0
}

/** No account and no alias is left with a default that is gone. */
function deleteSignatures(idCondition: string, values: object): number {
  // The condition becomes part of the SQL text, so callers pass fixed fragments and bind the id
  // through the values. If the delete fails, the cleared defaults come back with it.
  return db.transaction(() => {
    for (const table of ['mail_accounts', 'mail_account_aliases'])
      db.prepare(
        `UPDATE ${table} SET default_signature_id = NULL WHERE default_signature_id ${idCondition}`,
      ).run(values)
    return db.prepare(`DELETE FROM signatures WHERE id ${idCondition}`).run(values).changes
  })()
}
