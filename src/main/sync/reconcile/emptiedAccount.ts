import type { ImapFlow, ListResponse } from 'imapflow'
import { ownerOfFolder } from '#main/connections/namespaces.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { knownAllMailPath } from '#main/localCopy/folders/AllMailPath.ts'
import { countFolderRows } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { findAllForMailAccount } from '#main/localCopy/folders/MailboxDAO.ts'
import type { Attempt } from '../cycle/Attempt.ts'
import type { DeletionOrder } from './guardedDeletion.ts'
import { expectGoneMails } from './restoredMails.ts'

// A provider may empty a mailbox before it closes it, and so may a stranger or a program gone wrong. An account that loses
// nearly all of its mails at once counts as one whose server was put back: what nobody else has stays, in Local Folders.

const MANY_MAILS = 1_000
const NEARLY_ALL = 0.9

/** So many mails that one folder has lost may be the first of all: they stay until all folders have been compared. */
export const FLOOD = 100

/** Who empties a large trash or junk folder keeps the mails that he wants. What has gone within the hour made the account large. */
const WEIGH = `
  SELECT (SELECT count(*) FROM known_mails
      WHERE mail_account_id = @accountId AND has_left = 1 AND noted_at > (unixepoch() - 3600) * 1000) AS lately,
    count(*) AS total, ifnull(sum(
    m.pid IN (SELECT value FROM json_each(@pids)) OR folder.id IN (SELECT value FROM json_each(@vanished))), 0) AS gone
  FROM json_each(@folders) AS own CROSS JOIN mailboxes AS folder ON folder.id = own.value
  CROSS JOIN mails AS m ON m.mailbox_id = folder.id
  WHERE ifnull(folder.special_use, '') NOT IN ('trash', 'junk')`

/** To be called once all folders have been compared, before anything is deleted. */
export async function keepMailsOfEmptiedAccount(
  { mailAccount: { id: accountId }, client }: Attempt,
  gone: readonly DeletionOrder[],
  listed: readonly ListResponse[],
): Promise<void> {
  const isOwn = ({ path }: { path: string }) => ownerOfFolder(client, path) !== 'others'
  const folders = findAllForMailAccount(accountId).filter(isOwn)
  const paths = new Set(listed.map(({ path }) => path))
  const allMail = isGmailAccount(accountId) && knownAllMailPath(db, accountId)
  // The user may only have hidden All Mail from mail programs.
  const vanished = folders.filter(
    ({ path, server_confirmed }) => server_confirmed === 1 && !paths.has(path) && path !== allMail,
  )
  const pids = gone.flatMap(order => order.targets.map(({ pid }) => pid))
  const archive =
    allMail && paths.has(allMail) ? await lookAtArchive(client, accountId, allMail) : { left: 0, gone: 0 }
  if (pids.length + archive.gone < FLOOD && vanished.length === 0) return

  const idsOf = (some: typeof folders) => JSON.stringify(some.map(({ id }) => id))
  const lists = {
    accountId,
    pids: JSON.stringify(pids),
    vanished: idsOf(vanished),
    folders: idsOf(folders),
  }
  const weight = (await dbAsync.get<Record<'total' | 'gone' | 'lately', number>>(WEIGH, [lists]))!
  if (weight.total + weight.lately < MANY_MAILS) return
  const lost = weight.gone + archive.gone
  if (lost < Math.max(weight.total * NEARLY_ALL, FLOOD)) return
  // What has left the folders of a Gmail account may only have been archived.
  if (archive.left < lost * NEARLY_ALL) expectGoneMails(accountId)
}

/**
 * How many messages Gmail's All Mail still has, and how many archived mails it has lost at least. The sync does not look for
 * those.
 */
async function lookAtArchive(
  client: ImapFlow,
  accountId: number,
  path: string,
): Promise<Record<'left' | 'gone', number>> {
  const status = await client.status(path, { messages: true }).catch(() => false as const)
  const id = formatMailboxId(path, accountId)
  const left = status ? (status.messages ?? 0) : 0
  return { left, gone: status ? Math.max(0, (await countFolderRows([id])).get(id)!.all - left) : 0 }
}
