import type { Connection } from '#main/database/connection.ts'
import { createdNow, ensureTriggers, isEmpty, tableExists } from '#main/database/schemaProbes.ts'
import type { Statement } from '#main/database/workers/tasks.ts'

// What statistics and dashboard ask of each mail, in rows that are a tenth as long as those of `mails`. Triggers keep
// them in step for every writer. None of these columns changes when a mail is moved, read or flagged.

const COLUMNS = [
  'sender_email',
  'first_recipient_email',
  'in_reply_to',
  'size',
  'priority',
  'mail_to',
  'mail_cc',
]
const NAMES = ['pid', ...COLUMNS].join(', ')
/** SQLite takes the index over these mails only for a query that repeats its condition. */
export const IS_URGENT = "lower(priority) IN ('high', 'urgent')"
/** Its value is the highest pid that may lack its row. */
const PENDING_KEY = 'mail_traffic_pending'

/** Has a row until every mail has its own in `mail_traffic`. */
export const PENDING_MAIL_TRAFFIC = `SELECT CAST(value AS INTEGER) AS pid FROM fts_meta WHERE key = '${PENDING_KEY}'`

const WRITE_ROW = `BEGIN
  INSERT OR REPLACE INTO mail_traffic (${NAMES}) VALUES (new.pid, ${COLUMNS.map(name => `new.${name}`).join(', ')});
END`
const HAS_CHANGED = COLUMNS.map(name => `old.${name} IS NOT new.${name}`).join(' OR ')
const TRIGGERS = {
  mail_traffic_insert: `AFTER INSERT ON mails ${WRITE_ROW}`,
  mail_traffic_update: `AFTER UPDATE OF ${COLUMNS.join(', ')} ON mails WHEN ${HAS_CHANGED} ${WRITE_ROW}`,
  mail_traffic_delete: 'AFTER DELETE ON mails BEGIN DELETE FROM mail_traffic WHERE pid = old.pid; END',
}

/** A filled database gets the rows of its mails after the start, since that reads every one. */
export function setupMailTraffic(db: Connection): void {
  // In one go: without its mark, a table that a kill left empty would pass for a filled one.
  db.transaction(() => {
    const isNew = createdNow(db, 'mail_traffic', () =>
      db.exec(`
        CREATE TABLE IF NOT EXISTS mail_traffic (
          pid INTEGER PRIMARY KEY,
          ${COLUMNS.join(',\n          ')}
        );
        CREATE INDEX IF NOT EXISTS idx_mail_traffic_urgent ON mail_traffic (pid) WHERE ${IS_URGENT}
      `),
    )
    ensureTriggers(db, TRIGGERS)
    // A table that is being copied has no triggers meanwhile.
    const isCopied = tableExists(db, 'mails_old')
    if (isCopied || (isNew && !isEmpty(db, 'mails')))
      db.exec(`INSERT OR REPLACE INTO fts_meta (key, value)
        SELECT '${PENDING_KEY}', max(seq) FROM sqlite_sequence WHERE name IN ('mails', 'mails_old')`)
  })()
}

/** Writes the rows of the mails above `from`, up to `to`, and notes that only those up to `from` are left. */
export function fillMailTrafficSql(from: number, to: number): Statement[] {
  return [
    {
      sql: `INSERT OR REPLACE INTO mail_traffic (${NAMES}) SELECT ${NAMES} FROM mails WHERE pid > ? AND pid <= ?`,
      params: [from, to],
    },
    from > 0
      ? { sql: `UPDATE fts_meta SET value = ? WHERE key = '${PENDING_KEY}'`, params: [from] }
      : { sql: `DELETE FROM fts_meta WHERE key = '${PENDING_KEY}'` },
  ]
}
