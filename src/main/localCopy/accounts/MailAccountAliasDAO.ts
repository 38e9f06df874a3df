/*
 * Stores the additional sender addresses of mail accounts. The lists and the upsert share one set
 * of columns, so a saved alias comes back in the same shape as a listed one, with a missing order
 * number as 0.
 */
import type { AliasInput, MailAccountAlias } from '#main/compose/channels.ts'
import { db } from '#main/database/sqliteDatabase.ts'

const COLUMNS =
  'id, mail_account_id, email_address, display_name, default_signature_id, COALESCE(order_number, 0) AS order_number'

/**
 * A known id rewrites its row, the owning account included; a null id conflicts with none and adds
 * a row.
 */
const UPSERT = `
  INSERT INTO mail_account_aliases (id, mail_account_id, email_address, display_name, default_signature_id, order_number)
  VALUES (@id, @accountId, @address, @name, @signatureId, @order)
  ON CONFLICT (id) DO UPDATE SET mail_account_id = @accountId, email_address = @address, display_name = @name,
    default_signature_id = @signatureId, order_number = @order
  RETURNING ${COLUMNS}`

export function listByAccount(accountId: number): MailAccountAlias[] {
  return db
    .prepare<[number], MailAccountAlias>(
      `SELECT ${COLUMNS} FROM mail_account_aliases WHERE mail_account_id = ? ORDER BY order_number, id`,
    )
    .all(accountId)
}

export function listAll(): MailAccountAlias[] {
  return db
    .prepare<[], MailAccountAlias>(
      `SELECT ${COLUMNS} FROM mail_account_aliases ORDER BY mail_account_id, order_number, id`,
    )
    .all()
}

export function createOrUpdate(alias: AliasInput): MailAccountAlias {
  // Spaces alone count as empty, and the error comes before anything is written.
  if (!String(alias.email_address ?? '').trim()) throw new Error('alias email_address must not be empty')
  // An id of 0 becomes null and so means a new alias. RETURNING answers for insert and update
  // alike.
  return db.prepare<object, MailAccountAlias>(UPSERT).get({
    id: alias.id || null,
    accountId: alias.mail_account_id,
    address: alias.email_address,
    name: alias.display_name ?? null,
    signatureId: alias.default_signature_id ?? null,
    order: alias.order_number ?? 0,
  })!
}

export function remove(id: number): boolean {
  return db.prepare('DELETE FROM mail_account_aliases WHERE id = ?').run(id).changes > 0
}
