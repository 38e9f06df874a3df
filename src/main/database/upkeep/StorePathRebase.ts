import { statSync } from 'node:fs'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import type { Connection } from '../connection.ts'
import { hasColumn } from '../schemaProbes.ts'
import {
  ATTACHMENT_CACHE_DIR_NAME,
  DRAFT_ATTACHMENTS_DIR_NAME,
  OUTBOX_ATTACHMENTS_DIR_NAME,
  PROFILE_IMAGES_DIR_NAME,
} from '../storeFolders.ts'

const PATH_COLUMNS = [
  { folder: ATTACHMENT_CACHE_DIR_NAME, table: 'attachments', column: 'cached_path' },
  { folder: DRAFT_ATTACHMENTS_DIR_NAME, table: 'attachments', column: 'filepath', flag: 'draft_local' },
  { folder: OUTBOX_ATTACHMENTS_DIR_NAME, table: 'attachments', column: 'filepath', flag: 'draft_local' },
  { folder: PROFILE_IMAGES_DIR_NAME, table: 'contacts', column: 'profile_image' },
]

/**
 * Rows hold absolute paths into the file stores. After a restore on another
 * computer, or when the profile was moved, each is pointed at the same file below
 * this profile's store, if it is there; other rows stay as they are. Runs before
 * anything seals or sweeps the stores. Returns the number of rows changed; throws,
 * with none changed, when they cannot be written.
 */
export function rebaseStorePaths(conn: Connection, userData: string): number {
  const updates = [...pathUpdates(conn, userData), ...outboxUpdates(conn, userData)]
  if (updates.length === 0) return 0
  conn
    .transaction(() => {
      for (const update of updates) update()
    })
    .immediate()
  return updates.length
}

function pathUpdates(conn: Connection, userData: string): (() => void)[] {
  return PATH_COLUMNS.flatMap(({ folder, table, column, flag }) => {
    if (!hasColumn(conn, table, column) || (flag && !hasColumn(conn, table, flag))) return []
    const root = join(userData, folder)
    const rows = conn
      .prepare(
        `SELECT id, ${column} AS path FROM ${table}
        WHERE ${column} <> '' AND substr(${column}, 1, length(@inside)) <> @inside ${flag ? `AND ${flag} = 1` : ''}`,
      )
      .all({ inside: root + sep }) as { id: number; path: string }[]
    const update = conn.prepare(`UPDATE ${table} SET ${column} = @path WHERE id = @id`)
    return rows.flatMap(({ id, path }) => {
      const rebased = rebasedStorePath(path, folder, root)
      return rebased ? [() => update.run({ id, path: rebased })] : []
    })
  })
}

function outboxUpdates(conn: Connection, userData: string): (() => void)[] {
  if (!hasColumn(conn, 'outbox', 'attachments_json')) return []
  const root = join(userData, OUTBOX_ATTACHMENTS_DIR_NAME)
  const rows = conn.prepare(`SELECT id, attachments_json FROM outbox WHERE attachments_json <> ''`).all() as {
    id: number
    attachments_json: unknown
  }[]
  const update = conn.prepare('UPDATE outbox SET attachments_json = @json WHERE id = @id')
  return rows.flatMap(({ id, attachments_json }) => {
    let isChanged = false
    const entries = parseRowJsonArray(attachments_json).map(entry => {
      const { path } = Object(entry) as { path?: unknown }
      const rebased = typeof path === 'string' && rebasedStorePath(path, OUTBOX_ATTACHMENTS_DIR_NAME, root)
      if (!rebased) return entry
      isChanged = true
      return { ...(entry as object), path: rebased }
    })
    return isChanged ? [() => update.run({ id, json: JSON.stringify(entries) })] : []
  })
}

const MAX_PARTS = 3

/**
 * The same file below this profile's store, or null when the path needs no change
 * or names no file there. Understands the paths of every system.
 */
function rebasedStorePath(path: string, folder: string, root: string): string | null {
  if (!path || isInside(root, path)) return null
  const parts = path.split(/[\\/]+/).filter(Boolean)
  const below = parts.slice(parts.lastIndexOf(folder) + 1)
  if (!parts.includes(folder) || below.length === 0 || below.length > MAX_PARTS) return null
  if (!below.every(isSafeSegment)) return null
  const candidate = join(root, ...below)
  try {
    return statSync(candidate).isFile() ? candidate : null
  } catch {
    return null
  }
}

function isInside(root: string, path: string): boolean {
  const way = relative(resolve(root), resolve(path))
  return way !== '' && !way.startsWith('..') && !isAbsolute(way)
}

function isSafeSegment(part: string): boolean {
  return part !== '.' && part !== '..' && !part.includes('\0') && Buffer.byteLength(part) <= 255
}
