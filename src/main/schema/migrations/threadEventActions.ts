import type { Connection } from '#main/database/connection.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'
import { jsonObject } from '#main/schema/jsonObject.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

/** Rows of one action were written one after the other, at most this far apart. */
const ACTION_GAP_MS = 2000

const INDEXES = {
  idx_thread_events_legacy_moves: `(occurred_at)
    WHERE action_id IS NULL AND event_type IN ('moved', 'copied')`,
  idx_thread_events_action: `(action_id, event_type, actor, occurred_at, thread_id)
    WHERE action_id IS NOT NULL`,
}

interface MoveEvent {
  id: number
  event_type: string
  actor: string | null
  occurred_at: number | null
  data: unknown
}

/** Lets the history show one entry for each action instead of one for each mail. Never throws. */
export function migrateThreadEventActions(
  db: Connection,
  log: MigrationLog = {},
): { added: string[]; grouped: number } {
  const added = addColumnsIfMissing(db, 'thread_events', [{ name: 'action_id', def: 'TEXT' }], log)
  for (const [name, definition] of Object.entries(INDEXES)) {
    try {
      db.exec(`CREATE INDEX IF NOT EXISTS ${name} ON thread_events ${definition}`)
    } catch (error) {
      log.error?.(`Failed to create ${name}`, error)
    }
  }
  return { added, grouped: groupLegacyMoveEvents(db, log) }
}

/**
 * Gives the moves and copies from before action ids their actions back: rows of one kind and target
 * that follow each other closely. Returns the number of rows grouped, 0 on any failure.
 */
function groupLegacyMoveEvents(db: Connection, log: MigrationLog = {}): number {
  let events: MoveEvent[]
  try {
    events = db
      .prepare(`
        SELECT id, event_type, actor, occurred_at, data FROM thread_events
        WHERE action_id IS NULL AND event_type IN ('moved', 'copied')
        ORDER BY occurred_at, id
      `)
      .all() as MoveEvent[]
  } catch (error) {
    log.error?.('Failed to read the move history rows without an action', error)
    return 0
  }
  if (events.length === 0) return 0

  const openActions = new Map<string, { actionId: string; lastAt: number }>()
  const actionIds = new Set<string>()
  try {
    const assign = db.prepare('UPDATE thread_events SET action_id = ? WHERE id = ?')
    db.transaction(() => {
      for (const event of events) {
        const key = actionKey(event)
        const at = event.occurred_at ?? 0
        const open = openActions.get(key)
        const actionId = open && at - open.lastAt <= ACTION_GAP_MS ? open.actionId : `legacy-${event.id}`
        openActions.set(key, { actionId, lastAt: at })
        actionIds.add(actionId)
        assign.run(actionId, event.id)
      }
    }).immediate()
  } catch (error) {
    log.error?.('Failed to group the move history rows from before action ids', error)
    return 0
  }
  log.info?.(`Grouped ${events.length} move history row(s) into ${actionIds.size} action(s)`)
  return events.length
}

function actionKey(event: MoveEvent): string {
  const data = jsonObject(event.data)
  return [event.event_type, event.actor ?? 'user', data?.to_account ?? '', data?.to ?? ''].join('\0')
}
