/*
 * Binds the flagged-deletion records to the app's database and bundles them with a folder, so that
 * the code deleting on a server can read and update them without knowing the database.
 */
import type { DeleteSource, FlaggedDeletionLedger } from '#main/connections/imapStoreOps.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isAllMail } from '../folders/AllMailPath.ts'
import {
  flaggedDeletionUids,
  forgetFlaggedDeletions,
  pruneFlaggedDeletions,
  recordFlaggedDeletions,
} from './FlaggedDeletions.ts'

const flaggedDeletionLedger: FlaggedDeletionLedger = {
  held: (...folder) => flaggedDeletionUids(db, ...folder),
  record: (...flagged) => recordFlaggedDeletions(db, ...flagged),
  forget: (...expunged) => forgetFlaggedDeletions(db, ...expunged),
  // The pruned uids are dropped here, as the ledger's callers get no result from it.
  prune: (...snapshot) => void pruneFlaggedDeletions(db, ...snapshot),
}

/** What every delete on a server takes; the folder is the one that the caller has locked. */
export function deleteSource(accountId: number, mailboxPath: string): DeleteSource {
  const place = { accountId, path: mailboxPath, ledger: flaggedDeletionLedger }
  return { ...place, isAllMail: isAllMail(accountId, mailboxPath) }
}
