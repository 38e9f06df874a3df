import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { newestComparedPid } from '#main/identity/knownMails.ts'
import { endSnoozesEndedElsewhere } from '#main/localCopy/mails/snoozeRows.ts'
import { settleKeywordEdges } from '#main/tags/keywords/HeldBackTagChanges.ts'
import { serverKeywordSet } from '#main/tags/keywords/KeywordTagReconcile.ts'
import { tagIdForKeyword } from '#main/tags/keywords/TagKeywordStore.ts'

// Another device may end a snooze or take a tag off, and file the mail at once. A sync then sees one row go and another
// come, and neither tells of that change.

export interface TaggedRow {
  identity: string
  flags: unknown
}

/** By account, the tagged rows that went since all folders were last compared. */
const gone = new Map<number, TaggedRow[]>()

const IN_NEW_PLACE = `
  SELECT pid, mailbox_id AS mailboxId, flags FROM mails
  WHERE mail_account_id = @accountId AND mail_identity = @identity AND pid > @newestPid AND uid > 0`

export function noteTaggedRowsGone(accountId: number, rows: readonly TaggedRow[]): void {
  if (rows.length > 0) gone.set(accountId, [...(gone.get(accountId) ?? []), ...rows])
}

/** To be called when all folders have been compared, before that is noted. */
export function followMailsMovedElsewhere(accountId: number): void {
  const newestPid = newestComparedPid(accountId)
  const rows = gone.get(accountId) ?? []
  gone.delete(accountId)
  if (newestPid === null) return
  endSnoozesEndedElsewhere(accountId, newestPid)
  const findCopies = prepared<{ pid: number; mailboxId: string; flags: unknown }>(db, IN_NEW_PLACE)
  for (const { identity, flags } of rows) {
    const keywords = [...serverKeywordSet(flags)].filter(keyword => tagIdForKeyword(db, keyword) !== null)
    // Labels of Gmail are tags without one, and years of such mail may have been archived at once.
    if (keywords.length === 0) continue
    for (const copy of findCopies.all({ accountId, identity, newestPid })) {
      const lost = [...new Set(keywords).difference(serverKeywordSet(copy.flags))]
      // The next visit of its folder asks whether that takes keywords at all.
      if (lost.length > 0)
        settleKeywordEdges(copy.pid, { ...copy, accountId, lost, refetch: true, notBefore: Date.now() })
    }
  }
}
