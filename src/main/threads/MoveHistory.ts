import { randomUUID } from 'node:crypto'
import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { ThreadEvent } from '#main/foundation/records/ThreadEvent.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'

// A move or copy leaves one history row for each mail. They share an action id, so the timeline shows one entry.

/** Of a mail `m`: the last move took it away unread, and marked it as read. Nobody has read it since. */
export const MARKED_BY_MOVE_SQL = `(
  SELECT data ->> 'marked_read' FROM thread_events
  WHERE mail_pid = m.pid AND +event_type = 'moved' ORDER BY id DESC LIMIT 1)`

const ACTORS = ['user', 'automation', 'system'] as const
const REASONS = ['rule', 'bounce_cleanup', 'blocked_sender', 'undo'] as const
const RULE_ID_MAX = 100
const RULE_NAME_MAX = 200

/** How long before and after its queue row a move without an action id wrote its history. */
const LEGACY_BEFORE_MS = 5_000
const LEGACY_AFTER_MS = 60_000

/** What a command does to one mail of a conversation after the other; a server may take its time over each. */
const REPEATED = new Set(['snoozed', 'unsnoozed', 'flag_color_set', 'flag_color_removed'])
const REPEATED_WITHIN_MS = 60_000

/** Who caused one move or copy call, and why. */
interface MoveHistory {
  actor: (typeof ACTORS)[number]
  actionId: string
  reason?: (typeof REASONS)[number]
  ruleId?: string
  ruleName?: string
}

/** What a caller passes; false writes no history. */
type MoveHistoryOption = Partial<MoveHistory> | false | null | undefined

export function newHistoryActionId(): string {
  return randomUUID()
}

function isHistoryActionId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value)
}

export function resolveMoveHistory(option?: MoveHistoryOption): MoveHistory | null {
  return option === false ? null : historyOf(option ?? {})
}

function historyOf(given: Partial<Record<keyof MoveHistory, unknown>>): MoveHistory {
  const reason = REASONS.find(known => known === given.reason)
  const ruleId = String(given.ruleId ?? '')
    .trim()
    .slice(0, RULE_ID_MAX)
  const ruleName = typeof given.ruleName === 'string' ? given.ruleName.trim().slice(0, RULE_NAME_MAX) : ''
  return {
    actor: ACTORS.find(known => known === given.actor) ?? 'user',
    actionId: String(given.actionId ?? '') || newHistoryActionId(),
    ...(reason && { reason }),
    ...(ruleId && { ruleId }),
    ...(ruleName && { ruleName }),
  }
}

/** A page can never claim a rule or the app as the cause. */
export function historyFromRenderer(sent: unknown): MoveHistory {
  const { actionId, reason } = parseRowJsonObject(sent)
  return historyOf({
    actionId: isHistoryActionId(actionId) ? actionId : '',
    reason: reason === 'undo' && reason,
  })
}

export function ruleHistory(
  rule: { id?: string | number | null; name?: string | null },
  actionId?: string,
): Partial<MoveHistory> {
  return {
    actor: 'automation',
    reason: 'rule',
    ...(actionId && { actionId }),
    ...(rule.id !== undefined && rule.id !== null && { ruleId: String(rule.id) }),
    ...(rule.name?.trim() && { ruleName: rule.name }),
  }
}

/** The history that a queued move carries, from its payload or that payload's JSON text. */
export function historyFromPayload(payload: unknown): MoveHistory | null {
  const fields = parseRowJsonObject(payload)
  if (typeof fields.history_action_id !== 'string' || fields.history_action_id === '') return null
  return historyOf({
    actionId: fields.history_action_id,
    actor: fields.history_actor,
    reason: fields.history_reason,
    ruleId: fields.history_rule_id,
    ruleName: fields.history_rule_name,
  })
}

/** To be spread behind a queued move's own keys: payloads are compared as text. */
export function historyPayloadFields(history: MoveHistory | null | undefined): Record<string, string> {
  if (!history) return {}
  return {
    history_action_id: history.actionId,
    ...(history.actor !== 'user' && { history_actor: history.actor }),
    ...(history.reason && { history_reason: history.reason }),
    ...(history.ruleId && { history_rule_id: history.ruleId }),
    ...(history.ruleName && { history_rule_name: history.ruleName }),
  }
}

/** To be spread behind the own keys of a history row's data. */
export function historyEventFields(history: MoveHistory): Record<string, string> {
  return {
    ...(history.reason && { reason: history.reason }),
    ...(history.ruleId && { rule_id: history.ruleId }),
    ...(history.ruleName && { rule_name: history.ruleName }),
  }
}

export function isUndoMove(history: Pick<MoveHistory, 'reason'> | null | undefined): boolean {
  return history?.reason === 'undo'
}

interface QueuedMoveRef {
  createdAt: number
  targetPath: string
  pids: readonly number[]
  historyActionId: string | null
}

type HistoryRow = { id: number; pid: number }

/** The ids of the history rows that these moves wrote, by pid. Ask before any mail row is deleted. */
export function collectQueuedMoveHistory(
  db: Connection,
  moves: readonly QueuedMoveRef[],
): Map<number, number[]> {
  const rows = moves.flatMap(move =>
    guarded('[history] could not read the entries of a queued move', () => historyRowsOf(db, move), []),
  )
  const idsByPid = new Map<number, number[]>()
  for (const { id, pid } of rows) idsByPid.set(pid, [...(idsByPid.get(pid) ?? []), id])
  return idsByPid
}

function historyRowsOf(db: Connection, move: QueuedMoveRef): HistoryRow[] {
  if (move.historyActionId) {
    return prepared<HistoryRow>(
      db,
      `
      SELECT id, mail_pid AS pid FROM thread_events
      WHERE action_id = ? AND event_type = 'moved' AND mail_pid IN (SELECT value FROM json_each(?))
    `,
    ).all(move.historyActionId, JSON.stringify(move.pids))
  }
  const around = prepared<HistoryRow & { data: unknown }>(
    db,
    `
    SELECT id, mail_pid AS pid, data FROM thread_events
    WHERE mail_pid = ? AND event_type = 'moved' AND occurred_at BETWEEN ? AND ?
    ORDER BY occurred_at DESC, id DESC
  `,
  )
  return move.pids.flatMap(
    pid =>
      around
        .all(pid, move.createdAt - LEGACY_BEFORE_MS, move.createdAt + LEGACY_AFTER_MS)
        .find(row => parseRowJsonObject(row.data).to === move.targetPath) ?? [],
  )
}

/** Deletes the collected rows of these mails, whose moves did not happen. Returns how many went; never throws. */
export function dropQueuedMoveHistory(
  db: Connection,
  idsByPid: ReadonlyMap<number, number[]>,
  pids: readonly number[],
): number {
  const ids = JSON.stringify(pids.flatMap(pid => idsByPid.get(pid) ?? []))
  return guarded(
    '[history] could not remove the entries of a queued move that did not happen',
    () =>
      prepared(db, 'DELETE FROM thread_events WHERE id IN (SELECT value FROM json_each(?))').run(ids).changes,
    0,
  )
}

/** Folds the rows of one move or copy between the same folders into its first, which gains `count` and `mail_pids`. */
export function groupHistoryEvents(events: readonly ThreadEvent[]): ThreadEvent[] {
  const groups = Map.groupBy(withoutRepeats(events), event => groupKey(event) ?? event)
  return [...groups].map(([key, rows]) => {
    const first = rows[0]!
    if (typeof key !== 'string') return first
    const mail_pids = rows.flatMap(row => row.mail_pid ?? [])
    return new ThreadEvent({
      ...first,
      data: { ...parseRowJsonObject(first.data), count: rows.length, mail_pids },
    })
  })
}

/** The first stands for all. */
function withoutRepeats(events: readonly ThreadEvent[]): ThreadEvent[] {
  const runs = new Map<string, { until: number; pids: Set<number> }>()
  return events.filter(({ event_type, data, mail_pid, occurred_at }) => {
    if (!REPEATED.has(event_type)) return true
    const key = event_type + JSON.stringify(data)
    const run = runs.get(key)
    const isRepeat = run !== undefined && occurred_at <= run.until && !run.pids.has(mail_pid ?? 0)
    const pids = isRepeat ? run.pids : new Set<number>()
    if (mail_pid) pids.add(mail_pid)
    runs.set(key, { until: occurred_at + REPEATED_WITHIN_MS, pids })
    return !isRepeat
  })
}

function groupKey({ event_type, action_id, data }: ThreadEvent): string | null {
  if (!action_id || (event_type !== 'moved' && event_type !== 'copied')) return null
  const { from_account, from, to_account, to } = parseRowJsonObject(data)
  return [event_type, action_id, from_account, from, to_account, to].join('\0')
}
