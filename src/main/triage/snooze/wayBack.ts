import type { ImapFlow } from 'imapflow'
import { mayInsertIntoSelected } from '#main/connections/folderRights.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { inFolder, withInteractiveClient } from '#main/localCopy/folders/serverFolders.ts'
import { byFolder, type Folder, mailboxIdOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { explainRefusal, readOnlyFolderError } from '#main/queue/refusalNotice.ts'

/**
 * Those that lie in a shared folder which takes no mail from the user: snoozed, they would be lost to everybody else.
 * Tells the user why they stay. A server that does not answer forbids nothing.
 */
export async function mailsWithoutWayBack(pids: readonly number[]): Promise<Set<number>> {
  const found = new Set<number>()
  if (!networkMonitor.isOnline) return found
  for (const { folder, mails } of byFolder(readPlaces(pids))) {
    if (!findFolder(mailboxIdOf(folder))?.is_of_others || (await mayPutBack(folder))) continue
    for (const { pid } of mails) found.add(pid)
    explainRefusal(folder.accountId, readOnlyFolderError())
  }
  return found
}

function mayPutBack({ accountId, path }: Folder): Promise<boolean> {
  const ask = (client: ImapFlow) => inFolder(client, path, [], () => mayInsertIntoSelected(client))
  const failure = '[Snooze] the rights of a shared folder could not be read:'
  return guarded(failure, () => withInteractiveClient(accountId, ask, () => true), true)
}
