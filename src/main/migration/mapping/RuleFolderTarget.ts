// How other programs name a folder, and which of ours that is.

import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { checkFolderName } from '#main/localCopy/folders/folderNames.ts'
import { orElse } from '../detection/fileProbes.ts'
import type { FolderLevel, ParsedMailFolder } from '../importModel.ts'
import { lookUp } from './ruleVocabulary.ts'

const RESERVED_NAME_SUFFIX = ' (Thunderbird)'
/**
 * The keys are compared with a row's special_use without its backslash, the lists with the folder
 * name in lower case.
 */
const ROLE_BY_NAME = {
  inbox: ['inbox'],
  sent: ['sent', 'sent items', 'sent mail', 'sent messages'],
  drafts: ['drafts'],
  trash: ['trash', 'deleted', 'deleted items', 'deleted messages'],
  junk: ['junk', 'spam', 'junk e-mail'],
  archive: ['archive'],
}
/**
 * An ampersand, base64 with a comma in place of the slash, and a closing hyphen. With nothing in
 * between, the chunk stands for the ampersand itself.
 */
const UTF7_CHUNK = /&([A-Za-z\d+,]*)-/g

type FolderRef = { segments: string[]; label: string } & (
  | { kind: 'server'; host: string; username: string }
  | { kind: 'local' | 'otherStore' | 'path' }
)

export interface FolderRow {
  path: string
  /**
   * Null means that the path is taken as a single level.
   */
  delimiter: string | null
  special_use: string | null
}

export function readRuleFolderRef(value: string): FolderRef | undefined {
  // A value without a scheme does not match, and is split at both kinds of slash: "Work\Old/2020"
  // gives Work, Old and 2020. In a URL the path is split first and decoded afterwards, so an
  // encoded slash stays within its level.
  const [, scheme, authority = '', path = ''] =
    /^([a-z][a-z\d+.-]*):\/\/([^/]*)(.*)$/is.exec(value.trim()) ?? []
  const levels = scheme
    ? path.split('/').map(percentDecoded)
    : value.split(/[/\\]/).map(level => level.trim())
  const segments = levels.filter(Boolean)
  if (segments.length === 0) return undefined
  const label = segments.join('/')
  // The last @ counts, as a user name may contain one itself. Without any, at is -1: the whole
  // authority is then the host and the user name is empty.
  const at = authority.lastIndexOf('@')
  const host = percentDecoded(authority.slice(at + 1)).replace(/:\d+$/, '')
  if (scheme?.toLowerCase() === 'imap' && host)
    return {
      kind: 'server',
      host,
      username: percentDecoded(authority.slice(0, Math.max(at, 0))),
      segments,
      label,
    }
  if (scheme?.toLowerCase() === 'mailbox' && host)
    return host.toLowerCase() === 'local folders'
      ? { kind: 'local', segments, label }
      : { kind: 'otherStore', segments, label: `${host}/${label}` }
  return { kind: 'path', segments, label: host ? `${host}/${label}` : label }
}

/** Other programs keep the server's modified UTF-7; our rows hold the decoded names. */
function levelCandidates(level: string): string[] {
  // An ampersand outside a chunk shows that the name is not encoded, so "R&D" stands alone. "R&-D"
  // gives both "R&-D" and "R&D", since a folder may bear either.
  if (level.replace(UTF7_CHUNK, '').includes('&')) return [level]
  // The bytes are big-endian UTF-16 and are swapped for Node's little-endian decoder. swap16
  // throws on an odd number of bytes, hence the orElse with the raw name.
  const decode = (_chunk: string, base64: string) =>
    base64 ? Buffer.from(base64.replaceAll(',', '/'), 'base64').swap16().toString('utf16le') : '&'
  return [level, orElse(() => level.replace(UTF7_CHUNK, decode), level)]
}

export function findRuleFolder(rows: FolderRow[], segments: string[]): FolderRow | undefined {
  const wanted = segments.map(levelCandidates)
  const matching = (key: (level: string, depth: number) => string) =>
    rows.filter(({ path, delimiter }) => {
      const levels = delimiter ? path.split(delimiter) : [path]
      return (
        levels.length === wanted.length &&
        levels.every((level, depth) => wanted[depth]!.some(name => key(name, depth) === key(level, depth)))
      )
    })
  const only = (found: FolderRow[]) => (found.length === 1 ? found[0] : undefined)
  // The exact spelling is tried first, with INBOX in any case at the top level. The second pass
  // ignores case but accepts only a single match: "WORK" finds nothing when both "Work" and "work"
  // exist, rather than picking one by chance.
  const found =
    matching((level, depth) => (depth === 0 && level.toUpperCase() === 'INBOX' ? 'INBOX' : level))[0] ??
    only(matching(level => level.toLowerCase()))
  if (found || segments.length !== 1) return found
  // A single level may be the server's whole path, or the name of a role.
  const role = lookUp(ROLE_BY_NAME, segments[0]!.toLowerCase())
  return (
    rows.find(({ path }) => wanted[0]!.includes(path)) ??
    only(rows.filter(row => role && row.special_use?.toLowerCase().replace(/^\\/, '') === role))
  )
}

export function accountDelimiter(rows: FolderRow[]): string {
  const groups = Map.groupBy(
    rows.filter(row => row.delimiter),
    row => row.delimiter,
  )
  // The delimiter of the most rows wins, and the slash stands in when no row has one.
  return [...groups].sort(([, a], [, b]) => b.length - a.length)[0]?.[0] ?? '/'
}

function localFolderLevelName(name: string): string {
  // A slash would split the name into two levels, so "a/b" becomes "a-b". A name of which nothing
  // remains becomes "-", so that no level is empty.
  const level =
    name
      .replace(/\p{Cc}+/gu, ' ')
      .replaceAll('/', '-')
      .trim() || '-'
  const check = checkFolderName(level, '/')
  return !check.ok && check.code.includes('reserved') ? level + RESERVED_NAME_SUFFIX : level
}

/**
 * A folder with a role takes the translated label of that role, and its own name is not used.
 */
export const localLevelName = ({ name, role }: FolderLevel) =>
  localFolderLevelName(role ? t(`settings.search.specialUseLabels.${role}`) : name)

export function mailFolderTargetLevels({
  levels,
  storeKind,
  storeName,
}: Pick<ParsedMailFolder, 'levels' | 'storeKind' | 'storeName'>): string[] {
  // Folders of other stores go below a level with the store's name, which keeps them apart from
  // local folders of the same name.
  return (storeKind === 'local' ? levels : [{ name: storeName }, ...levels]).map(localLevelName)
}
