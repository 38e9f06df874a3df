/*
 * Turns changes to tags into events in the threads of the mails concerned. Assignments and
 * deletions start from given pids, whereas renames and color changes look up the threads of the
 * mails that carry the tag at that moment. Large sets can be read and written in portions; renames
 * and color changes go into a single transaction. Every writer runs inside guarded, so callers
 * need no error handling of their own.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { atOnce, inPortions } from '#main/foundation/inPortions.ts'
import { createEvent, createEventsBatch } from '#main/threads/ThreadEventDAO.ts'
import type { TagRow } from './channels.ts'
import { TAGGED_MAILS_SQL } from './tagAssignments.ts'

/** What happens to tags, in the timelines of the conversations. A failure here is logged and undoes nothing. */

type Actor = 'user' | 'imap_sync'

/**
 * The list drives the join, with one lookup by pid for each entry. Pids without a row or with an
 * empty or null thread drop out and get no event.
 */
const THREADS_OF_PIDS = `
  SELECT m.pid, m.thread_id FROM json_each(?) wanted CROSS JOIN mails m ON m.pid = wanted.value
  WHERE m.thread_id <> ''`

/**
 * DISTINCT gives a thread one event even if several of its mails carry the tag.
 */
const THREADS_OF_TAG = `SELECT DISTINCT m.thread_id FROM ${TAGGED_MAILS_SQL} WHERE tmd.tag_id = ? AND m.thread_id <> ''`

/**
 * `changed` tells for each mail whether it gained the tag. Mails that came with their conversation share one entry.
 * Unless it goes `inPortions`, all is written before this returns its promise.
 */
export function writeAssignmentEvents(
  tag: TagRow,
  changed: ReadonlyMap<number, boolean>,
  isThreadScoped: (pid: number) => boolean,
  { actor = 'user', inPortions: isSpread = false }: { actor?: Actor; inPortions?: boolean } = {},
): Promise<void> {
  return guarded('thread_events (tag added/removed) could not be created:', async () => {
    const entries = new Map<string, Parameters<typeof createEvent>[0]>()
    const pids = [...changed.keys()]
    // Without isSpread nothing is awaited before the write below, which is what lets it finish
    // before the caller gets the promise. An await added on that path would break this.
    const threads = isSpread ? (await inPortions(pids, threadsOfPids)).flat() : threadsOfPids(pids)
    for (const { pid, thread_id } of threads) {
      const event_type = changed.get(pid) ? 'tag_added' : 'tag_removed'
      const for_thread = isThreadScoped(pid)
      const mail_pid = for_thread ? null : pid
      const data = { tag_name: tag.name, tag_color: tag.color_hex, for_thread }
      const entry = { thread_id, mail_pid, event_type, actor, tag_id: tag.id, data } as const
      // The key merges entries: for thread-scoped pids 5 and 6 in thread T both give "tag_added
      // null T", so one event remains; otherwise "tag_added 5 T" and "tag_added 6 T" stay two.
      entries.set(`${event_type} ${mail_pid} ${thread_id}`, entry)
    }
    await (isSpread ? writeInPortions : atOnce)([...entries.values()], createEventsBatch)
  })
}

/** `tag` is the tag as it is now. */
export function writeTagRenameEvents(tag: TagRow, oldName: string, actor: Actor): void {
  const data = { old_name: oldName, new_name: tag.name, tag_color: tag.color_hex }
  inOneWrite('[tags] could not note a renamed tag:', () => {
    for (const thread_id of threadsOfTag(tag.id)) {
      createEvent({ thread_id, event_type: 'tag_renamed', actor, tag_id: tag.id, data })
    }
  })
}

export function writeTagColorChangeEvents(tag: TagRow, oldColor: string): void {
  const data = { tag_name: tag.name, old_color: oldColor, new_color: tag.color_hex }
  inOneWrite('[tags] could not note the new color of a tag:', () => {
    for (const thread_id of threadsOfTag(tag.id)) {
      createEvent({ thread_id, event_type: 'tag_color_changed', actor: 'user', tag_id: tag.id, data })
    }
  })
}

/**
 * The threads come from the pids handed in, not from the assignments, so this also works once
 * those are deleted.
 */
export function writeTagDeletionEvents(tag: TagRow, releasedPids: readonly number[]): Promise<void> {
  const data = { tag_name: tag.name, tag_color: tag.color_hex }
  return guarded('[tags] could not note a deleted tag:', async () => {
    const rows = (await inPortions(releasedPids, threadsOfPids)).flat()
    // Collected over all portions, because mails of one thread may lie in different ones.
    const threads = new Set(rows.map(row => row.thread_id))
    const event = { event_type: 'tag_deleted', actor: 'user', tag_id: tag.id, data } as const
    await writeInPortions([...threads], ids =>
      createEventsBatch(ids.map(thread_id => ({ ...event, thread_id }))),
    )
  })
}

function inOneWrite(ifItFails: string, write: () => void): void {
  // The transaction sits inside guarded so that an error first rolls back the events written so
  // far and is handled after that: either all threads get the event or none does.
  guarded(ifItFails, () => db.transaction(write)())
}

function threadsOfPids(pids: readonly number[]): { pid: number; thread_id: string }[] {
  return db.prepare<[string], { pid: number; thread_id: string }>(THREADS_OF_PIDS).all(JSON.stringify(pids))
}

function threadsOfTag(tagId: number): string[] {
  return db.prepare<[number], string>(THREADS_OF_TAG).pluck().all(tagId)
}
