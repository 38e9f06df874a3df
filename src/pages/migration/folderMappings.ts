import type { ListedFolder, MigrationFolderMapping } from '#main/migration/imap/imapModel.ts'

const INBOX = 'INBOX'
/** They show mails that lie in other folders too, and would copy each a second time. */
const COLLECTIONS = ['\\All', '\\Flagged', '\\Important']

/**
 * A folder with a role goes into the destination's folder of that role, with all that lies below it. Any other goes to
 * the same place of the tree.
 */
export function proposeMappings(
  sources: ListedFolder[],
  destinations: ListedFolder[],
): MigrationFolderMapping[] {
  const delimiter = destinations[0]?.delimiter ?? '/'
  const topOfSource = liesBelowInbox(sources) ? 1 : 0
  const topOfDestination = liesBelowInbox(destinations) ? INBOX + delimiter : ''
  const sameRole = new Map(
    sources.flatMap(({ path, specialUse }) => {
      const target = destinations.find(folder => specialUse && folder.specialUse === specialUse)
      return target ? [[path, target.path] as const] : []
    }),
  )
  function placeOf(levels: string[], separator: string): string {
    const path = levels.join(separator)
    if (path.toUpperCase() === INBOX) return INBOX
    const [parent, name] = [levels.slice(0, -1), levels.at(-1)!.replaceAll(delimiter, '-')]
    const isAtTop = parent.length <= topOfSource
    return sameRole.get(path) ?? (isAtTop ? topOfDestination : placeOf(parent, separator) + delimiter) + name
  }
  return sources.map(({ path, specialUse, messageCount, delimiter: separator }) => ({
    sourcePath: path,
    destinationPath: placeOf(path.split(separator), separator),
    enabled: !COLLECTIONS.includes(specialUse ?? ''),
    sourceMessageCount: messageCount,
    specialUse,
  }))
}

/** On some servers every folder does. There the first level is no part of the user's tree. */
function liesBelowInbox(folders: ListedFolder[]): boolean {
  const others = folders.filter(({ path }) => path.toUpperCase() !== INBOX)
  return others.length > 0 && others.every(({ path, delimiter }) => path.startsWith(INBOX + delimiter))
}
