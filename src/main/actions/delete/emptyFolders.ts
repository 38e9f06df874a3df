/*
 * Empties one Trash or Junk folder, or all that the combined folder shows, and returns an outcome
 * and a count for each folder. Both exported functions choose their folders through the same role
 * check, so what the user is asked about and what then goes are selected alike. Folders are
 * grouped by account: accounts run side by side, the folders within one account in turn. The
 * deletion itself is left to deleteMails, and the windows are told once at the end.
 */
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { MailboxRow } from '#main/folders/channels.ts'
import { guarded } from '#main/foundation/failures.ts'
import { accountNameOf } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findFolder, folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { moveItemsOf, pidsOf, readPlaces, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { emitFoldersEmptied } from '#main/search/lists/mailEvents.ts'
import { GROUPED_ROLE_MAILBOXES_SQL } from '#main/search/lists/virtualMailboxes.ts'
import type { EmptiedFolder, EmptyFolderRole } from '../channels.ts'
import { isEmptyFolderRole } from '../shared/emptySpecialFolder.ts'
import { deleteMails } from './deleteMails.ts'

type Target = Pick<MailboxRow, 'id' | 'mail_account_id' | 'path'>
type Mail = { pid: number; uid: number }

/**
 * Run once for the question and once more for the deletion, so the two lists can differ. The
 * agreed pids bridge that gap.
 */
const MAILS = 'SELECT pid, uid FROM mails WHERE mailbox_id = ?'

/** What the user agrees to lose by emptying these folders now. */
export function pidsInSpecialFolders(role: EmptyFolderRole, mailboxId?: string | null): number[] {
  return emptyTargets(role, mailboxId).flatMap(({ id }) => pidsOf(prepared<Mail>(db, MAILS).all(id)))
}

/**
 * Deletes the mails of one Trash or Junk folder, or of all those that the combined folder shows. Throws, before any mail
 * is touched, for anything else. With `agreedPids` only these go: others may have come while the user was asked.
 */
export async function emptySpecialFolders(
  role: EmptyFolderRole,
  mailboxId?: string | null,
  agreedPids?: readonly number[],
): Promise<{ results: EmptiedFolder[] }> {
  const byAccount = Map.groupBy(emptyTargets(role, mailboxId), folder => folder.mail_account_id)
  // The accounts side by side, so that a slow server delays no other.
  const agreed = agreedPids && new Set(agreedPids)
  // A throw while one folder is emptied becomes a "failed" result in emptyInTurn, so it does not
  // reject Promise.all and hide what the other accounts achieved.
  const emptying = Array.from(byAccount.values(), folders => emptyInTurn(folders, agreed))
  const results = (await Promise.all(emptying)).flat()
  // A folder whose deletion ended in another outcome than "emptied" still reports its count, so
  // the windows reload for it as well.
  if (results.some(folder => folder.count > 0)) {
    broadcast('refresh-all-mail-data-from-db', { reloadMailList: true })
    broadcast('sidebar-counts-changed')
  }
  return { results }
}

function emptyTargets(role: EmptyFolderRole, mailboxId?: string | null): Target[] {
  // The type is gone at run time, so any other role has to be stopped here, before its folders are
  // looked up.
  if (!isEmptyFolderRole(role))
    throw new Error(`emptySpecialFolders: not a folder role that can be emptied: ${role}`)
  if (!mailboxId) return db.prepare<object, Target>(GROUPED_ROLE_MAILBOXES_SQL).all({ role })
  const folder = findFolder(mailboxId)
  if (!folder || folderRoleOf(folder.special_use) !== role)
    throw new Error(`emptySpecialFolders: ${mailboxId} is not a ${role} folder`)
  return [folder]
}

async function emptyInTurn(folders: Target[], agreed?: ReadonlySet<number>): Promise<EmptiedFolder[]> {
  const results: EmptiedFolder[] = []
  for (const folder of folders) {
    const { id: mailboxId, mail_account_id: accountId } = folder
    const failed = { outcome: 'failed', count: 0 } as const
    const result = await guarded(
      `emptySpecialFolders: emptying ${mailboxId} failed`,
      () => emptyFolder(folder, agreed),
      failed,
    )
    results.push({ accountId, accountName: accountNameOf(accountId), mailboxId, ...result })
  }
  return results
}

async function emptyFolder(
  { id, mail_account_id: accountId, path }: Target,
  agreed?: ReadonlySet<number>,
): Promise<Pick<EmptiedFolder, 'outcome' | 'count'>> {
  if (networkMonitor.isOnline && isSignInPaused(accountId)) return { outcome: 'sign-in', count: 0 }
  // Without an agreed set every mail goes; an empty set lets none go. With mails 1, 2 and 3 in the
  // folder and 1 and 2 agreed, mail 3 stays and the count is 2.
  const mails = prepared<Mail>(db, MAILS)
    .all(id)
    .filter(({ pid }) => !agreed || agreed.has(pid))
  const count = mails.length
  if (count === 0) return { outcome: 'emptied', count }
  const items = moveItemsOf(pidsOf(mails), uidsOf(mails), accountId, path)
  const outcome = await deleteMails(items, { suppressDeletedEvent: true })
  // What the user moves out meanwhile is not deleted, and no failure.
  const isEmptied = outcome === 'deleted' || readPlaces(pidsOf(mails)).every(mail => mail.mailboxId !== id)
  if (!isEmptied) return { outcome, count }
  emitFoldersEmptied([id])
  return { outcome: 'emptied', count }
}
