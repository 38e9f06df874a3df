import { db } from '#main/database/sqliteDatabase.ts'
import { classifyServerKeyword } from '../TagKeywordCodec.ts'
import { assignTag, carriesTag, copiesOfPids, type MailCopy, unassignTag } from '../tagAssignments.ts'
import { normalizeLabel } from '../tagNameRules.ts'
import {
  claimDueForMailbox,
  forgetHeldBack,
  heldBackLost,
  requestRefetch,
  settleKeywordEdges,
} from './HeldBackTagChanges.ts'
import { forgetHiddenAssignments } from './HiddenTagAssignments.ts'
import { keywordsIn, serverKeywordSet, tagDropVerdict } from './KeywordTagReconcile.ts'
import { queueOwesMessage } from './queuedFlagWrites.ts'
import { isTagWriteRecent, RECENT_TAG_WRITE_MS } from './RecentTagWrites.ts'
import { keywordsOf, tagIdForKeyword } from './TagKeywordStore.ts'
import { resolveOrAdoptKeyword } from './tagAdoption.ts'

/** The way back from the server: the keywords that it reports for one copy become the message's tags. */

/** When a copy that was held back for the queue is looked at again. */
export const QUEUE_RETRY_MS = 30_000

/**
 * Makes a report trustworthy as a removal too; without it tags are only adopted. Give it only on servers other
 * than Gmail, while the copy's folder is selected.
 */
export interface RemovalContext {
  /** The stored flags before the new ones were written. */
  oldFlags: unknown
  /** Whether the folder's PERMANENTFLAGS take the keyword. */
  allowsKeyword(keyword: string): boolean
  /** The row was found by its Message-ID, so the report may be another copy's. */
  viaMessageIdFallback?: boolean
}

export interface KeywordSyncOutcome {
  added: number[]
  removed: number[]
  createdTags: number
}

const FLAGS_OF_OTHER_COPIES = `
  SELECT m.flags FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
  WHERE m.mail_account_id = @accountId AND m.mail_identity = @identity AND m.pid <> @pid
    AND m.uid > 0 AND mb.is_exists = 1`

const UIDS_IN_FOLDER = `
  SELECT m.pid, m.uid FROM json_each(@pids) wanted CROSS JOIN mails m ON m.pid = wanted.value
  WHERE m.mailbox_id = @mailboxId AND m.uid > 0`

/** Never throws. */
export function syncServerKeywords(
  pid: number,
  { rawFlags, ...state }: { rawFlags: unknown; removal?: RemovalContext | null },
): KeywordSyncOutcome {
  const nothing = { added: [], removed: [], createdTags: 0 }
  const isReport = rawFlags instanceof Set || Array.isArray(rawFlags)
  const removal = isReport && !state.removal?.viaMessageIdFallback ? state.removal : null
  try {
    const keywords = tagCandidatesIn(rawFlags)
    const newKeywords = serverKeywordSet(rawFlags)
    const oldKeywords = removal ? oldTagKeywords(pid, removal) : new Set<string>()
    if (removal) {
      const vanished = [...serverKeywordSet(removal.oldFlags).difference(newKeywords)]
      forgetHiddenAssignments(
        pid,
        vanished.filter(keyword => removal.allowsKeyword(keyword)),
      )
    }
    const [copy] = keywords.length + oldKeywords.size > 0 ? copiesOfPids([pid]) : []
    if (!copy) {
      if (removal) settleKeywordEdges(pid)
      return nothing
    }

    const isOwed = queueOwesMessage(copy)
    const waitMs = isOwed ? QUEUE_RETRY_MS : RECENT_TAG_WRITE_MS
    const { added, createdTags, refetch } = isOwed
      ? { ...nothing, refetch: keywords.some(keyword => !carriesKeywordTag(copy, keyword)) }
      : adopt(copy, keywords)
    if (!removal || copy.uid <= 0) {
      if (refetch && copy.uid > 0) requestRefetch(pid, copy, waitMs)
      return { added, removed: [], createdTags }
    }
    const { removed, lost } = isOwed
      ? { removed: [], lost: [...oldKeywords.difference(newKeywords)] }
      : drop(copy, { oldKeywords, newKeywords, removal })
    settleKeywordEdges(pid, { ...copy, lost, refetch, waitMs })
    return { added, removed, createdTags }
  } catch (error) {
    console.error(`[server-keywords] could not adopt the tags of pid ${pid}:`, error)
    return nothing
  }
}

/** The keywords of a flag state that are tags or may become tags. */
export function tagCandidatesIn(flags: unknown): string[] {
  return keywordsIn(flags).filter(
    keyword => classifyServerKeyword(keyword) === 'candidate' || tagIdForKeyword(keyword) !== null,
  )
}

/**
 * True when the caller must take up none of the mail's Gmail labels now: read before the queue has run, they would
 * restore a tag that the user took off. The copy is looked at again later.
 */
export function holdBackLabelsWhileQueued(copy: MailCopy): boolean {
  if (!queueOwesMessage(copy)) return false
  if (copy.uid > 0) requestRefetch(copy.pid, copy, QUEUE_RETRY_MS)
  return true
}

/** Claims the folder's copies whose flags are due for another look; the caller fetches and writes them. */
export function dueRecheckCopies(mailboxId: string): { pid: number; uid: number }[] {
  const pids = claimDueForMailbox(mailboxId).map(copy => copy.pid)
  if (pids.length === 0) return []
  const copies = db
    .prepare<{ pids: string; mailboxId: string }, { pid: number; uid: number }>(UIDS_IN_FOLDER)
    .all({ pids: JSON.stringify(pids), mailboxId })
  forgetHeldBack(new Set(pids).difference(new Set(copies.map(copy => copy.pid))))
  return copies
}

/** What the copy lost while its change was held back counts as old too, though its stored flags no longer show it. */
function oldTagKeywords(pid: number, removal: RemovalContext): Set<string> {
  const keywords = [...serverKeywordSet(removal.oldFlags), ...heldBackLost(pid)]
  return new Set(keywords.filter(keyword => tagIdForKeyword(keyword) !== null))
}

function carriesKeywordTag(copy: MailCopy, keyword: string): boolean {
  const tagId = tagIdForKeyword(keyword)
  return tagId !== null && carriesTag({ ...copy, tagId })
}

function adopt(copy: MailCopy, keywords: string[]) {
  const added: number[] = []
  let createdTags = 0
  let refetch = false
  for (const keyword of keywords) {
    const tag = resolveOrAdoptKeyword(keyword)
    if (!tag) continue
    if (tag.created) createdTags++
    const assignment = { ...copy, tagId: tag.tagId }
    if (isTagWriteRecent(copy.accountId, copy.identity, tag.tagId)) refetch ||= !carriesTag(assignment)
    else if (assignTag(assignment)) added.push(tag.tagId)
  }
  return { added, createdTags, refetch }
}

function drop(
  copy: MailCopy,
  report: { oldKeywords: Set<string>; newKeywords: Set<string>; removal: RemovalContext },
): { removed: number[]; lost: string[] } {
  const { oldKeywords, newKeywords, removal } = report
  const vanished = oldKeywords.difference(newKeywords)
  const removed: number[] = []
  const lost: string[] = []
  if (vanished.size === 0) return { removed, lost }

  const otherCopies = db.prepare<MailCopy, { flags: unknown }>(FLAGS_OF_OTHER_COPIES).all(copy)
  const elsewhere = new Set(otherCopies.flatMap(other => [...serverKeywordSet(other.flags)]))
  for (const tagId of new Set(Array.from(vanished, keyword => tagIdForKeyword(keyword)))) {
    if (tagId === null || !carriesTag({ ...copy, tagId })) continue
    const tagKeywords = keywordsOf(tagId).map(normalizeLabel)
    const verdict = tagDropVerdict(tagKeywords, {
      oldKeywords,
      newKeywords,
      allowsKeyword: keyword => removal.allowsKeyword(keyword),
      otherCopyCarries: keyword => elsewhere.has(keyword),
      recent: isTagWriteRecent(copy.accountId, copy.identity, tagId),
    })
    if (verdict === 'later') lost.push(...tagKeywords.filter(keyword => vanished.has(keyword)))
    if (verdict === 'drop' && unassignTag({ ...copy, tagId })) removed.push(tagId)
  }
  return { removed, lost }
}
