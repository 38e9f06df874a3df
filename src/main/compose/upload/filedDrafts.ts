import { draftOwesServer, noteDraftUploadTarget } from './DraftUploadDebt.ts'
import { noteDraftDebtChanged } from './owedDrafts.ts'
import { scheduleDraftAppend } from './uploadGate.ts'
import { uploadsEnded } from './uploadState.ts'

/**
 * Before a move: the server would move an older text, and the upload then bring the draft back. What cannot go up now
 * goes up later where its row lies, unless a window saves the draft again.
 */
export async function bringDraftsUp(pids: readonly number[]): Promise<void> {
  const owed = pids.filter(draftOwesServer)
  if (owed.length === 0) return
  for (const pid of owed) {
    await uploadsEnded(pid)
    if (draftOwesServer(pid)) await scheduleDraftAppend(pid, { force: true })
  }
  const left = owed.filter(draftOwesServer)
  for (const pid of left) noteDraftUploadTarget(pid, 0)
  if (left.length > 0) noteDraftDebtChanged()
}
