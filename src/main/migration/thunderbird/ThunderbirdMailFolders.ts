// Finds the folders whose mail lives on this computer only. No mail is read here.
import { readdirSync, statSync } from 'node:fs'
import { basename, isAbsolute, join } from 'node:path'
import { isDirectory, orElse, readBoundedText, statOf } from '../detection/fileProbes.ts'
import type { FolderLevel, FolderRole, MailFolderSource, ParsedMailFolder } from '../importModel.ts'
import { localLevelName } from '../mapping/RuleFolderTarget.ts'
import { orWarning } from '../readers/profileFiles.ts'
import type { ClientId } from '../shared/clients.ts'
import { getMailServers, type PrefRecord, type Prefs, pathFromProfile, prefText } from './PrefsJsParser.ts'

const MAX_DEPTH = 32
/** In the order of precedence: role, its folder flag, its file name at the top of a store. */
const ROLES: [FolderRole, number, string][] = [
  ['inbox', 0x1000, 'Inbox'],
  ['trash', 0x100, 'Trash'],
  ['junk', 0x40000000, 'Junk'],
  ['sent', 0x200, 'Sent'],
  ['drafts', 0x400, 'Drafts'],
  ['archive', 0x4000, 'Archives'],
]
/** The role of a folder that stands at the top of a store under this file name. */
export const roleOfFileName = (name: string) => ROLES.find(([, , fileName]) => name === fileName)?.[0]

const SAVED_SEARCH_OR_OUTBOX = 0x20 | 0x800
const OUTBOX_FILE_NAME = 'Unsent Messages'
const NO_FOLDER_SUFFIX = /(\.(msf|dat|html|json|rdf|sqlite|toc|log|lock|mozmsgs)|-wal|-journal)$/i

/** By the path of a folder's index file. */
type FolderCache = Map<string, Record<string, unknown>>

interface Store {
  fields: Pick<ParsedMailFolder, 'sourceClient' | 'storeId' | 'storeName' | 'storeKind'>
  dir: string
  isMaildir: boolean
  cache: FolderCache
  /** Tells of folders that are there and cannot be read: their mail would be missed only when the old files are gone. */
  warnings: string[]
}

export function findThunderbirdMailFolders(
  profilePath: string,
  prefs: Prefs,
  sourceClient: ClientId,
  warnings: string[],
) {
  const localId = prefText(prefs.get('mail.accountmanager.localfoldersserver'))
  const servers = [...getMailServers(prefs)].sort(([a], [b]) => Number(b === localId) - Number(a === localId))
  const cache = readFolderCache(profilePath)
  const walked = new Set<string>()
  const popAccounts: string[] = []
  const folders = servers.flatMap(([storeId, server]) => {
    const host = prefText(server.hostname)
    const isPop = server.type === 'pop3'
    if (!isPop && (server.type !== 'none' || host.toLowerCase() === 'smart mailboxes')) return []
    const storeName = prefText(server.name).trim() || host || storeId
    if (isPop) popAccounts.push(storeName)
    const dir = storeDirectory(profilePath, server)
    if (!dir || walked.has(pathKey(dir))) return []
    walked.add(pathKey(dir))
    const ownKind = !localId || storeId === localId ? 'local' : 'other'
    const store: Store = {
      fields: { sourceClient, storeId, storeName, storeKind: isPop ? 'pop' : ownKind },
      dir,
      isMaildir: prefText(server.storeContractID).includes('maildirstore'),
      cache: cacheOfStore(cache, dir),
      warnings,
    }
    return [...walk(store, '', [])]
  })
  return { folders, popAccounts }
}

function pathKey(path: string): string {
  const key = path.replaceAll('\\', '/').normalize('NFC')
  return process.platform === 'win32' ? key.toLowerCase() : key
}

function readFolderCache(profilePath: string): FolderCache {
  const json: unknown = orElse(() => JSON.parse(readBoundedText(join(profilePath, 'folderCache.json'))), {})
  const entries = Object.entries<Record<string, unknown>>(Object(json))
  return new Map(
    entries
      .filter(([, entry]) => entry && typeof entry === 'object')
      .map(([path, entry]) => [pathKey(path), entry]),
  )
}

/** A profile that was copied keeps the paths of its old place; those entries are found by the directory's name. */
function cacheOfStore(cache: FolderCache, dir: string): FolderCache {
  const here = `${pathKey(dir).replace(/\/+$/, '')}/`
  const marker = `/${pathKey(basename(dir))}/`
  const own: FolderCache = new Map()
  for (const [key, entry] of cache) {
    const moved = key.slice(key.indexOf(marker) + marker.length)
    if (key.startsWith(here)) own.set(key.slice(here.length), entry)
    else if (key.includes(marker) && !own.has(moved)) own.set(moved, entry)
  }
  return own
}

/** Where the server's data lies, which the user may have moved out of the profile. */
export function storeDirectory(profilePath: string, server: PrefRecord): string | undefined {
  const paths = [pathFromProfile(profilePath, server['directory-rel']), prefText(server.directory)]
  return paths.find(path => path && isAbsolute(path) && isDirectory(path))
}

/** Links are not followed, so the walk can neither circle nor leave the store. */
function* walk(store: Store, relative: string, above: FolderLevel[]): Generator<ParsedMailFolder> {
  if (above.length > MAX_DEPTH) return
  const { sources, parents } = foldersIn(store, relative)
  const siblings = [...new Set([...sources.keys(), ...parents])].sort().map(name => {
    const entry = store.cache.get(pathKey(`${relative}${name}.msf`))
    const flags = Number(entry?.flags) || 0
    const goesByName = !entry && above.length === 0
    const role = ROLES.find(([, flag, fileName]) => (goesByName ? name === fileName : flags & flag))?.[0]
    const cachedName = typeof entry?.folderName === 'string' ? entry.folderName.trim() : ''
    return { name, entry, flags, goesByName, level: { name: cachedName || name, ...(role && { role }) } }
  })
  const names = siblings.map(({ level }) => localLevelName(level).toLowerCase())
  for (const { name, entry, flags, goesByName, level } of siblings) {
    // "Archives" and a folder "Archive" of the user's own would become one.
    const isTaken = names.filter(other => other === localLevelName(level).toLowerCase()).length > 1
    const levels = [...above, isTaken ? { name: level.name } : level]
    const source = sources.get(name)
    if (source && !(flags & SAVED_SEARCH_OR_OUTBOX) && !(goesByName && name === OUTBOX_FILE_NAME)) {
      const size = measure(store, source, entry?.totalMsgs)
      if (size.bytes > 0)
        yield {
          ...store.fields,
          id: `${store.fields.storeId}/${relative}${name}`,
          levels,
          ...size,
          rawData: { source },
        }
    }
    if (parents.has(name)) yield* walk(store, `${relative}${name}.sbd/`, levels)
  }
}

function foldersIn({ dir: root, isMaildir, warnings }: Store, relative: string) {
  const dir = join(root, relative)
  const entries = orWarning(warnings, dir, () => readdirSync(dir, { withFileTypes: true })) ?? []
  const names = new Set(entries.map(({ name }) => name))
  const sources = new Map<string, MailFolderSource>()
  const parents = new Set<string>()
  for (const entry of entries.filter(({ name }) => !name.startsWith('.'))) {
    const { name } = entry
    const filePath = join(dir, name)
    if (entry.isDirectory() && isMaildir && isDirectory(join(filePath, 'cur')))
      sources.set(name, { format: 'maildir', filePath })
    else if (entry.isDirectory() && name.endsWith('.sbd')) parents.add(name.slice(0, -'.sbd'.length))
    else if (entry.isFile() && !isMaildir && (names.has(`${name}.msf`) || !NO_FOLDER_SUFFIX.test(name)))
      sources.set(name, { format: 'mbox', filePath })
  }
  return { sources, parents }
}

function measure(
  { warnings }: Store,
  { format, filePath }: MailFolderSource,
  cachedCount: unknown,
): { bytes: number; messages?: number } {
  if (format === 'mbox') {
    const isCount = Number.isInteger(cachedCount) && Number(cachedCount) >= 0
    const bytes = orWarning(warnings, filePath, () => statSync(filePath).size) ?? 0
    return { bytes, ...(isCount && { messages: Number(cachedCount) }) }
  }
  const files = orWarning(warnings, filePath, () => maildirFiles(filePath)) ?? []
  const sizes = files.flatMap(file => statOf(file)?.size ?? [])
  return { bytes: sizes.reduce((sum, size) => sum + size, 0), messages: sizes.length }
}

/** The mails of a maildir folder, by name. Throws when they cannot be listed. */
export function maildirFiles(folder: string): string[] {
  return readdirSync(join(folder, 'cur'), { withFileTypes: true })
    .filter(entry => entry.isFile() && !entry.name.startsWith('.'))
    .map(({ name }) => join(folder, 'cur', name))
    .sort()
}
