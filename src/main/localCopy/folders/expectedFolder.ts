import { db } from '#main/database/sqliteDatabase.ts'
import type { MailboxRow } from '#main/folders/channels.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { findBySpecialUse, findFolder, saveListedFolder } from './MailboxDAO.ts'

const LAST_IN_FOLDER_LIST = 999

interface FolderRow {
  path: string
  delimiter: string | null
  server_confirmed: number | null
}

/**
 * A folder at the top of the account that it may not have yet, as its server would list it. Some servers keep every
 * folder below INBOX: stored under its bare name, it would stand beside the server's, with its mails doubled.
 */
export function expectedFolder(accountId: number, name: string) {
  const folders = db
    .prepare<[number], FolderRow>(
      'SELECT path, delimiter, server_confirmed FROM mailboxes WHERE mail_account_id = ? AND is_of_others = 0',
    )
    .all(accountId)
  const delimiter = folders.find(folder => folder.delimiter)?.delimiter ?? '/'
  const confirmed = folders.filter(
    folder => folder.server_confirmed === 1 && folder.path.toUpperCase() !== 'INBOX',
  )
  const isBelowInbox =
    confirmed.length > 0 && confirmed.every(folder => folder.path.startsWith(`INBOX${delimiter}`))
  const parents = isBelowInbox ? ['INBOX'] : []
  return { path: [...parents, name].join(delimiter), name, delimiter, parent_path: parents.join(), parents }
}

/** An account without such a folder gets one here at once; the first mail in it creates it on the server. */
export function ensureRoleFolder(accountId: number, role: 'trash' | 'drafts'): MailboxRow | undefined {
  const create = () => {
    const expected = expectedFolder(accountId, { trash: 'Trash', drafts: 'Drafts' }[role])
    const stored = findFolder(formatMailboxId(expected.path, accountId))
    const folder = stored ? Mailbox.fromDatabase(stored) : { ...expected, orderNumber: LAST_IN_FOLDER_LIST }
    saveListedFolder({ ...folder, specialUse: role }, accountId)
    broadcast('refresh-all-mail-data-from-db')
    return findBySpecialUse(accountId, role)
  }
  return findBySpecialUse(accountId, role) ?? guarded(`could not create a local ${role} folder:`, create)
}
