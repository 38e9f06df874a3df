import type { ListedFolders, MigrationFolderMapping } from '#main/migration/imap/imapModel.ts'

const INBOX = 'INBOX'
/** They show mails that lie in other folders too, and would copy each a second time. */
const COLLECTIONS = ['\\All', '\\Flagged', '\\Important']

/**
 * A folder with a role goes into the destination's folder of that role, with all that lies below it. Any other goes to
 * the same place of the tree. A later run must get the same paths: by them it knows what was copied.
 */
export function proposeMappings(source: ListedFolders, destination: ListedFolders): MigrationFolderMapping[] {
  const delimiter = destination.folders[0]?.delimiter ?? '/'
  const sameRole = new Map(
    source.folders.flatMap(({ path, specialUse }) => {
      const target = destination.folders.find(folder => specialUse && folder.specialUse === specialUse)
      return target ? [[path, target.path] as const] : []
    }),
  )
  function placeOf(path: string, separator: string): string {
    if (path.toUpperCase() === INBOX) return INBOX
    const nameAt = path.lastIndexOf(separator) + 1
    const isAtTop = nameAt === 0 || path.slice(0, nameAt) === source.prefix
    const parent = () => placeOf(path.slice(0, nameAt - separator.length), separator) + delimiter
    return (
      sameRole.get(path) ??
      (isAtTop ? destination.prefix : parent()) + path.slice(nameAt).replaceAll(delimiter, '-')
    )
  }
  return source.folders.map(({ path, specialUse, messageCount, delimiter: separator }) => ({
    sourcePath: path,
    destinationPath: placeOf(path, separator),
    enabled: !COLLECTIONS.includes(specialUse ?? ''),
    sourceMessageCount: messageCount,
    specialUse,
  }))
}
