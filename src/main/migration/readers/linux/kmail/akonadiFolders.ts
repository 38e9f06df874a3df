// KMail's filters name folders by their number in the database of Akonadi, KDE's mail store.
import { homedir } from 'node:os'
import { dirname, isAbsolute, join } from 'node:path'
import { isSqliteFile, orElse } from '../../../detection/fileProbes.ts'
import { readCopiedDatabase } from '../../formats/foreignDatabase.ts'
import { readSettings, text } from './kconfig.ts'

const MAX_LEVELS = 64

interface Collection {
  id: number
  name: string
  parentId: number | null
  resource: string
}

/** `resource` is the account's. */
export type FolderLookup = (folderNumber: string) => { resource: string; levels: string[] } | undefined

/** Finds nothing when Akonadi uses a database server or its file cannot be read. */
export function kmailFolderLookup(profilePath: string): FolderLookup {
  const rows = orElse(() => readAkonadiCollections(akonadiDatabasePath(profilePath)), [])
  const byId = new Map(rows.map(row => [String(row.id), row]))
  return folderNumber => {
    const folder = byId.get(folderNumber)
    const levels: string[] = []
    // The collection without a parent stands for the account itself.
    for (
      let row = folder;
      row && row.parentId !== null && levels.length < MAX_LEVELS;
      row = byId.get(String(row.parentId))
    ) {
      levels.unshift(String(row.name))
    }
    return folder && { resource: folder.resource, levels }
  }
}

function akonadiDatabasePath(profilePath: string): string | undefined {
  const settings = readSettings(join(profilePath, 'akonadi', 'akonadiserverrc'))
  const driver = text(settings.get('%General'), 'Driver').toUpperCase()
  if (driver && !driver.startsWith('QSQLITE')) return undefined
  const usual = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'akonadi', 'akonadi.db')
  const sandboxed = join(dirname(profilePath), 'data', 'akonadi', 'akonadi.db')
  // The one beside the profile comes first: another installation gives the same numbers to other folders.
  const candidates = [
    text(settings.get('QSQLITE'), 'Name'),
    text(settings.get('QSQLITE3'), 'Name'),
    sandboxed,
    usual,
  ]
  return candidates.find(path => isAbsolute(path) && isSqliteFile(path))
}

/** From a copy: Akonadi runs all the time, with its latest changes in the write-ahead log. */
const readAkonadiCollections = (path: string | undefined): Collection[] =>
  path
    ? readCopiedDatabase(path, db =>
        db
          .prepare<[], Collection>(
            `SELECT collection.id, collection.name, collection.parentId, resource.name AS resource
             FROM CollectionTable collection JOIN ResourceTable resource ON resource.id = collection.resourceId`,
          )
          .all(),
      )
    : []
