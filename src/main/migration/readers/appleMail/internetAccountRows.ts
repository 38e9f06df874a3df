// The database in which newer systems keep every account, Mail's among them.
import { join } from 'node:path'
import type { ForeignDatabase } from '../formats/foreignDatabase.ts'
import { readKeyedArchive } from '../formats/plist/BinaryPlist.ts'
import { quoteSqlIdentifier } from '../formats/SqlIdentifier.ts'
import { type Dictionary, text } from '../values.ts'

/**
 * `readAccountRows` binds this object as named parameters, so the keys `imap` and `smtp` must
 * match `:imap` and `:smtp` in its query.
 */
export const APPLE_ACCOUNT_TYPE = {
  imap: 'com.apple.account.IMAP',
  smtp: 'com.apple.account.SMTP',
  iCloud: 'com.apple.account.AppleAccount',
}
const APPLE_MAIL_DATACLASS = 'com.apple.Dataclass.Mail'

/** No other property is fetched: the same table holds tokens. */
const APPLE_ACCOUNT_PROPERTY_KEYS = [
  ...['Hostname', 'PortNumber', 'SSLEnabled', 'SSLIsDirect', 'AuthenticationScheme', 'IdentityEmailAddress'],
  ...['EmailAliases', 'ACPropertyFullName', 'SendingAccountIdentifier'],
  ...['primaryEmail', 'appleIDAliases', 'firstName', 'lastName'],
]

/**
 * What both ways of reading the database share: the full scan adds its own columns, while the
 * lookup by identifier returns just this.
 */
export interface AccountEntry {
  description: string
  username: string
  props: Dictionary
}

export interface InternetAccountRow extends AccountEntry {
  pk: number
  type: string
  parentPk: number | null
  identifier: string
  /** Null when the database does not tell. */
  mailEnabled: boolean | null
}

/**
 * Column values are typed as unknown until `text` has turned them into strings.
 */
type StoredEntry = { pk: number; description: unknown; username: unknown }
type StoredRow = StoredEntry & { type: unknown; parentPk: number | null; identifier: unknown }

/**
 * The prefix `a` obliges each query that uses these columns to give `ZACCOUNT` that alias.
 */
const ENTRY_COLUMNS = 'a.Z_PK AS pk, a.ZACCOUNTDESCRIPTION AS description, a.ZUSERNAME AS username'

export const accountsDatabaseOf = (home: string) => join(home, 'Library', 'Accounts', 'Accounts4.sqlite')

/** The active IMAP and SMTP entries and the active parents of IMAP entries. */
export function readAccountRows(db: ForeignDatabase): InternetAccountRow[] {
  // The inner query looks for parents of IMAP entries without asking whether the child is active;
  // the outer condition demands that of the returned row itself. If entry 6 is IMAP with parent 5
  // and both are active, both come back, and row 6 has `parentPk` 5.
  const rows = db
    .prepare<object, StoredRow>(
      `SELECT ${ENTRY_COLUMNS}, t.ZIDENTIFIER AS type, a.ZPARENTACCOUNT AS parentPk, a.ZIDENTIFIER AS identifier
       FROM ZACCOUNT a JOIN ZACCOUNTTYPE t ON t.Z_PK = a.ZACCOUNTTYPE
       WHERE a.ZACTIVE = 1 AND (t.ZIDENTIFIER IN (:imap, :smtp) OR a.Z_PK IN (
         SELECT child.ZPARENTACCOUNT FROM ZACCOUNT child JOIN ZACCOUNTTYPE kind ON kind.Z_PK = child.ZACCOUNTTYPE
         WHERE kind.ZIDENTIFIER = :imap))
       ORDER BY a.Z_PK`,
    )
    .all(APPLE_ACCOUNT_TYPE)
  // Asked once for all rows. A null here makes `mailEnabled` null in every row; otherwise each
  // gets true or false.
  const withMail = mailEnabledAccounts(db)
  // The raw row is spread first, so that the converted texts replace its description and username.
  return rows.map(row => ({
    ...row,
    ...entryOf(db, row),
    type: text(row.type),
    identifier: text(row.identifier),
    mailEnabled: withMail?.has(row.pk) ?? null,
  }))
}

/** An entry of any kind, active or not. `identifier` is in upper case. */
export function findAccountEntry(db: ForeignDatabase, identifier: string): AccountEntry | undefined {
  // Only the column is upper-cased here, so an identifier passed with lower-case letters would
  // find nothing.
  const row = db
    .prepare<[string], StoredEntry>(`SELECT ${ENTRY_COLUMNS} FROM ZACCOUNT a WHERE upper(a.ZIDENTIFIER) = ?`)
    .get(identifier)
  return row && entryOf(db, row)
}

function entryOf(db: ForeignDatabase, { pk, description, username }: StoredEntry): AccountEntry {
  return { description: text(description), username: text(username), props: getAccountProperties(db, pk) }
}

/**
 * A failure gives no properties instead of an exception, so the entry survives with its
 * description and username.
 */
function getAccountProperties(db: ForeignDatabase, pk: number): Dictionary {
  try {
    // The keys travel as one JSON text that `json_each` unpacks, so the query needs no placeholder
    // for each key.
    const rows = db
      .prepare<object, { key: string; value: unknown }>(
        `SELECT ZKEY AS key, ZVALUE AS value FROM ZACCOUNTPROPERTY
         WHERE ZOWNER = :pk AND ZKEY IN (SELECT value FROM json_each(:keys))`,
      )
      .all({ pk, keys: JSON.stringify(APPLE_ACCOUNT_PROPERTY_KEYS) })
    const decoded = rows.map(({ key, value }) => [key, readKeyedArchive(value)])
    // A value that decodes to null is left out, and so looks the same as a property that was never
    // stored.
    return Object.fromEntries(decoded.filter(([, value]) => value != null))
  } catch {
    return {}
  }
}

/** The entries whose Mail switch is on. The numbers in the names of its table and columns differ between systems. */
function mailEnabledAccounts(db: ForeignDatabase): Set<unknown> | null {
  // `pluck` makes each result the bare first column instead of a row object.
  const names = (sql: string, ...values: string[]) =>
    db
      .prepare<string[], string>(sql)
      .pluck()
      .all(...values)
  try {
    // The pattern fits a name such as "Z_2ENABLEDDATACLASSES". If none or more than one fits, the
    // answer is unknown, not "off".
    const [table, another] = names(
      "SELECT name FROM sqlite_master WHERE type = 'table' AND name GLOB 'Z_[0-9]*ENABLEDDATACLASSES'",
    )
    if (!table || another) return null
    const columns = names('SELECT name FROM pragma_table_info(?)', table)
    const accountColumn = columns.find(name => /^Z_\d+ENABLEDACCOUNTS$/.test(name))
    const classColumn = columns.find(name => /^Z_\d+ENABLEDDATACLASSES$/.test(name))
    // The name can be a keyed archive or plain text. It is therefore decoded and compared here
    // rather than in the query, with the raw value used when decoding gives nothing.
    const mailClass = db
      .prepare<[], { pk: number; name: unknown }>('SELECT Z_PK AS pk, ZNAME AS name FROM ZDATACLASS')
      .all()
      .find(({ name }) => (readKeyedArchive(name) ?? name) === APPLE_MAIL_DATACLASS)
    if (!accountColumn || !classColumn || !mailClass) return null
    // Table and column names cannot be bound as parameters, so they are quoted into the SQL, while
    // the key of the Mail class is bound.
    const [account, from, dataClass] = [accountColumn, table, classColumn].map(quoteSqlIdentifier)
    // An empty set differs from null: it says that Mail is off for all accounts, where null says
    // that nothing is known.
    return new Set(
      db.prepare(`SELECT ${account} FROM ${from} WHERE ${dataClass} = ?`).pluck().all(mailClass.pk),
    )
  } catch {
    return null
  }
}
