import { networkMonitor } from '#main/sync/NetworkMonitor.ts'
import { removeLeftoversOfDiscardedDrafts } from './discardedDrafts.ts'
import { clearDraftAttachmentMissing, isDraftHeldForMissingFiles } from './draftMessage.ts'
import { noteDraftDebtChanged, pruneOwedDraftsWithoutRow, selectDraftsOwedToServer } from './owedDrafts.ts'
import { scheduleDraftAppend } from './uploadGate.ts'
import { areDraftUploadsSuspended, pruneDraftAppendState } from './uploadState.ts'

const MAX_DRAFTS_PER_PASS = 20

let isPassRunning = false

/** Uploads the drafts that the server still lacks. */
export async function runDraftRetryPass(): Promise<void> {
  if (isPassRunning || areDraftUploadsSuspended()) return
  isPassRunning = true
  try {
    pruneDraftAppendState()
    pruneOwedDraftsWithoutRow()
    await removeLeftoversOfDiscardedDrafts()
    await uploadInTurn(selectDraftsOwedToServer().filter(pid => !isDraftHeldForMissingFiles(pid)))
  } finally {
    isPassRunning = false
  }
}

/** The user asked, so a file that is still missing is reported again. */
export async function retryAllDrafts(): Promise<{ synced: number; total: number }> {
  const pids = networkMonitor.isOnline ? selectDraftsOwedToServer() : []
  pids.forEach(clearDraftAttachmentMissing)
  return uploadInTurn(pids)
}

/** The offline queue's `append_draft`. It uploads what the row holds now, to the account of its last save. */
export function replayQueuedDraftAppend(pid: number): Promise<boolean> {
  return scheduleDraftAppend(pid, { force: true, skipEnqueue: true })
}

async function uploadInTurn(owed: number[]): Promise<{ synced: number; total: number }> {
  const pids = networkMonitor.isOnline ? owed.slice(0, MAX_DRAFTS_PER_PASS) : []
  let synced = 0
  for (const pid of pids) if (await scheduleDraftAppend(pid, { force: true })) synced++
  noteDraftDebtChanged()
  return { synced, total: pids.length }
}
