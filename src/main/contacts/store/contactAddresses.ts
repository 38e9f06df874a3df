import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Contact } from '#main/foundation/records/Contact.ts'
import { coerceEmailType, normalizeEmail } from '../shared/contactInput.ts'

// An address belongs to one contact, deleted or not, and every contact keeps exactly one primary address.

/** False when some contact has the address already. */
export function addEmailToContact(
  contactId: number,
  email: unknown,
  type: unknown,
  isPrimary = false,
): boolean {
  const address = normalizeEmail(email)
  const sql = `INSERT INTO contact_emails (contact_id, email, type, is_primary) VALUES (?, ?, ?, ?)
    ON CONFLICT DO NOTHING`
  if (!address) return false
  return prepared(db, sql).run(contactId, address, coerceEmailType(type), Number(isPrimary)).changes > 0
}

/** False for the last address. The oldest one that is left follows a removed primary. */
export function removeEmailFromContact(contact: Contact, email: unknown): boolean {
  const target = entryOf(contact, email)
  const heir = contact.emails.find(entry => entry !== target)
  if (!target || !heir) return false
  db.transaction(() => {
    prepared(db, 'DELETE FROM contact_emails WHERE id = ?').run(target.id)
    if (target.is_primary) setPrimaryEmail(contact, heir.email)
  })()
  return true
}

/** False for an address that is not the contact's. */
export function setPrimaryEmail(contact: Contact, email: unknown): boolean {
  const target = entryOf(contact, email)
  if (!target) return false
  const mark = 'UPDATE contact_emails SET updated_at = CURRENT_TIMESTAMP, is_primary ='
  db.transaction(() => {
    prepared(db, `${mark} 0 WHERE contact_id = ? AND is_primary = 1`).run(contact.id)
    prepared(db, `${mark} 1 WHERE id = ?`).run(target.id)
  })()
  return true
}

export function addressesOf(contact: Contact): string[] {
  return contact.emails.map(({ email }) => email.toLowerCase())
}

function entryOf(contact: Contact, email: unknown) {
  const address = normalizeEmail(email)
  return contact.emails.find(entry => entry.email.toLowerCase() === address)
}
