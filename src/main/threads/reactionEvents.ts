/*
 * Finds stored reactions that have no 'reaction' event yet and has the missing events created. The
 * two passes differ in how they pick rows and threads: one takes the mails of a conversation and a
 * fixed thread, the other takes a whole account and works out the thread per row. Both hand their
 * rows to one shared writer, which skips folder copies. The timeline runs the thread pass before
 * it reads events, so repeated runs are normal.
 */
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { indexHint } from './indexHint.ts'
import { pidsOfConversationSql, threadAccountId } from './ThreadDAO.ts'
import { createEvent } from './ThreadEventDAO.ts'

// A reaction that was stored before its parent had a thread got no event; these passes make up for it.

interface Reaction {
  pid: number
  /**
   * Not part of COLUMNS: each query adds it under this alias. In the account pass it is null when
   * neither the reaction nor its parent has a thread.
   */
  threadId: string | null
  message_id: string | null
  date: unknown
  mail_from: unknown
  reaction_emoji: string
  reaction_source: string | null
  reaction_parent_message_id: string | null
}

const COLUMNS = `m.pid, m.message_id, m.date, m.mail_from, m.reaction_emoji, m.reaction_source,
  m.reaction_parent_message_id`

/**
 * Asks about this very row, so a folder copy whose sibling got the event still passes here on
 * later runs and is left to COPY_HAS_EVENT.
 */
const LACKS_EVENT = `m.is_reaction = 1 AND m.reaction_emoji IS NOT NULL
  AND NOT EXISTS (SELECT 1 FROM thread_events WHERE mail_pid = m.pid AND +event_type = 'reaction')`

/**
 * A null message_id or thread equals nothing in SQL, so such a reaction is never taken for a copy.
 */
const COPY_HAS_EVENT = `
  SELECT 1 FROM mails AS copy CROSS JOIN thread_events AS event ON event.mail_pid = copy.pid
  WHERE copy.message_id = ? AND +event.thread_id = ? AND +event.event_type = 'reaction'`

/** The events go into this thread, also for a reaction whose own row is in another. Never throws. */
export function backfillReactionEventsForThread(threadId: string): void {
  guarded('[Reaction] backfillReactionEventsForThread failed:', () => {
    const sql = `
      SELECT ${COLUMNS}, @threadId AS threadId FROM mails AS m
      WHERE m.pid IN (${pidsOfConversationSql()}) AND ${LACKS_EVENT}`
    writeEvents(prepared<Reaction>(db, sql).all({ threadId, accountId: threadAccountId(threadId) }))
  })
}

/** Returns how many events were written. Never throws. */
export function backfillReactionEventsForAccount(accountId: number): number {
  const backfill = () => {
    // The reaction's own thread wins. With thread_id null and a parent in '1:a', the event goes to
    // '1:a'; a parent in another account is not considered.
    const sql = `
      SELECT ${COLUMNS}, coalesce(m.thread_id, (
          SELECT parent.thread_id FROM mails AS parent
          WHERE parent.message_id = m.reaction_parent_message_id AND parent.mail_account_id = m.mail_account_id
            AND +parent.thread_id IS NOT NULL
        )) AS threadId
      FROM mails AS m ${indexHint('idx_mails_reaction_parent')}
      WHERE m.mail_account_id = ? AND ${LACKS_EVENT}`
    return writeEvents(prepared<Reaction>(db, sql).all(accountId))
  }
  // A failure answers 0, the same as a run that found nothing to write.
  return guarded('[Reaction] backfillReactionEventsForAccount failed:', backfill, 0)
}

/** Copies of one reaction in several folders count once. */
function writeEvents(reactions: readonly Reaction[]): number {
  let written = 0
  for (const reaction of reactions) {
    // Asked afresh for each row, since an earlier turn of this loop may have written the event: of
    // copies 5 and 9 in one thread, 5 gets it, 9 is skipped, and written is 1.
    if (prepared(db, COPY_HAS_EVENT).get(reaction.message_id, reaction.threadId)) continue
    // Number.isFinite does not convert, so a null or text date leaves occurred_at undefined.
    const id = createEvent({
      thread_id: reaction.threadId,
      mail_pid: reaction.pid,
      event_type: 'reaction',
      actor: 'imap_sync',
      occurred_at: Number.isFinite(reaction.date) ? Number(reaction.date) : undefined,
      data: {
        emoji: reaction.reaction_emoji,
        reactor_email: parseRowJsonArray<{ address?: string } | null>(reaction.mail_from)[0]?.address ?? '',
        source: reaction.reaction_source,
        parent_message_id: reaction.reaction_parent_message_id,
      },
    })
    if (id > 0) written++
  }
  return written
}
