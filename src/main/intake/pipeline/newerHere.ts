import { protectedDraftPids } from '#main/compose/drafts/draftProtection.ts'
import { draftOwesServer } from '#main/compose/upload/DraftUploadDebt.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { pidsWithPendingFlagActions } from '#main/localCopy/queue/PendingFlagActions.ts'
import { pidsWrittenSince } from '#main/localCopy/queue/UserFlagWrites.ts'

/** What of a row is newer than the fetched mail, or better than the server could keep it. */
export interface NewerHere {
  flags: boolean
  /** The folder can't hold the colour of a flag, so that the mail says nothing about it. */
  color: boolean
  /** A draft that is still to be uploaded, or the readable form of an encrypted one. */
  draftContent: boolean
}

export interface FetchedFrom {
  /** True when absent. */
  folderTakesColorBits?: boolean
  /** No mail was fetched before. */
  fetchedSince?: number
}

const NOTHING_NEWER: NewerHere = { flags: false, color: false, draftContent: false }

export function newerHere(
  accountId: number,
  pids: readonly number[],
  { folderTakesColorBits = true, fetchedSince = performance.now() }: FetchedFrom,
): (pid: number) => NewerHere {
  if (pids.length === 0) return () => NOTHING_NEWER
  const flagged = pidsWithPendingFlagActions(db, accountId).union(pidsWrittenSince(fetchedSince))
  const protectedDrafts = protectedDraftPids(pids)
  return pid => ({
    flags: flagged.has(pid),
    color: !folderTakesColorBits,
    draftContent: draftOwesServer(pid) || protectedDrafts.has(pid),
  })
}
