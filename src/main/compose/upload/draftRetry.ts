import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { removeLeftoversOfDiscardedDrafts } from './discardedDrafts.ts'
import { forgetWhatHeldDraft, isDraftHeldForMissingFiles } from './draftMessage.ts'
import { noteDraftDebtChanged, pruneOwedDraftsWithoutRow, selectDraftsOwedToServer } from './owedDrafts.ts'
import { scheduleDraftAppend } from './uploadGate.ts'
import { areDraftUploadsSuspended, pruneDraftAppendState } from './uploadState.ts'

/** Of one account. */
const MAX_DRAFTS_PER_PASS = 20

/** A server that does not answer keeps back the drafts of its own account alone. */
const busyAccounts = new Set<number>()

/** Uploads the drafts that the servers still lack. Leaves out accounts whose last pass is still going. */
export async function runDraftRetryPass(): Promise<void> {
  if (areDraftUploadsSuspended()) return
  pruneDraftAppendState()
  pruneOwedDraftsWithoutRow()
  noteDraftDebtChanged()
  const owed = selectDraftsOwedToServer().filter(pid => !isDraftHeldForMissingFiles(pid))
  await Promise.all([removeLeftoversOfDiscardedDrafts(), uploadByAccount(owed)])
}

/** The user asked, so a draft that still cannot go up is reported again. */
export async function retryAllDrafts(): Promise<{ synced: number; total: number }> {
  const pids = networkMonitor.isOnline ? selectDraftsOwedToServer() : []
  pids.forEach(forgetWhatHeldDraft)
  return uploadByAccount(pids)
}

async function uploadByAccount(owed: number[]): Promise<{ synced: number; total: number }> {
  const places = networkMonitor.isOnline ? readPlaces(owed) : []
  const passes = [...Map.groupBy(places, place => place.accountId)]
    .filter(([accountId]) => !busyAccounts.has(accountId))
    .map(([accountId, drafts]) => uploadInTurn(accountId, pidsOf(drafts).slice(0, MAX_DRAFTS_PER_PASS)))
  const results = (await Promise.all(passes)).flat()
  return { synced: results.filter(Boolean).length, total: results.length }
}

async function uploadInTurn(accountId: number, pids: number[]): Promise<boolean[]> {
  busyAccounts.add(accountId)
  const results: boolean[] = []
  try {
    for (const pid of pids) results.push(await scheduleDraftAppend(pid, { force: true }))
  } finally {
    busyAccounts.delete(accountId)
    noteDraftDebtChanged()
  }
  return results
}
