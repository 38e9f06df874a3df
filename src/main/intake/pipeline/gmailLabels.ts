import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { requestRefetch } from '#main/tags/keywords/HeldBackTagChanges.ts'
import { isTagWriteRecent, RECENT_TAG_WRITE_MS } from '#main/tags/keywords/RecentTagWrites.ts'
import { holdBackLabelsWhileQueued } from '#main/tags/keywords/ServerKeywordSync.ts'
import { resolveOrAdoptLabel } from '#main/tags/keywords/tagAdoption.ts'
import { copiesOfPids } from '#main/tags/tagAssignments.ts'
import { activeProfiler } from '../SyncProfiler.ts'

/** Gmail's own labels, where they come without their backslash. */
const SYSTEM_LABELS = new Set([
  ...['important', 'starred', 'trash', 'junk', 'spam', 'notspam', 'notjunk', 'all mail', 'allmail', 'bin'],
  ...['sent', 'drafts', 'inbox'],
])

const ASSIGN_LABEL_TAG = `
  INSERT INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind, label_seen)
  VALUES (@tagId, @accountId, @identity, 'message-id', 1)
  ON CONFLICT DO UPDATE SET label_seen = 1 WHERE label_seen = 0`
const IS_ASSIGNED = `
  SELECT 1 FROM mail_tag_metadata WHERE tag_id = @tagId AND mail_account_id = @accountId AND identity = @identity`

/** Without Gmail's own labels, which never become tags. */
export function userLabelsOf(labels: Iterable<unknown>): string[] {
  const names = Array.from(labels, label => (typeof label === 'string' ? label.trim() : ''))
  return names.filter(name => name && !name.startsWith('\\') && !SYSTEM_LABELS.has(name.toLowerCase()))
}

/** Adds the tags that a mail's Gmail labels stand for and removes none. May run in a transaction; never throws. */
export function applyLabelsAsTags(pid: number, labels: Iterable<unknown> | null | undefined): void {
  const names = userLabelsOf(labels ?? [])
  if (names.length === 0) return
  const startedAt = performance.now()
  guarded('upsertLabelsAsTags failed:', () => assignLabels(pid, names))
  activeProfiler().record('db:upsert-labels-as-tags', performance.now() - startedAt, {
    labels: names.length,
  })
}

function assignLabels(pid: number, labels: string[]): void {
  const [copy] = copiesOfPids([pid])
  if (!copy || holdBackLabelsWhileQueued(copy)) return
  const { accountId, identity, mailboxId } = copy
  for (const label of labels) {
    const tagId = resolveOrAdoptLabel(label)?.tagId
    if (!tagId) continue
    const assignment = { tagId, accountId, identity }
    if (!isTagWriteRecent(accountId, identity, tagId)) {
      prepared(db, ASSIGN_LABEL_TAG).run(assignment)
    } else if (!prepared(db, IS_ASSIGNED).get(assignment)) {
      // The user has just removed the tag, and the server may not know yet.
      requestRefetch(pid, { accountId, mailboxId }, RECENT_TAG_WRITE_MS)
    }
  }
}
