import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { historyEventFields, historyPayloadFields, resolveMoveHistory } from '#main/threads/MoveHistory.ts'
import { writeMailHistoryEvents } from '#main/threads/ThreadEventDAO.ts'

// Every move and copy leaves an entry for each mail in its conversation, under one action id, by which Undo finds it.

export type HistoryOption = Parameters<typeof resolveMoveHistory>[0]
type ResolvedHistory = ReturnType<typeof resolveMoveHistory>

export interface MoveHistoryNotes {
  /** Null when the call writes none. */
  history: ResolvedHistory
  /** What a queued server half carries, so that its rollback finds the entries. */
  payloadField: ReturnType<typeof historyPayloadFields>
  isUndo: boolean
  /** The mails that were unread until this move marked them. */
  markedReadPids: Set<number>
  /** `eventPid` when another row stands for the mail from now on. */
  note(mail: MailPlace, target: Folder, eventPid?: number): void
  /** Never fails. */
  write(label: string): Promise<void>
}

/** Call it before any row moves: the entries go into the conversations that the mails are in now. */
export function startMoveHistory(option: HistoryOption, pids: readonly number[]): MoveHistoryNotes {
  const history = resolveMoveHistory(option)
  const threadOf = readThreads(history ? pids : [])
  const markedReadPids = new Set<number>()
  const notes = new Map<number, { mail: MailPlace; target: Folder; eventPid: number; at: number }>()
  return {
    history,
    payloadField: historyPayloadFields(history),
    isUndo: history?.reason === 'undo',
    markedReadPids,
    note(mail, target, eventPid = mail.pid) {
      notes.set(mail.pid, { mail, target, eventPid, at: Date.now() })
    },
    async write(label) {
      if (!history || notes.size === 0) return
      const entries = Array.from(notes.values(), ({ mail, target, eventPid, at }) => ({
        mail_pid: eventPid,
        thread_id: threadOf.get(mail.pid) ?? null,
        event_type: 'moved' as const,
        actor: history.actor,
        action_id: history.actionId,
        occurred_at: at,
        data: {
          ...routeOf(mail, target),
          ...(markedReadPids.has(mail.pid) && { marked_read: true }),
          ...historyEventFields(history),
        },
      }))
      notes.clear()
      await guarded(`${label} history entries failed`, () => writeInPortions(entries, writeMailHistoryEvents))
    },
  }
}

/** The entry of a copy stands in the conversation of its original. Never throws. */
export function recordCopyHistory(
  option: HistoryOption,
  copies: readonly { original: MailPlace; copyPid: number }[],
  target: Folder,
): void {
  const history = resolveMoveHistory(option)
  if (!history || copies.length === 0) return
  const threadOf = readThreads(copies.map(copy => copy.original.pid))
  const entries = copies.map(({ original, copyPid }) => ({
    mail_pid: copyPid,
    thread_id: threadOf.get(original.pid) ?? null,
    event_type: 'copied' as const,
    actor: history.actor,
    action_id: history.actionId,
    data: { ...routeOf(original, target), original_pid: original.pid, ...historyEventFields(history) },
  }))
  guarded('copy history entries failed', () => writeMailHistoryEvents(entries))
}

function routeOf(from: Folder, to: Folder) {
  return { from: from.path, to: to.path, from_account: from.accountId, to_account: to.accountId }
}

function readThreads(pids: readonly number[]): Map<number, string | null> {
  const read = () =>
    db
      .prepare<[string], { pid: number; thread_id: string | null }>(
        'SELECT pid, thread_id FROM mails WHERE pid IN (SELECT value FROM json_each(?))',
      )
      .all(JSON.stringify(pids))
  const rows = guarded('move history: could not read the threads of the mails', read, [])
  return new Map(rows.map(row => [row.pid, row.thread_id]))
}
