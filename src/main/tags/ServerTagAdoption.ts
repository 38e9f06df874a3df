import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  flagColorForServerFlags,
  MAIL_FLAG_BIT_KEYWORDS,
  normalizeFlagColor,
} from '#main/foundation/flags/flagColors.ts'
import { flagsJsonEquivalent, normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { refreshMailboxCountersSoon } from '#main/localCopy/folders/mailboxCounters.ts'
import { buildMailUpdateByPidNamedSql } from '#main/localCopy/mails/MailWriteSql.ts'
import { withOwnDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { queueOwesMail } from './keywords/queuedFlagWrites.ts'
import { type RemovalContext, syncServerKeywords } from './keywords/ServerKeywordSync.ts'
import { resolveOrAdoptLabel } from './keywords/tagAdoption.ts'
import { inTagTransaction } from './keywords/tagSnapshot.ts'
import { readTag } from './MailTagDAO.ts'
import { markColumnsOf } from './marks/flagPatches.ts'
import { announceTagsUpdated } from './TagsUpdatedBroadcast.ts'
import { writeAssignmentEvents } from './tagHistory.ts'

/** What the syncs call with the flags and labels that a server reports. */

interface FlagReportContext extends Partial<Omit<RemovalContext, 'oldFlags'>> {
  /** The flags as the server spelled them: a new tag takes its name from there. */
  rawFlags?: unknown
}

/** Turns the keywords of one copy into tags; with `removal` also drops those that another program took off. */
export function adoptServerTags(pid: number, rawFlags: unknown, removal?: RemovalContext | null): void {
  const outcome = syncServerKeywords(pid, { rawFlags, removal })
  guarded('[tags] history for tags removed on the server failed:', () => {
    for (const tag of outcome.removed.map(readTag)) {
      if (tag) void writeAssignmentEvents(tag, new Map([[pid, false]]), () => false, { actor: 'imap_sync' })
    }
  })
  if (outcome.added.length + outcome.removed.length + outcome.createdTags > 0) announceTagsUpdated()
}

/** Writes one reported flag state of a mail and follows it with the tags. Never throws. */
export function applyFlagsAndSyncTagsForPid(
  pid: number,
  reported: unknown,
  context: FlagReportContext = {},
): void {
  const isUnknown = reported === null || reported === undefined
  if (isUnknown || queueOwesMail(pid)) {
    const why = isUnknown ? 'unknown flag state, no write' : "queued flag action owns this mail's flags"
    console.warn(`applyFlagsAndSyncTagsForPid: skipping pid=${pid} (${why})`)
    return
  }
  const { rawFlags = reported, allowsKeyword, viaMessageIdFallback } = context
  const before = guarded('applyFlagsAndSyncTagsForPid: update flags failed:', () =>
    writeFlags(pid, reported, context),
  )
  adoptServerTags(
    pid,
    rawFlags,
    allowsKeyword && { oldFlags: before?.flags, allowsKeyword, viaMessageIdFallback },
  )
  // A server also reports what this app has just written itself.
  if (!before?.isChanged) return
  broadcast('refresh-all-mail-data-from-db')
  if (before.mailbox_id) refreshMailboxCountersSoon(before.mailbox_id)
}

/** Makes a tag for each label that has none and may have one. */
export function tagIdsForGmailLabels(labels: Iterable<string>): number[] {
  const tags = inTagTransaction(() => Array.from(labels, label => resolveOrAdoptLabel(label)))
  return [...new Set(tags.flatMap(tag => (tag ? [tag.tagId] : [])))]
}

interface StoredFlags {
  mailbox_id: string | null
  flags: unknown
  flag_color: string | null
}

/** Returns the row as it was. */
function writeFlags(
  pid: number,
  reported: unknown,
  context: FlagReportContext,
): (StoredFlags & { isChanged: boolean }) | undefined {
  const row = prepared<StoredFlags>(db, 'SELECT mailbox_id, flags, flag_color FROM mails WHERE pid = ?').get(
    pid,
  )
  if (!row) return undefined
  const normalized = normalizeFlagList(reported)
  const flags = context.viaMessageIdFallback ? withOwnDeletedMark(normalized, row.flags) : normalized
  const takesColors = context.allowsKeyword?.(MAIL_FLAG_BIT_KEYWORDS[0]) ?? true
  const flag_color = flagColorForServerFlags(flags, row.flag_color, takesColors)
  const isChanged =
    !flagsJsonEquivalent(row.flags, flags) || flag_color !== normalizeFlagColor(row.flag_color)
  if (isChanged) {
    const columns = {
      flags: JSON.stringify(flags),
      flag_color,
      ...markColumnsOf(flags),
    }
    prepared(db, buildMailUpdateByPidNamedSql(Object.keys(columns))).run({ ...columns, pid })
  }
  return { ...row, isChanged }
}
