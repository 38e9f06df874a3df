import { settleKeywordEdges } from './HeldBackTagChanges.ts'
import { serverKeywordSet } from './KeywordTagReconcile.ts'
import { tagIdForKeyword } from './TagKeywordStore.ts'

/**
 * For a mail that another device has moved: the tags that its earlier row had and its new one lacks may have been taken
 * off before. The next visit of its folder asks whether that takes keywords at all.
 */
export function noteTagsTakenOff(
  earlierFlags: unknown,
  { pid, accountId, mailboxId, flags }: { pid: number; accountId: number; mailboxId: string; flags: unknown },
): void {
  const before = [...serverKeywordSet(earlierFlags)].filter(keyword => tagIdForKeyword(keyword) !== null)
  const lost = [...new Set(before).difference(serverKeywordSet(flags))]
  if (lost.length > 0) settleKeywordEdges(pid, { accountId, mailboxId, lost, refetch: true, waitMs: 0 })
}
