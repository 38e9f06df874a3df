import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import { betweenWorkerWrites } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { MailboxAddress } from '#main/foundation/mailboxIds.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import type { BulkAction, BulkOrigin, BulkTarget, ManySnoozesRequest } from '#main/triage/channels.ts'

/**
 * What the user has asked for many mails goes through them in steps, so that the windows stay free. When the app ends in
 * between, the next start does the rest. Each kind names what that takes.
 */
export interface BegunChanges {
  /** Only the rows: the queue has the server's half. */
  flags: {
    pids: readonly number[]
    add?: readonly string[]
    remove?: readonly string[]
    color?: string | null
  }
  tag: { tagId: number; add: readonly number[]; remove: readonly number[] }
  deleteTags: { tagIds: readonly number[] }
  mergeTags: { sourceIds: readonly number[]; targetId: number }
  move: { mails: PidsByFolder; target: MailboxAddress }
  /** Everything in a view. */
  job: {
    mails: PidsByFolder
    action: BulkAction
    target?: BulkTarget | null
    origin?: BulkOrigin
    deleteInTrash?: boolean
    markAsReadFirst?: boolean
  }
  snooze: Omit<ManySnoozesRequest, 'mailPids'> & { mails: PidsByFolder }
  wake: { snoozeIds: readonly number[]; markUnread: boolean }
}

/** A mail that has left its folder by the next start stays where it is. */
type PidsByFolder = Record<string, number[]>

type Kind = keyof BegunChanges

/** One that ends the app each time must not keep it from starting. */
const MOST_STARTS = 3

/** What this start is finishing has its row already: a second one would be one more for each start that a crash ends. */
const beingFinished = new AsyncLocalStorage<{ kind: Kind; isOver: boolean }>()

/** Both go into the transactions of the first and of the last step. */
export function begunChange<K extends Kind>(
  kind: K,
  request: BegunChanges[K],
): { begin: Statement[]; end: Statement[] } {
  const outer = beingFinished.getStore()
  if (outer?.kind === kind && !outer.isOver) return { begin: [], end: [] }
  const id = randomUUID()
  return {
    begin: [
      {
        sql: 'INSERT INTO begun_changes (id, kind, request) VALUES (?, ?, ?)',
        params: [id, kind, JSON.stringify(request)],
      },
    ],
    end: [{ sql: 'DELETE FROM begun_changes WHERE id = ?', params: [id] }],
  }
}

/**
 * For work whose steps write by themselves. One that throws is over, too: the user hears that it failed. One that the
 * user cancels is over at once, even if the app ends before its last step does.
 */
export async function asOneChange<K extends Kind, T>(
  kind: K,
  request: BegunChanges[K],
  work: () => Promise<T>,
  cancelled?: AbortSignal,
): Promise<T> {
  const { begin, end } = begunChange(kind, request)
  await guarded(`[BegunChanges] "${kind}" is not finished after a crash:`, () =>
    betweenWorkerWrites(() => write(begin)),
  )
  const forget = () =>
    guarded('[BegunChanges] one that is over is done again after the next start:', () =>
      betweenWorkerWrites(() => write(end)),
    )
  cancelled?.addEventListener('abort', forget, { once: true })
  if (cancelled?.aborted) await forget()
  try {
    return await work()
  } finally {
    // The closing app cuts its connections: what ends now may have done a part only.
    if (!isLeaving()) await forget()
  }
}

export function pidsByFolder(mails: readonly { pid: number; mailboxId: string }[]): PidsByFolder {
  const folders = Map.groupBy(mails, mail => mail.mailboxId)
  return Object.fromEntries(Array.from(folders, ([id, group]) => [id, group.map(mail => mail.pid)]))
}

export function write(statements: readonly Statement[]): void {
  for (const { sql, params = [] } of statements) prepared(db, sql).run(...params)
}

/** For an app that is closed in good order: none of them has ended it. */
export function forgetStarts(): void {
  // A quit may come before it is open.
  if (!db?.open) return
  guarded('[BegunChanges] this start counts as a crash:', () =>
    prepared(db, 'UPDATE begun_changes SET starts = 0').run(),
  )
}

/** Does the rest of what the app did not live to finish. Of two changes of one kind, the later one has the last word. */
export async function finishBegunChanges(
  finish: {
    [K in Kind]: (request: BegunChanges[K]) => Promise<unknown>
  },
): Promise<void> {
  const left = prepared<{ id: string; kind: Kind; request: string; starts: number }>(
    db,
    'SELECT id, kind, request, starts FROM begun_changes ORDER BY rowid',
  ).all()
  if (left.length === 0) return
  prepared(db, 'UPDATE begun_changes SET starts = starts + 1').run()
  const finishKind = async (changes: typeof left) => {
    for (const { id, kind, request, starts } of changes) {
      if (isLeaving()) return
      const finishOne = finish[kind] as ((request: unknown) => Promise<unknown>) | undefined
      const flow = { kind, isOver: false }
      if (starts < MOST_STARTS)
        await guarded(`[BegunChanges] "${kind}" could not be finished:`, () =>
          beingFinished.run(flow, async () => finishOne?.(JSON.parse(request))),
        )
      flow.isOver = true
      if (isLeaving()) return
      await betweenWorkerWrites(() => prepared(db, 'DELETE FROM begun_changes WHERE id = ?').run(id))
    }
  }
  // Some kinds wait for another, and a job for the network.
  await Promise.all(
    Map.groupBy(left, change => change.kind)
      .values()
      .map(finishKind),
  )
}
