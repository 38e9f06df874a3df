/*
 * Turns the flags and labels that a fetch brought for a mail into its local tags. Flags are
 * applied first; the labels then become tag ids, which a plan compares with the rows of
 * `mail_tag_metadata`. The plan says which tags to add, to remove, to take off together with their
 * keyword, or to hold back for a later fetch. The assignments are read once before and once after
 * the changes, and the difference feeds the broadcast and the thread's history.
 */
import type { FetchMessageObject } from 'imapflow'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { userLabelsOf } from '#main/intake/pipeline/gmailLabels.ts'
import { writesGmailLabels } from '#main/localCopy/accounts/GmailAccount.ts'
import { wasWrittenSince } from '#main/localCopy/queue/UserFlagWrites.ts'
import { applyTagChanges } from '#main/tags/changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from '#main/tags/changes/tagTargets.ts'
import { planLabelReconcile } from '#main/tags/gmail/GmailLabelReconcile.ts'
import { markLabelSeen } from '#main/tags/gmail/GmailLabelSeen.ts'
import { requestRefetch } from '#main/tags/keywords/HeldBackTagChanges.ts'
import { mayDeleteAssignment, serverKeywordSet } from '#main/tags/keywords/KeywordTagReconcile.ts'
import { queueOwesMessage } from '#main/tags/keywords/queuedFlagWrites.ts'
import { isTagWriteRecent, RECENT_TAG_WRITE_MS } from '#main/tags/keywords/RecentTagWrites.ts'
import { QUEUE_RETRY_MS } from '#main/tags/keywords/ServerKeywordSync.ts'
import { keywordsOf } from '#main/tags/keywords/TagKeywordStore.ts'
import { applyFlagsAndSyncTagsForPid, tagIdsForGmailLabels } from '#main/tags/ServerTagAdoption.ts'
import { announceTagsUpdated } from '#main/tags/TagsUpdatedBroadcast.ts'
import { createEvent } from '#main/threads/ThreadEventDAO.ts'

/**
 * The field names double as the named parameters of the queries below, so a row can be passed to
 * them as it is.
 */
interface LabelledRow {
  pid: number
  accountId: number
  mailboxId: string
  identity: string | null
  threadId: string | null
}

/**
 * Assignments hang on the account and the identity, not on the pid, so rows of `mails` that share
 * both also share their tags.
 */
const OF_MAIL = 'mail_account_id = @accountId AND identity = @identity'

/** The flags go first, so that the tags among their keywords are there when the labels are compared. */
export async function applyAllMailMessage(
  pid: number,
  { flags, labels }: FetchMessageObject,
  askedAt: number,
): Promise<void> {
  // What the user has changed since, the next pass hears of.
  if (wasWrittenSince(pid, askedAt)) return
  if (flags) await applyFlagsAndSyncTagsForPid(pid, normalizeFlagList(flags), { rawFlags: flags })
  // No list is not an empty one.
  if (labels) reconcileTagsForPidFromLabels(pid, labels, flags)
}

/**
 * Makes a mail's tags follow its labels. A tag that a keyword still stands for stays, and what the app
 * itself has just changed is looked at again later. Never throws.
 */
export function reconcileTagsForPidFromLabels(
  pid: number,
  labels: Iterable<string>,
  flags?: Set<string>,
): void {
  guarded('[live] reconcileTagsForPidFromLabels failed:', () => {
    const row = db
      .prepare<[number], LabelledRow>(`
        SELECT pid, mail_account_id AS accountId, mailbox_id AS mailboxId, mail_identity AS identity,
          thread_id AS threadId
        FROM mails WHERE pid = ?`)
      .get(pid)
    // A pid without a row is passed over in silence. The set drops labels that come twice.
    if (row) reconcile(row, [...new Set(userLabelsOf(labels))], serverKeywordSet(flags))
  })
}

function reconcile(row: LabelledRow, labels: string[], keywords: Set<string>): void {
  const { pid, accountId, identity } = row
  // The rows inserted below are of the kind 'message-id', so an identity that is null or has no @
  // gets none.
  const isKnown = identity?.includes('@') === true
  // The local tags lead until the queue has run.
  if (isKnown && queueOwesMessage({ accountId, identity })) return requestRefetch(pid, row, QUEUE_RETRY_MS)
  // Looked up even for a mail without a usable identity, whose assignments are then left alone.
  const wanted = labels.length > 0 ? tagIdsForGmailLabels(labels) : []
  if (!isKnown) return

  const before = assignmentsOf(row)
  const plan = planLabelReconcile({
    desiredIds: new Set(wanted),
    currentIds: new Set(before.keys()),
    recent: tagId => isTagWriteRecent(accountId, identity, tagId),
    mayDelete: tagId => mayDeleteAssignment(keywordsOf(tagId), keywords),
    // False both for a tag with 0, assigned but never seen as a label, and for one that is not
    // assigned.
    labelSeen: tagId => before.get(tagId) === 1,
    writesLabels: writesGmailLabels(db, accountId),
  })
  if (plan.heldBack) requestRefetch(pid, row, RECENT_TAG_WRITE_MS)
  for (const tagId of plan.add) {
    // A row that is there already stays as it is, with its `label_seen`.
    db.prepare(`
      INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
      VALUES (@tagId, @accountId, @identity, 'message-id')`).run({ ...row, tagId })
  }
  // Follows the inserts, so that a tag just added, for which `before` has nothing, already has its
  // row.
  for (const tagId of wanted) if (before.get(tagId) !== 1) markLabelSeen(accountId, tagId, [identity])
  for (const tagId of plan.remove) {
    db.prepare(`DELETE FROM mail_tag_metadata WHERE tag_id = @tagId AND ${OF_MAIL}`).run({ ...row, tagId })
  }
  // The assignment goes at once, the keyword on the server afterwards.
  for (const tagId of plan.takeOff) {
    const silently = { suppressEvents: true, suppressToast: true, suppressBroadcast: true }
    // Not awaited, so the read of `after` counts on the assignment being deleted before the call
    // first yields.
    void guarded('[live] taking off a tag whose label is gone failed:', () =>
      applyTagChanges(tagId, { removeItems: resolveTagTargetsForPids([pid]) }, silently),
    )
  }

  const after = assignmentsOf(row)
  // Taken from the database and not from the plan, so a removal that failed is not recorded. With
  // tags 4 and 7 before, 9 added and 7 removed, `after` holds 4 and 9: one broadcast, two entries
  // in the history.
  const removed = [...before.keys()].filter(tagId => !after.has(tagId))
  if (plan.add.length + removed.length === 0) return
  announceTagsUpdated()
  for (const tagId of plan.add) writeHistory(row, 'tag_added', tagId)
  for (const tagId of removed) writeHistory(row, 'tag_removed', tagId)
}

/** For each tag of the mail: 1 once its label was seen on it. */
function assignmentsOf(row: LabelledRow): Map<number, number> {
  const read = db.prepare<[LabelledRow], [number, number]>(
    `SELECT tag_id, label_seen FROM mail_tag_metadata WHERE ${OF_MAIL}`,
  )
  // In raw mode each row is a pair of tag id and `label_seen`, just what a Map takes as an entry.
  return new Map(read.raw().all(row))
}

function writeHistory(
  { pid, threadId }: LabelledRow,
  type: 'tag_added' | 'tag_removed',
  tagId: number,
): void {
  if (!threadId) return
  const data = db
    .prepare<[number], { tag_name: string; tag_color: string }>(
      'SELECT name AS tag_name, color_hex AS tag_color FROM tags WHERE id = ?',
    )
    .get(tagId)
  createEvent({
    thread_id: threadId,
    mail_pid: pid,
    event_type: type,
    actor: 'imap_sync',
    tag_id: tagId,
    data,
  })
}
