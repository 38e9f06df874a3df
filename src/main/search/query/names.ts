import { db } from '#main/database/sqliteDatabase.ts'
import { foldCase } from '#main/foundation/foldCase.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { SearchCriteria } from './channels.ts'

/** The folders and tags that a search names, whole or by their beginning. */

const FOLDER_ROLES = ['inbox', 'sent', 'drafts', 'trash', 'archive', 'junk'] as const

/** Whatever quotes the name holds: the search field has none inside a value. */
const plain = (name: string) => foldCase(name.replaceAll('"', ''))

/** In English, or as the sidebar calls it in the user's language. */
export function folderRoleNamed(name: string): string | null {
  const wanted = plain(name)
  if (wanted === foldCase(t('mailList.marks.snoozed'))) return 'snoozed'
  const role = FOLDER_ROLES.find(role => [role, foldCase(labelOf(role))].includes(wanted))
  return role ?? (wanted === 'spam' ? 'junk' : null)
}

const labelOf = (role: (typeof FOLDER_ROLES)[number]) => t(`settings.search.specialUseLabels.${role}`)

/** For a name that is stored: the sidebar's names change with the app's language. */
export function lastingFolderName(typed: string): string {
  const name = wholeFolderName(typed) ?? typed
  const role = folderRoleNamed(name)
  const isNamesake = (folder: FolderNames) =>
    folder.special_use !== role && [folder.name, folder.path].some(one => plain(one) === plain(name))
  return !role || storedFolders().some(isNamesake) ? name : role
}

interface FolderNames {
  name: string
  path: string
  delimiter: string | null
  special_use: string | null
}

const storedFolders = () =>
  db.prepare<[], FolderNames>('SELECT name, path, delimiter, special_use FROM mailboxes').all()

/** The name that the user has typed, or begun where that leads to a single one. Null where nothing is called so. */
export function wholeFolderName(typed: string): string | null {
  if (folderRoleNamed(typed)) return typed
  const folders = storedFolders().map(({ name, path, delimiter, special_use }) => {
    const role = FOLDER_ROLES.find(role => role === special_use)
    // Everything in a folder has a path that begins with its name.
    const isPath = delimiter && typed.includes(delimiter)
    return { name: role ? labelOf(role) : name, others: isPath ? [path] : [name], path }
  })
  if (folders.some(({ path }) => plain(path) === plain(typed))) return typed
  return wholeName(typed, folders)
}

export function wholeTagName(typed: string): string | null {
  const tags = db.prepare<[], { name: string }>('SELECT name FROM tags').all()
  return wholeName(
    typed,
    tags.map(({ name }) => ({ name, others: [] })),
  )
}

function wholeName(typed: string, known: { name: string; others: string[] }[]): string | null {
  const begun = known.filter(({ name, others }) =>
    [name, ...others].some(one => plain(one).startsWith(plain(typed))),
  )
  if (begun.some(({ name, others }) => [name, ...others].some(one => plain(one) === plain(typed))))
    return typed
  return new Set(begun.map(({ name }) => plain(name))).size === 1 ? begun[0]!.name : null
}

/** What the search would have to be about, and is not there. */
export function unknownNameIn({ folderName, tagName }: SearchCriteria): { folder?: string; tag?: string } {
  return {
    ...(folderName && !wholeFolderName(folderName) && { folder: folderName }),
    ...(tagName && !wholeTagName(tagName) && { tag: tagName }),
  }
}
