import type { ImapFlow } from 'imapflow'
import {
  type DeleteOutcome,
  deleteUidsChunkedOrThrow,
  moveAwayChunkedOrThrow,
} from '#main/connections/imapStoreOps.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { findBySpecialUse } from '../folders/MailboxDAO.ts'
import type { Folder } from '../mails/mailPlaces.ts'
import { deleteSource } from './FlaggedDeletionLedger.ts'

/**
 * Takes mails out of the selected folder whose copies are safe in another account or on this computer. What is deleted in a
 * folder of Gmail stays in All Mail, and would be back in the archive: only the trash takes a message whole.
 */
export async function deleteLeftBehind(
  client: ImapFlow,
  uids: readonly number[],
  { accountId, path }: Folder,
): Promise<DeleteOutcome> {
  const trash = isGmailAccount(accountId) ? findBySpecialUse(accountId, 'trash')?.path : undefined
  if (!trash || trash === path) return deleteUidsChunkedOrThrow(client, uids, deleteSource(accountId, path))
  await moveAwayChunkedOrThrow(client, uids, trash)
  return 'expunged'
}
