/*
 * Creates the tables for conversations and for their history, and brings older history rows up to
 * the present form. Threads and their message trees hang on `threads` and `mails` by foreign keys,
 * so deletions there clean up or detach the rows here. The history setup has a fixed order: table,
 * then the `action_id` column, then the indexes that name it, then the grouping of old moves that
 * fills it.
 */
import type { Connection } from '#main/database/connection.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { addColumnsIfMissing, type ColumnSpec, columnsSql } from '#main/schema/addColumnsIfMissing.ts'
import { migrationLog, tryStep } from '#main/schema/migrationLog.ts'

/** Shared by the rows of one user action. */
const ACTION_ID: ColumnSpec = { name: 'action_id', def: 'TEXT' }
/** Rows of one action were written one after the other, at most this far apart. */
const ACTION_GAP_MS = 2000

/** Conversations: one row for each, and a tree with one node for each message in it. */
export function createThreadTables(db: Connection): void {
  // Deleting a mail removes its own node, but its replies stay: their `parent_mail_pid` becomes
  // NULL, while `depth` and `sort_order` keep their old values until something rewrites them.
  db.exec(`
    CREATE TABLE IF NOT EXISTS threads (
      thread_id TEXT PRIMARY KEY,
      root_uid INTEGER NOT NULL DEFAULT 0,
      number_of_mails INTEGER,
      created_at INTEGER NOT NULL,
      updated_at INTEGER,
      mail_account_id INTEGER NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_threads_account ON threads (mail_account_id);

    CREATE TABLE IF NOT EXISTS thread_messages (
      thread_id TEXT NOT NULL REFERENCES threads (thread_id) ON DELETE CASCADE,
      mail_pid INTEGER NOT NULL REFERENCES mails (pid) ON DELETE CASCADE,
      parent_mail_pid INTEGER REFERENCES mails (pid) ON DELETE SET NULL,
      depth INTEGER DEFAULT 0,
      sort_order INTEGER,
      PRIMARY KEY (thread_id, mail_pid)
    );
    CREATE INDEX IF NOT EXISTS idx_thread_messages_parent ON thread_messages (parent_mail_pid);
    -- Deleting a mail looks its nodes up by pid alone, which the primary key cannot serve.
    CREATE INDEX IF NOT EXISTS idx_thread_messages_mail_pid ON thread_messages (mail_pid);
    DROP INDEX IF EXISTS idx_thread_messages_depth;
  `)
}

/** The history of conversations. */
export function setupThreadEvents(db: Connection): void {
  // An event outlives its mail, with `mail_pid` set to NULL, but not its thread. A waiting event
  // has no thread to belong to, so it goes with its mail instead.
  db.exec(`
    CREATE TABLE IF NOT EXISTS thread_events (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      thread_id TEXT NOT NULL REFERENCES threads (thread_id) ON DELETE CASCADE,
      mail_pid INTEGER REFERENCES mails (pid) ON DELETE SET NULL,
      event_type TEXT NOT NULL,
      actor TEXT DEFAULT 'user',
      occurred_at INTEGER NOT NULL,
      tag_id INTEGER,
      data TEXT, -- JSON object
      ${columnsSql([ACTION_ID])}
    );
    CREATE INDEX IF NOT EXISTS idx_thread_events_thread_time ON thread_events (thread_id, occurred_at);
    CREATE INDEX IF NOT EXISTS idx_thread_events_mail ON thread_events (mail_pid);
    CREATE INDEX IF NOT EXISTS idx_thread_events_type ON thread_events (event_type);
    -- The entries of mails that are in no thread yet.
    CREATE TABLE IF NOT EXISTS waiting_thread_events (
      id INTEGER PRIMARY KEY,
      mail_pid INTEGER NOT NULL REFERENCES mails (pid) ON DELETE CASCADE,
      event_json TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_waiting_thread_events_mail ON waiting_thread_events (mail_pid);
  `)
  // Has to come before the next indexes: both name `action_id`, and creating them fails on an
  // older table without that column.
  addColumnsIfMissing(db, 'thread_events', [ACTION_ID])
  // The first partial index holds just the rows that `groupLegacyMoves` looks for, in the order of
  // time it reads them. A row leaves the index as soon as it has an action id, so later starts
  // find the remaining work without scanning the history.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_thread_events_legacy_moves ON thread_events (occurred_at)
      WHERE action_id IS NULL AND event_type IN ('moved', 'copied');
    CREATE INDEX IF NOT EXISTS idx_thread_events_action
      ON thread_events (action_id, event_type, actor, occurred_at, thread_id) WHERE action_id IS NOT NULL;
  `)
  tryStep('Failed to group the move history rows from before action ids', () => groupLegacyMoves(db))
}

interface MoveEvent {
  id: number
  event_type: string
  actor: string
  occurred_at: number
  data: unknown
}

/**
 * Gives the moves and copies from before action ids their actions back, so that the history has one entry for each action:
 * rows of one kind and target that follow each other closely.
 */
function groupLegacyMoves(db: Connection): void {
  // The order by time is what the grouping relies on, since each row is compared with the latest
  // one of its key. `id` settles ties, so the result is the same on each run.
  const events = db
    .prepare<[], MoveEvent>(`
      SELECT id, event_type, ifnull(actor, 'user') AS actor, occurred_at, data FROM thread_events
      WHERE action_id IS NULL AND event_type IN ('moved', 'copied')
      ORDER BY occurred_at, id
    `)
    .all()
  if (events.length === 0) return
  // The latest action for each kind, actor and target. Moves to different targets may interleave
  // without breaking each other's groups.
  const openActions = new Map<string, { actionId: string; lastAt: number }>()
  const actionIds = new Set<string>()
  const assign = db.prepare('UPDATE thread_events SET action_id = ? WHERE id = ?')
  // All rows get their ids or none do. After a failure they still have NULL and are picked up by
  // the next run.
  db.transaction(() => {
    for (const { id, event_type, actor, occurred_at, data } of events) {
      const { to_account, to } = parseRowJsonObject(data)
      // A missing target becomes null in the JSON, so rows without one share a key instead of
      // failing.
      const key = JSON.stringify([event_type, actor, to_account, to])
      const open = openActions.get(key)
      // The gap is measured from the previous row, not from the first, so a long action stays
      // whole. Rows of one key at 0, 1500 and 3000 ms form one action; one at 5001 ms is 2001 ms
      // after the last and starts another. The id of the first row makes the name unique.
      const actionId = open && occurred_at - open.lastAt <= ACTION_GAP_MS ? open.actionId : `legacy-${id}`
      openActions.set(key, { actionId, lastAt: occurred_at })
      actionIds.add(actionId)
      assign.run(actionId, id)
    }
  })()
  migrationLog.info(`Grouped ${events.length} move history row(s) into ${actionIds.size} action(s)`)
}
