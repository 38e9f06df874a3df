/*
 * Creates the tables for contacts, their groups, companies, addresses and links, and for blocked
 * address patterns. The addresses live in a table of their own but are also copied into one column
 * of the contact, which triggers refresh on each change and a fill step corrects at setup.
 * Contacts refer to groups and companies, whose tables createContactGroupTables makes.
 */
import type { Connection } from '#main/database/connection.ts'
import { ensureTriggers } from '#main/database/schemaProbes.ts'
import { addColumnsIfMissing, type ColumnSpec, columnsSql } from '#main/schema/addColumnsIfMissing.ts'
import { repairRows } from '#main/schema/migrationLog.ts'
import { moveContactLinks } from '#main/schema/migrations/contactLinks.ts'
import { dropFtsTableCompletely } from '#main/search/FTSService.ts'
import { contactsFTSConfig } from '#main/search/ftsIndexes.ts'

// `created_at` and `updated_at` are UTC texts as CURRENT_TIMESTAMP writes them, other times epoch ms.

export function createContactGroupTables(db: Connection): void {
  // UNIQUE compares names exactly, so two that differ only in case can both exist. The NOCASE
  // index made below folds ASCII letters only; the second index holds just the names with other
  // characters. "Müller" has 6 characters but 7 bytes and is in it, "Smith" has 5 of each and is
  // not.
  db.exec(`
    CREATE TABLE IF NOT EXISTS contact_groups (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL UNIQUE,
      description TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS companies (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL UNIQUE,
      website TEXT,
      notes TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
  `)
  // For the look-up of a name in any letter case, which an import makes for every new company.
  for (const table of ['contact_groups', 'companies'])
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_${table}_name_nocase ON ${table} (name COLLATE NOCASE);
      CREATE INDEX IF NOT EXISTS idx_${table}_name_not_ascii ON ${table} (name) WHERE length(name) < octet_length(name);
    `)
}

/** Contacts with their addresses and links. */
export function setupContacts(db: Connection): void {
  // The order matters: both tables must exist before columns are added to them, the triggers and
  // their fill write to email_search_text, and one index reads the mail counts. On an older
  // database these columns exist only after the two addColumnsIfMissing calls.
  createContacts(db)
  createEmailsAndLinks(db)
  addColumnsIfMissing(db, 'contact_emails', SENT_COLUMNS)
  addColumnsIfMissing(db, 'contacts', LATER_COLUMNS)
  setupContactEmailSearchText(db)
  moveContactLinks(db)
  createContactIndexes(db)
}

/**
 * Goes into the CREATE of contacts and is also added to older tables. A column with DEFAULT
 * CURRENT_TIMESTAMP cannot join this list, as SQLite refuses to add one to a table that has rows.
 */
const LATER_COLUMNS: readonly ColumnSpec[] = [
  { name: 'preferences_json', def: 'TEXT' },
  { name: 'email_count_from', def: 'INTEGER DEFAULT 0' },
  { name: 'email_count_to', def: 'INTEGER DEFAULT 0' },
  { name: 'last_email_date', def: 'INTEGER' },
  { name: 'email_search_text', def: 'TEXT' }, // the addresses, kept by triggers: the search index needs them in one column
]

/**
 * Kept for each address, unlike the counts in LATER_COLUMNS, which belong to the whole contact.
 */
const SENT_COLUMNS: readonly ColumnSpec[] = [
  { name: 'sent_count', def: 'INTEGER DEFAULT 0' },
  { name: 'last_sent_at', def: 'INTEGER' },
]

export function createContacts(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS contacts (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT,
      background_color_hex TEXT DEFAULT '000000',
      font_color_hex TEXT DEFAULT 'FFFFFF',
      profile_image TEXT,
      company TEXT,
      contact_group TEXT,
      company_id INTEGER REFERENCES companies (id) ON DELETE SET NULL,
      contact_group_id INTEGER REFERENCES contact_groups (id) ON DELETE SET NULL,
      phone_business TEXT,
      phone_mobile TEXT,
      phone_private TEXT,
      is_blocked INTEGER DEFAULT 0,
      is_deleted INTEGER DEFAULT 0,
      ${columnsSql(LATER_COLUMNS)},
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    )
  `)
}

/** How many mails were exchanged with a contact. SQLite takes the index for a query that has this very expression. */
export const CONTACT_MAILS_SQL = 'ifnull(email_count_from, 0) + ifnull(email_count_to, 0)'

/**
 * Call it only once LATER_COLUMNS are in place, since idx_contacts_mails reads both counts. The
 * indexes on lower(...) help only queries that use the same expression; a plain comparison with
 * name does not use them.
 */
export function createContactIndexes(db: Connection): void {
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_contacts_is_deleted ON contacts (is_deleted);
    CREATE INDEX IF NOT EXISTS idx_contacts_company_id ON contacts (company_id);
    CREATE INDEX IF NOT EXISTS idx_contacts_group_id ON contacts (contact_group_id);
    CREATE INDEX IF NOT EXISTS idx_contacts_created_at ON contacts (created_at);
    CREATE INDEX IF NOT EXISTS idx_contacts_lower_name ON contacts (lower(name));
    CREATE INDEX IF NOT EXISTS idx_contacts_lower_company ON contacts (lower(company));
    CREATE INDEX IF NOT EXISTS idx_contacts_lower_contact_group ON contacts (lower(contact_group));
    CREATE INDEX IF NOT EXISTS idx_contacts_mails ON contacts (${CONTACT_MAILS_SQL});
  `)
}

/** An address belongs to at most one contact, whatever its case, and a contact has at most one primary address. */
function createEmailsAndLinks(db: Connection): void {
  // The index on primary addresses covers only rows with is_primary = 1, so a contact may have any
  // number of others, or no primary at all. SQLite checks it row by row: to move the mark, clear
  // the old primary before setting the new one.
  db.exec(`
    CREATE TABLE IF NOT EXISTS contact_emails (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      contact_id INTEGER NOT NULL REFERENCES contacts (id) ON DELETE CASCADE,
      email TEXT NOT NULL COLLATE NOCASE,
      is_primary INTEGER NOT NULL DEFAULT 0,
      type TEXT NOT NULL DEFAULT 'other' CHECK (type IN ('work', 'private', 'other')),
      ${columnsSql(SENT_COLUMNS)},
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
      updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_contact_emails_email ON contact_emails (email COLLATE NOCASE);
    CREATE INDEX IF NOT EXISTS idx_contact_emails_contact_id ON contact_emails (contact_id);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_contact_emails_one_primary
      ON contact_emails (contact_id) WHERE is_primary = 1;

    -- Websites and network profiles, in the contact's order.
    CREATE TABLE IF NOT EXISTS contact_links (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      contact_id INTEGER NOT NULL REFERENCES contacts (id) ON DELETE CASCADE,
      kind TEXT NOT NULL,
      value TEXT NOT NULL,
      position INTEGER NOT NULL DEFAULT 0
    );
    CREATE INDEX IF NOT EXISTS idx_contact_links_contact ON contact_links (contact_id, position);
  `)
}

/**
 * Takes an SQL expression for the contact's id, not a value. It must be qualified, as a bare id
 * inside the subquery would mean contact_emails.id. Ordering by id gives the same text for the
 * same rows, so that it can be compared; a contact without addresses yields NULL.
 */
function searchTextOf(contactId: string): string {
  return `(SELECT group_concat(email, ' ' ORDER BY id) FROM contact_emails WHERE contact_id = ${contactId})`
}

/**
 * Ends with its own semicolon, which a trigger body requires and which lets two of these stand
 * side by side.
 */
function refreshSearchText(contactId: string): string {
  return `UPDATE contacts SET email_search_text = ${searchTextOf(contactId)} WHERE id = ${contactId};`
}

/** Keeps `contacts.email_search_text` equal to the contact's addresses. */
function setupContactEmailSearchText(db: Connection): void {
  // An address that moves from contact 4 to contact 9 changes the text of both, so the update
  // trigger refreshes the new and the old owner. Changes to other columns, such as sent_count, do
  // not fire it.
  const triggers = {
    contact_emails_search_text_ai: `AFTER INSERT ON contact_emails
      BEGIN ${refreshSearchText('new.contact_id')} END`,
    contact_emails_search_text_ad: `AFTER DELETE ON contact_emails
      BEGIN ${refreshSearchText('old.contact_id')} END`,
    contact_emails_search_text_au: `AFTER UPDATE OF email, contact_id ON contact_emails
      BEGIN ${refreshSearchText('new.contact_id')} ${refreshSearchText('old.contact_id')} END`,
  }
  // IS NOT treats two NULLs as equal, so contacts without addresses are left alone, and the count
  // covers only texts that really differed. When all are up to date it is 0.
  const fill = `
    UPDATE contacts SET email_search_text = ${searchTextOf('contacts.id')}
    WHERE email_search_text IS NOT ${searchTextOf('contacts.id')}`
  repairRows(
    'contacts.email_search_text setup failed',
    () => {
      ensureTriggers(db, triggers)
      return db.prepare(fill).run().changes
    },
    count => `Filled the address search text of ${count} contact(s)`,
  )
}

/** Patterns of addresses whose mail is treated like that of a blocked contact. */
export function createBlockedPatterns(db: Connection): void {
  // Nothing makes a pattern unique, so the same one can be stored more than once.
  db.exec(`
    CREATE TABLE IF NOT EXISTS blocked_patterns (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      pattern TEXT NOT NULL,
      match_type TEXT NOT NULL DEFAULT 'exact', -- or 'domain', 'contains', 'starts_with', 'ends_with'
      description TEXT,
      created_at DATETIME DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_blocked_patterns_match_type ON blocked_patterns (match_type);
    CREATE INDEX IF NOT EXISTS idx_blocked_patterns_lower_pattern ON blocked_patterns (lower(pattern));
  `)
}

/** Removes what an earlier version left when it tried to index the addresses directly. The start builds the index again. */
export function dropOrphanedContactIndexTriggers(db: Connection): void {
  // In GLOB an underscore stands for itself, whereas LIKE would let it match any character. The
  // names are all read before the first DROP changes the schema.
  const orphans = db
    .prepare<[], string>(`
      SELECT name FROM sqlite_master
      WHERE type = 'trigger' AND name GLOB 'contacts_fts_contact_emails_sync_*'
    `)
    .pluck()
    .all()
  // Without orphans the search index must stay as it is; dropping it on each call would force a
  // rebuild every time.
  if (orphans.length === 0) return
  console.warn(
    '[DB] Found orphan contacts_fts triggers from the broken aggregate-emails follow-up; cleaning up.',
  )
  for (const name of orphans) db.exec(`DROP TRIGGER "${name}"`)
  dropFtsTableCompletely(db, contactsFTSConfig)
}
