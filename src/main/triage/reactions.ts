import { db } from '#main/database/sqliteDatabase.ts'
import type { Reaction } from './channels.ts'

const REACTIONS = `
  SELECT reaction_parent_message_id AS parent_message_id, reaction_emoji, date, reaction_source, message_id
  FROM mails
  WHERE is_reaction = 1 AND reaction_emoji IS NOT NULL
    AND reaction_parent_message_id IN (SELECT value FROM json_each(@messageIds))
    AND (@excluded IS NULL OR mailbox_id IS NOT @excluded)`

/** One row for each folder copy of a reaction, in every account; grouping and counting are the page's. */
export function getReactionsForMessageIds(messageIds: unknown, excludeMailboxId?: string | null): Reaction[] {
  if (!Array.isArray(messageIds) || messageIds.length === 0) return []
  return db
    .prepare<object, Reaction>(REACTIONS)
    .all({ messageIds: JSON.stringify(messageIds), excluded: excludeMailboxId || null })
}
