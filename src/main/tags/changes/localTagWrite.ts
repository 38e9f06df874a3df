import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { normalizeFlagList, normalizeFlagsToJson } from '#main/foundation/flags/flagLists.ts'
import { parseRowFlagsArray } from '#main/foundation/rowShaping.ts'
import { DELETE_ASSIGNMENT, INSERT_ASSIGNMENT, type MessageRef } from '../tagAssignments.ts'
import type { WireTag } from './wireTags.ts'

export interface LocalTagChange {
  add: boolean
  pid: number
  /** Absent for a mail without a usable identity, which gets the keyword in its flags and no assignment. */
  message?: MessageRef & { pids: number[] }
}

/**
 * Writes the assignments and mirrors the keyword into the flags of every folder copy, inside the caller's
 * transaction. Returns the mails that really changed, and for each whether it gained the tag.
 */
export function writeTagAssignments(tag: WireTag, changes: readonly LocalTagChange[]): Map<number, boolean> {
  const insert = prepared(db, INSERT_ASSIGNMENT)
  const remove = prepared(db, DELETE_ASSIGNMENT)
  const readFlags = prepared<{ flags: unknown }>(db, 'SELECT flags FROM mails WHERE pid = ?')
  const writeFlags = prepared(db, 'UPDATE mails SET flags = ? WHERE pid = ?')
  const keywords = normalizeFlagList(tag.keywords)

  const mirror = (pid: number, add: boolean): boolean => {
    const before = normalizeFlagList(parseRowFlagsArray(readFlags.get(pid)?.flags))
    const after = normalizeFlagsToJson(
      add ? [...before, keywords[0]] : before.filter(flag => !keywords.includes(flag)),
    )
    return after !== JSON.stringify(before) && writeFlags.run(after, pid).changes > 0
  }

  const changed = new Map<number, boolean>()
  for (const { add, pid, message } of changes) {
    if (message && (add ? insert : remove).run({ ...message, tagId: tag.id }).changes > 0) {
      for (const copy of message.pids) {
        mirror(copy, add)
        changed.set(copy, add)
      }
    } else if (mirror(pid, add)) {
      changed.set(pid, add)
    }
  }
  return changed
}

/**
 * For mails whose server has no keyword of the tag. In the stored flags one would look as if another program had taken
 * the tag off, at the latest when the mail is filed in a folder that takes keywords.
 */
export function forgetKeywords(tag: WireTag, pids: readonly number[]): void {
  const changes = pids.map(pid => ({ add: false, pid }))
  db.transaction(() => writeTagAssignments(tag, changes))()
}
