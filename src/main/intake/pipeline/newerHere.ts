import type { ImapFlow } from 'imapflow'
import { protectedDraftPids } from '#main/compose/drafts/draftProtection.ts'
import { draftOwesServer } from '#main/compose/upload/DraftUploadDebt.ts'
import { isMailboxSelected, mailboxTakesFlagColorBits } from '#main/connections/imapMailbox.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { pidsWithPendingFlagActions } from '#main/localCopy/queue/PendingFlagActions.ts'
import { pidsWrittenSince } from '#main/localCopy/queue/UserFlagWrites.ts'
import type { FolderContext } from './prepareMailWrite.ts'

/** What of a row is newer than the fetched mail, or better than the server could keep it. */
export interface NewerHere {
  flags: boolean
  /** The folder can't hold the colour of a flag, so that the mail says nothing about it. */
  color: boolean
  /** A draft that is still to be uploaded, or the readable form of an encrypted one. */
  draftContent: boolean
}

export interface FetchedFrom extends FolderContext {
  client?: ImapFlow | undefined
  /** No mail was fetched before; flags that the user has written since are newer. */
  fetchedSince?: number
}

const NOTHING_NEWER: NewerHere = { flags: false, color: false, draftContent: false }

export function newerHere(
  pids: readonly number[],
  { mailAccount, mailbox, client, fetchedSince = performance.now() }: FetchedFrom,
): (pid: number) => NewerHere {
  if (pids.length === 0) return () => NOTHING_NEWER
  const flagged = pidsWithPendingFlagActions(db, mailAccount.id).union(pidsWrittenSince(fetchedSince))
  const protectedDrafts = protectedDraftPids(pids)
  const color = !folderCarriesFlagColors(client, mailbox.path)
  return pid => ({
    flags: flagged.has(pid),
    color,
    draftContent: draftOwesServer(pid) || protectedDrafts.has(pid),
  })
}

/** Whether the colour that the server's flags spell counts. Where it cannot be known, it does, as most folders keep colours. */
export function folderCarriesFlagColors(client: ImapFlow | undefined, path: string): boolean {
  return !client || !isMailboxSelected(client, path) || mailboxTakesFlagColorBits(client)
}
