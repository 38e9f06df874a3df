/*
 * Answers the requests about smart folders by passing them to the store, the shared view functions
 * or the mail search. Requests that name a folder load it first and give an empty list, zero or
 * null when it is gone, while the previews work on criteria that need not be saved. The counts of
 * a saved folder go through a short-lived cache of promises, so that asking for the total and the
 * unread number at the same time runs one search.
 */
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { SmartFolderCounts } from '../saved/channels.ts'
import { deleteAllViews, deleteView, reorderViews, storeCounts } from '../saved/savedViews.ts'
import {
  createSmartFolder,
  getSmartFolder,
  listSmartFolders,
  SMART_FOLDERS,
  updateSmartFolder,
} from './SmartFolderStore.ts'
import { countMailsAndUnreadForCriteriaAsync, findMailsForCriteriaAsync } from './smartFolderMails.ts'

const CACHE_TTL_MS = 500
const PREVIEW_LIMIT = 50
const NO_MAILS: SmartFolderCounts = { count: 0, unreadCount: 0 }

export const smartFolderRequests = {
  'smart-folders:list': listSmartFolders,
  'smart-folders:get': (_event, id) => getSmartFolder(id),
  'smart-folders:create': (_event, folder) => createSmartFolder(folder),
  'smart-folders:update': (_event, folder) => updateSmartFolder(folder),
  'smart-folders:delete': (_event, id) => deleteView(SMART_FOLDERS, id),
  'smart-folders:reorder': (_event, ids) => reorderViews(SMART_FOLDERS, ids),
  'smart-folders:delete-all': () => deleteAllViews(SMART_FOLDERS),
  'smart-folders:get-mails'(_event, id, offset, limit, orderBy, filterTab) {
    // Read anew for each page, so a page follows the criteria as they are stored now. The tab
    // narrows only this list; the counts ignore it.
    const folder = getSmartFolder(id)
    if (!folder) return []
    return findMailsForCriteriaAsync(
      folder.criteria,
      { mailAccountId: folder.mail_account_id, filterTab },
      { offset, limit, orderBy },
    )
  },
  'smart-folders:count': async (_event, id) => (await countFolder(id))?.count ?? 0,
  'smart-folders:count-unread': async (_event, id) => (await countFolder(id))?.unreadCount ?? 0,
  async 'smart-folders:refresh-counts'(_event, id) {
    const counts = await countFolder(id)
    // A folder that is gone gets zeros, and nothing is stored for it.
    if (!counts) return NO_MAILS
    // Both numbers come from the same search and are stored together with the time, so they cannot
    // drift apart.
    storeCounts(SMART_FOLDERS, id, {
      cached_count: counts.count,
      cached_unread_count: counts.unreadCount,
      last_refreshed_at: Date.now(),
    })
    return counts
  },
  'smart-folders:preview-count': async (_event, criteria, mailAccountId) =>
    (await countMailsAndUnreadForCriteriaAsync(criteria, { mailAccountId })).count,
  'smart-folders:preview-mails': (_event, criteria, mailAccountId, offset, limit = PREVIEW_LIMIT) =>
    findMailsForCriteriaAsync(criteria, { mailAccountId, once: true }, { offset, limit }),
} satisfies Handlers

/**
 * Holds promises rather than results, so a request can join a count that is still running. If that
 * count fails, it fails for all who joined.
 */
const recentCounts = new Map<string, { at: number; counts: Promise<SmartFolderCounts> }>()

/** Null when the folder is gone. Requests that arrive together share one count, unless it was changed between them. */
async function countFolder(id: string): Promise<SmartFolderCounts | null> {
  const folder = getSmartFolder(id)
  if (!folder) return null
  // Age runs from the start of a count, not its end: one that takes longer than 500 ms is no
  // longer shared with later requests, though those already waiting still get it. Clearing all old
  // entries here keeps the map small without a timer.
  for (const [key, { at }] of recentCounts) if (wallAgeMs(at) >= CACHE_TTL_MS) recentCounts.delete(key)
  // With updated_at in the key, an edited folder misses the entry of its former criteria.
  const key = `${id} ${folder.updated_at}`
  const entry = recentCounts.get(key) ?? {
    at: Date.now(),
    counts: countMailsAndUnreadForCriteriaAsync(folder.criteria, { mailAccountId: folder.mail_account_id }),
  }
  // A hit puts back the same entry with its old time, so it lives no longer: started at 0 and hit
  // at 400 ms, it is still dropped at 500. No await lies between lookup and storing, so two
  // requests cannot both miss.
  recentCounts.set(key, entry)
  return entry.counts
}
