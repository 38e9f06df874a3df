/*
 * Creates the two tables that separate arriving mail from mail merely read for the first time: one
 * notes mails already known to an account, the other where each folder stood at its first reading.
 * The statements can run at each start, but the rows taken over from mailbox_state may be inserted
 * only once, so that step hangs on what createdNow returns.
 */
import type { Connection } from '#main/database/connection.ts'
import { createdNow } from '#main/database/schemaProbes.ts'

// What tells a mail that arrives from one that only appears here for the first time.

export function setupArrivalTables(db: Connection): void {
  // Nothing here is unique besides the rowid, so an account may hold several rows with the same
  // message_id, the empty one included.
  db.exec(`
    -- Mails that the account held until lately, or that this app puts on its server.
    CREATE TABLE IF NOT EXISTS known_mails (
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      message_id TEXT NOT NULL, -- empty for a mail without one
      received_at INTEGER, -- in seconds; NULL when the server sets it
      size INTEGER NOT NULL,
      noted_at INTEGER NOT NULL,
      has_left INTEGER NOT NULL DEFAULT 0, -- it had a row here
      pid INTEGER, -- of that row
      flags TEXT -- of that row, if they name tags; until all folders have been compared
    );
    CREATE INDEX IF NOT EXISTS idx_known_mails_message_id ON known_mails (mail_account_id, message_id);
    CREATE INDEX IF NOT EXISTS idx_known_mails_noted_at ON known_mails (noted_at);
    CREATE INDEX IF NOT EXISTS idx_known_mails_pid ON known_mails (pid) WHERE pid IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_known_mails_flags ON known_mails (mail_account_id) WHERE flags IS NOT NULL;
  `)
  // A state with uid_validity 7 and last_uid 120 becomes first_uid 120 and complete_at 0; a NULL
  // last_uid becomes 0. Inserting again would hit the primary key.
  const isNew = createdNow(db, 'folder_readings', () =>
    db.exec(`
      -- What each folder held when it was first read, and when all its mails were last here. Only what came later is new.
      CREATE TABLE IF NOT EXISTS folder_readings (
        mailbox_id TEXT PRIMARY KEY REFERENCES mailboxes (id) ON DELETE CASCADE ON UPDATE CASCADE,
        uid_validity INTEGER NOT NULL,
        first_uid INTEGER NOT NULL, -- of the newest mail then; 0 for a folder that appeared later than the account
        complete_at INTEGER NOT NULL -- 0 when nobody knows
      )
    `),
  )
  // Folders that an earlier version has read go on from their cursor.
  if (isNew)
    db.exec(`
      INSERT INTO folder_readings (mailbox_id, uid_validity, first_uid, complete_at)
      SELECT mailboxes.id, state.uid_validity, ifnull(state.last_uid, 0), 0
      FROM mailbox_state state JOIN mailboxes ON mailboxes.id = state.id WHERE state.uid_validity > 0
    `)
}
