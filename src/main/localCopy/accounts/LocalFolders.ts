/*
 * Adds folders to the account of type 'local', one at a time or as a whole path.
 * ensureLocalMailboxPath hands each level to createLocalMailbox, which checks the name, the parent
 * and duplicates before it writes. Refusals come back as codes, while a database error is thrown.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { checkFolderName, type FolderNameRefusal } from '../folders/folderNames.ts'
import { createOrUpdateMailbox } from '../folders/MailboxDAO.ts'
import { createOrUpdate } from './MailAccountDAO.ts'

/** The account whose folders live on this computer only. It comes into being with its first folder. */

const LOCAL_STORAGE_ACCOUNT_NAME = 'Local Folders'
const DELIMITER = '/'

type Refusal = { ok: false; code: FolderNameRefusal | 'not-found' | 'already-exists' }

/** With several such accounts, which old databases may have, the oldest. */
function findLocalStorageAccount(): MailAccount | undefined {
  const row = db
    .prepare<[], object>("SELECT * FROM mail_accounts WHERE account_type = 'local' ORDER BY id LIMIT 1")
    .get()
  return row && MailAccount.fromDbRow(row)
}

function getOrCreateLocalStorageAccount(): MailAccount {
  return (
    findLocalStorageAccount() ??
    createOrUpdate({
      name: LOCAL_STORAGE_ACCOUNT_NAME,
      internal_name: LOCAL_STORAGE_ACCOUNT_NAME,
      email_address: '',
      hide_from_compose: 1,
      account_type: 'local',
    })
  )
}

/** Without a parent path the folder stands at the top. */
export function createLocalMailbox(
  rawName: unknown,
  parentPath = '',
): { ok: true; mailbox: Mailbox } | Refusal {
  const checked = checkFolderName(rawName, DELIMITER)
  if (!checked.ok) return checked
  const { name } = checked
  const existing = findLocalStorageAccount()
  // Without an account there can be no parent either, so this refusal leaves no empty account
  // behind.
  if (parentPath !== '' && !(existing && hasFolder(existing.id, parentPath))) {
    return { ok: false, code: 'not-found' }
  }
  const path = parentPath === '' ? name : parentPath + DELIMITER + name
  if (existing && hasFolder(existing.id, path)) return { ok: false, code: 'already-exists' }
  // Account and folder are written together: if saving the folder throws, an account made for it
  // is rolled back too.
  return db.transaction(() => {
    const { id } = getOrCreateLocalStorageAccount()
    // For the name "C" under "A/B" the path is "A/B/C" and the parents are ["A", "B"].
    const parents = parentPath === '' ? [] : parentPath.split(DELIMITER)
    const folder = new Mailbox(path, name, DELIMITER, [], [], '', 1, id, 0, 0, parentPath, parents, 0, null)
    return { ok: true, mailbox: createOrUpdateMailbox(folder, id) } as const
  })()
}

/** Creates what is missing of a folder tree, outermost level first; a refused level keeps those before it. */
export function ensureLocalMailboxPath(
  levels: readonly string[],
): { ok: true; accountId: number; path: string } | Refusal {
  let path = ''
  for (const level of levels) {
    // An existing level is no failure here. Its refusal carries no path, so the path is put
    // together from the trimmed level: with "Work" there, ["Work", "Bills"] creates only
    // "Work/Bills".
    const created = createLocalMailbox(level, path)
    if (created.ok) path = created.mailbox.path
    else if (created.code === 'already-exists')
      path = path === '' ? level.trim() : path + DELIMITER + level.trim()
    else return created
  }
  // An empty list of levels ends here, before an account would be created for it.
  if (path === '') return { ok: false, code: 'empty-name' }
  return { ok: true, accountId: getOrCreateLocalStorageAccount().id, path }
}

function hasFolder(accountId: number, path: string): boolean {
  const folder = db.prepare('SELECT 1 FROM mailboxes WHERE mail_account_id = ? AND path = ?')
  return folder.get(accountId, path) !== undefined
}
