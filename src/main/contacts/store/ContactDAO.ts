import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { ContactLink } from '#main/foundation/contactLinks.ts'
import { Contact } from '#main/foundation/records/Contact.ts'
import type { ContactForm } from '../channels.ts'
import { normalizeEmail, PHONE_FIELDS, trimOrNull } from '../shared/contactInput.ts'
import { mergeContactLinks } from '../shared/links.ts'
import { avatarColorsOf } from './avatarColors.ts'
import { companies, contactGroups } from './companiesAndGroups.ts'
import { addEmailToContact, removeEmailFromContact } from './contactAddresses.ts'
import { CONTACT_ROW_BY_EMAIL_SQL, IS_LIVE_SQL } from './contactSql.ts'

/**
 * Contacts on the main connection. Each write is one transaction, may run inside the caller's, and throws when it
 * fails. A deleted contact is only marked and keeps its addresses, so that mail does not bring it back. Whoever may
 * have changed a block afterwards calls `propagateIfBlockChanged`.
 */

type Columns = Record<string, string | number | null>

export function getContactByEmail(email: unknown, { includeDeleted = false } = {}): Contact | null {
  const row = prepared<object>(db, CONTACT_ROW_BY_EMAIL_SQL).get(normalizeEmail(email))
  const contact = row ? new Contact(row) : null
  return contact?.is_deleted && !includeDeleted ? null : contact
}

export function getContactEmailsWithGroupBySender(): string[] {
  const sql = `
    SELECT lower(e.email) FROM contacts c CROSS JOIN contact_emails e ON e.contact_id = c.id
    WHERE ${IS_LIVE_SQL}
      AND CASE WHEN json_valid(c.preferences_json) THEN c.preferences_json ->> '$.groupBySender' END = 1`
  return db.prepare<[], string>(sql).pluck().all()
}

/** When a contact has the address already, it is revived and takes what the form holds; links are added to its own. */
export function createContact(form: ContactForm): Contact | null {
  const email = normalizeEmail(form.email)
  if (!email) return null
  const owner = getContactByEmail(email, { includeDeleted: true })
  if (owner) {
    const merged = mergeContactLinks(owner.links, form.links ?? [])
    const links = merged.length > owner.links.length ? merged : undefined
    return updateContact({ ...form, links, is_deleted: false })
  }
  db.transaction(() => {
    const columns = columnsOfNew(email, form)
    const names = Object.keys(columns)
    const sql = `INSERT INTO contacts (${names}) VALUES (${names.map(name => `@${name}`)})`
    const id = Number(prepared(db, sql).run(columns).lastInsertRowid)
    if (!addEmailToContact(id, email, 'other', true)) throw new Error('Another contact has the address')
    writeLists(id, form)
  })()
  return getContactByEmail(email)
}

/** The deleted owner of the form's address comes back as a new contact would; only its id and its counts stay. */
export function recreateDeletedContact(form: ContactForm): Contact | null {
  const email = normalizeEmail(form.email)
  const owner = getContactByEmail(email, { includeDeleted: true })
  if (!email || !owner?.is_deleted) return null
  db.transaction(() => {
    db.prepare('DELETE FROM contact_emails WHERE contact_id = ? AND email != ?').run(owner.id, email)
    db.prepare(
      `UPDATE contact_emails SET is_primary = 1, type = 'other', updated_at = CURRENT_TIMESTAMP WHERE contact_id = ?`,
    ).run(owner.id)
    db.prepare('UPDATE contacts SET created_at = CURRENT_TIMESTAMP WHERE id = ?').run(owner.id)
    writeColumns(owner.id, { ...columnsOfNew(email, form), is_deleted: 0, preferences_json: null })
    writeLists(owner.id, { ...form, links: form.links ?? [] })
  })()
  return getContactByEmail(email)
}

/** Null when nobody has the address, or when its owner is deleted afterwards. A blank name clears no name. */
export function updateContact(form: ContactForm): Contact | null {
  const owner = getContactByEmail(form.email, { includeDeleted: true })
  if (!owner) return null
  db.transaction(() => {
    const columns = columnsOf(form)
    if (Object.keys(columns).length > 0 || form.links) writeColumns(owner.id, columns)
    writeLists(owner.id, form)
  })()
  return getContactByEmail(form.email)
}

/** False when a live contact has the address. A deleted one gives it up, and goes for good with its last one. */
export function giveAddress(id: number, email: unknown, type: unknown): boolean {
  return db.transaction(() => {
    const owner = getContactByEmail(email, { includeDeleted: true })
    if (owner?.is_deleted && owner.id !== id && !removeEmailFromContact(owner, email))
      prepared(db, 'DELETE FROM contacts WHERE id = ?').run(owner.id)
    return addEmailToContact(id, email, type)
  })()
}

export function setContactPreference(email: unknown, key: string, value: unknown): Contact | null {
  const contact = getContactByEmail(email)
  if (!contact) return null
  writeColumns(contact.id, { preferences_json: JSON.stringify({ ...contact.preferences, [key]: value }) })
  return getContactByEmail(email)
}

/**
 * For a contact that the user has entered, which `IS_USERS_OWN_SQL` knows by this entry. Names that senders give
 * themselves no longer replace a name that the user gave, now or before.
 */
export function noteUsersOwn(id: number, hasGivenName: boolean): void {
  const sql = `UPDATE contacts SET preferences_json = json_${hasGivenName ? 'set' : 'insert'}(
    iif(json_valid(preferences_json), preferences_json, '{}'), '$.keepsName', json('${hasGivenName}')) WHERE id = ?`
  prepared(db, sql).run(id)
}

/** The columns that the form names. */
function columnsOf(form: ContactForm): Columns {
  const columns: Columns = {}
  const name = trimOrNull(form.name)
  if (name) columns.name = name
  for (const field of ['background_color_hex', 'font_color_hex', 'profile_image', ...PHONE_FIELDS] as const) {
    if (form[field] !== undefined) columns[field] = trimOrNull(form[field])
  }
  for (const [field, list] of [
    ['company', companies],
    ['contact_group', contactGroups],
  ] as const) {
    if (form[field] === undefined && form[`${field}_id`] === undefined) continue
    const reference = list.ensureReference(form[`${field}_id`], form[field])
    columns[field] = reference.name
    columns[`${field}_id`] = reference.id
  }
  for (const flag of ['is_blocked', 'is_deleted'] as const) {
    if (form[flag] !== undefined) columns[flag] = form[flag] ? 1 : 0
  }
  if (form.is_deleted)
    Object.assign(columns, {
      name: '',
      phone_business: null,
      phone_mobile: null,
      phone_private: null,
      profile_image: null,
    })
  return columns
}

function columnsOfNew(email: string, form: ContactForm): Columns {
  const empty = [
    'profile_image',
    'company',
    'company_id',
    'contact_group',
    'contact_group_id',
    ...PHONE_FIELDS,
  ]
  const columns: Columns = {
    ...Object.fromEntries(empty.map(name => [name, null])),
    name: '',
    is_blocked: 0,
    ...columnsOf(form),
  }
  for (const [name, color] of Object.entries(avatarColorsOf(email))) columns[name] ??= color
  return columns
}

function writeColumns(id: number, columns: Columns): void {
  const assignments = [
    ...Object.keys(columns).map(name => `${name} = @${name}`),
    'updated_at = CURRENT_TIMESTAMP',
  ]
  prepared(db, `UPDATE contacts SET ${assignments} WHERE id = @id`).run({ ...columns, id })
}

/** An address that a live contact has already is passed over. */
function writeLists(id: number, { additional_emails = [], links }: ContactForm): void {
  for (const { email, type } of additional_emails) giveAddress(id, email, type)
  if (links) replaceContactLinks(id, links)
}

function replaceContactLinks(id: number, links: ContactLink[]): void {
  prepared(db, 'DELETE FROM contact_links WHERE contact_id = ?').run(id)
  const insert = prepared(
    db,
    'INSERT INTO contact_links (contact_id, kind, value, position) VALUES (?, ?, ?, ?)',
  )
  for (const [position, { kind, value }] of links.entries()) insert.run(id, kind, value, position)
}
