/*
 * Turns the pids a window names into tag changes for one tag. The two single-tag setters wait for
 * the UIDs to be matched, read the targets and pass them on; the mixed toggle leaves both steps to
 * `readTagChanges`.
 */
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { uidsAreMatched } from '#main/localCopy/folders/UidRemapSync.ts'
import type { TagConversations } from '../channels.ts'
import { applyTagChanges, applyTagToMailItems } from './applyTagChanges.ts'
import { readTagChanges, resolveTagTargetsForPids, resolveTagTargetsForThread } from './tagTargets.ts'

export const ASKED_BY_USER = { interactive: true, inPortions: true }

/** The changes that a user waits for. Each returns whether the change was saved on this device. */

export async function setTagOnMail(
  pid: number,
  tagId: number,
  add: boolean,
  suppressEvents = false,
): Promise<boolean> {
  // Comes before the read, since each target carries the UID its row has at that moment.
  await uidsAreMatched([pid])
  const items = resolveTagTargetsForPids([pid])
  // An empty list is only logged; the result still comes from `applyTagToMailItems`.
  if (items.length === 0) console.error(`${add ? 'addTagToMail' : 'removeTagFromMail'}: Mail not found`, pid)
  return (await applyTagToMailItems(tagId, add, items, { suppressEvents, ...ASKED_BY_USER })).localApplied
}

export async function setTagOnThread(anyPid: number, tagId: number, add: boolean): Promise<boolean> {
  await uidsAreMatched([anyPid])
  // Empty for a mail without a conversation, whereas `addThreadsOf` below lets such a mail stand
  // for itself.
  const items = resolveTagTargetsForThread(anyPid)
  return (await applyTagToMailItems(tagId, add, items, { threadScoped: true, ...ASKED_BY_USER })).localApplied
}

/** A toggle over a mixed selection: one transaction, and one connection for each account. */
export async function applyTagsToMails(
  tagId: number,
  addPids: unknown,
  removePids: unknown,
  conversations?: TagConversations | null,
): Promise<boolean> {
  const add = positiveIds(addPids)
  const remove = positiveIds(removePids)
  // Adding [1, 2] and removing [2, 3] share 2, so nothing changes, not even 1 and 3. Overlaps
  // through conversations pass here; `readTagChanges` settles them, adds first.
  const inBoth = new Set(add).intersection(new Set(remove))
  if (inBoth.size > 0) {
    console.warn('apply-tags-to-mails: pid in both directions, rejecting', [...inBoth])
    return false
  }
  // Handed over uncalled, so `applyTagChanges` decides when the targets are read.
  const read = async () => {
    const changes = await readTagChanges({
      add,
      remove,
      addThreadsOf: positiveIds(conversations?.addThreadsOf),
      removeThreadsOf: positiveIds(conversations?.removeThreadsOf),
    })
    // Adding [4] and removing [9] with `areNamed` gives the set {4, 9}, in place of the mails
    // found through the thread lists.
    return conversations?.areNamed ? { ...changes, threadScopedPids: new Set([...add, ...remove]) } : changes
  }
  return (await applyTagChanges(tagId, read, ASKED_BY_USER)).localApplied
}
