import type { Connection } from '#main/database/connection.ts'
import { createdNow, ensureTriggers, isEmpty, tableExists } from '#main/database/schemaProbes.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { PICTURE_MARK } from '#main/foundation/mails/picturesApart.ts'

/** Texts are cut before that, so much of it must be pictures. */
const LONG_BYTES = 1_500_000
/** Its value is the highest pid that nobody has looked at. */
const UNSEEN_KEY = 'mail_pictures_unseen'

/** Has a row until the mails of an earlier version have been looked at. */
export const UNSEEN_MAILS = `SELECT CAST(value AS INTEGER) AS pid FROM fts_meta WHERE key = '${UNSEEN_KEY}'`

/** Each save of a draft writes its whole text. */
const isLong = (row: string) =>
  `octet_length(${row}mail_body) > ${LONG_BYTES} AND instr(ifnull(${row}flags, ''), '"draft"') = 0`
const NOTE_ROW = `WHEN ${isLong('new.')} BEGIN INSERT OR IGNORE INTO long_mails (pid) VALUES (new.pid); END`
const TRIGGERS = {
  long_mails_insert: `AFTER INSERT ON mails ${NOTE_ROW}`,
  long_mails_update: `AFTER UPDATE OF mail_body ON mails ${NOTE_ROW}`,
  mail_pictures_update: `AFTER UPDATE OF mail_body ON mails
WHEN EXISTS (SELECT 1 FROM mail_pictures WHERE mail_pid = new.pid)
  AND instr(ifnull(new.mail_body, ''), '${PICTURE_MARK}') = 0
BEGIN
  DELETE FROM mail_pictures WHERE mail_pid = new.pid;
END`,
}

/** The pictures that stand apart from the text of their mail, and the long mails that still wait for that. */
export function setupMailPictures(db: Connection): void {
  // In one go: a kill in between would leave the mails that are there unseen.
  db.transaction(() => {
    const isNew = createdNow(db, 'mail_pictures', () =>
      db.exec(`
        CREATE TABLE IF NOT EXISTS mail_pictures (
          mail_pid INTEGER PRIMARY KEY REFERENCES mails (pid) ON DELETE CASCADE,
          stamp TEXT, -- of a draft: another one with each change
          data TEXT NOT NULL
        );
        CREATE TABLE IF NOT EXISTS long_mails (pid INTEGER PRIMARY KEY)
      `),
    )
    ensureTriggers(db, TRIGGERS)
    // A table that is being copied has no triggers meanwhile.
    if (tableExists(db, 'mails_old') || (isNew && !isEmpty(db, 'mails')))
      db.exec(`INSERT OR REPLACE INTO fts_meta (key, value)
        SELECT '${UNSEEN_KEY}', max(seq) FROM sqlite_sequence WHERE name IN ('mails', 'mails_old')`)
  })()
}

/** Notes the long ones among the mails above `from`, up to `to`, and that only those up to `from` are left. */
export function findLongMailsSql(from: number, to: number): Statement[] {
  return [
    {
      sql: `INSERT OR IGNORE INTO long_mails SELECT pid FROM mails WHERE pid > ? AND pid <= ? AND ${isLong('')}`,
      params: [from, to],
    },
    from > 0
      ? { sql: `UPDATE fts_meta SET value = ? WHERE key = '${UNSEEN_KEY}'`, params: [from] }
      : { sql: `DELETE FROM fts_meta WHERE key = '${UNSEEN_KEY}'` },
  ]
}
