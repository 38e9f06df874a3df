import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Connection } from '#main/database/connection.ts'
import { hasColumn } from '#main/database/schemaProbes.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  hasSealedName,
  type OutgoingRoots,
  outboxAttachmentList,
  outgoingStoreRootsIn,
  readOutgoingFile,
  type SealedKind,
  safeStoredFileName,
  writeSealedFile,
} from './OutgoingFiles.ts'
import {
  commitRewrite,
  entriesOf,
  forEachWithProgress,
  isInsideDir,
  type OnProgress,
  type RewriteKeys,
  removeDirIfEmpty,
  removeUnnamed,
  writeAtomically,
} from './storeFiles.ts'

// Rewrites and sweeps the stores of outgoing mail, while nothing else uses them. The connection is an argument,
// and its schema may be an older one.

/** One place where a row names a file. */
interface NamedFile {
  file: string
  root: string
  kind: SealedKind
  plainName: string
  pointAt(file: string): void
}

function namedFiles(conn: Connection, [drafts, outbox, sent]: OutgoingRoots) {
  const named: NamedFile[] = []
  let isOutboxComplete = true
  function rowsOf<Value>(table: string, column: string, filename = 'NULL') {
    if (!hasColumn(conn, table, column)) return []
    const sql = `SELECT id, ${column} AS value, ${filename} AS filename FROM ${table} WHERE ${column} != ''`
    return (conn.prepare(sql).all() as { id: number; value: Value; filename: string | null }[]).map(row => ({
      ...row,
      set: (value: string) =>
        conn.prepare(`UPDATE ${table} SET ${column} = @value WHERE id = @id`).run({ id: row.id, value }),
    }))
  }

  for (const { value, filename, set } of rowsOf<string>('attachments', 'filepath', 'filename')) {
    named.push({
      file: value,
      // A mail that is taken back while the disk is full leaves its files there.
      root: isInsideDir(outbox, value) ? outbox : drafts,
      kind: 'zvseal',
      plainName: safeStoredFileName(filename, 0),
      pointAt: set,
    })
  }
  for (const { value, set } of rowsOf('outbox', 'attachments_json')) {
    const list = outboxAttachmentList(value)
    if (!list) isOutboxComplete = false
    for (const [index, entry] of list?.entries() ?? []) {
      if (typeof entry?.path !== 'string') continue
      const pointAt = (file: string) => {
        entry.path = file
        set(JSON.stringify(list))
      }
      named.push({
        file: entry.path,
        root: outbox,
        kind: 'zvseal',
        plainName: safeStoredFileName(entry.filename, index),
        pointAt,
      })
    }
  }
  for (const { value, set } of rowsOf<string>('pending_sent_copies', 'raw_file')) {
    const pointAt = (file: string) => set(path.basename(file))
    named.push({
      file: path.join(sent, value),
      root: sent,
      kind: 'zvsent',
      plainName: `${randomUUID()}.eml`,
      pointAt,
    })
  }
  return { named, isOutboxComplete }
}

/** The stored files that are not yet in the wanted form, with every place that names one of them. */
function planRewrite(conn: Connection, roots: OutgoingRoots, towardSealed: boolean): NamedFile[] {
  const { named } = namedFiles(conn, roots)
  const due = named.filter(
    ({ root, file }) =>
      isInsideDir(root, file) && hasSealedName(file) !== towardSealed && fs.existsSync(file),
  )
  const files = new Set(due.map(({ file }) => path.resolve(file)))
  return named.filter(({ file }) => files.has(path.resolve(file)))
}

export function countOutgoingFilesToSeal(conn: Connection, userData: string): number {
  return planRewrite(conn, outgoingStoreRootsIn(userData), true).length
}

/** Brings the stores into the form of `writeKey`. The caller removes the `replaced` files afterwards. */
export async function rewriteOutgoingStores(
  conn: Connection,
  userData: string,
  { readKey, writeKey }: RewriteKeys,
  onProgress?: OnProgress,
) {
  const roots = outgoingStoreRootsIn(userData)
  const jobs = planRewrite(conn, roots, writeKey !== null)
  /** Old path to new path; null for a file that could not be rewritten. */
  const outcomes = new Map<string, string | null>()

  await forEachWithProgress(jobs, onProgress, ({ file, kind, plainName }) => {
    if (outcomes.has(path.resolve(file))) return
    const rewrite = () => {
      const bytes = readOutgoingFile(roots, file, readKey)
      if (writeKey) return writeSealedFile(path.dirname(file), writeKey, bytes, kind)
      const target = freePlainPath(path.dirname(file), plainName)
      writeAtomically(target, bytes, true)
      return target
    }
    outcomes.set(
      path.resolve(file),
      guarded('[OutgoingFiles] could not rewrite a stored file:', rewrite, null),
    )
  })

  const replaced = [...outcomes.keys()].filter(file => outcomes.get(file))
  commitRewrite(
    conn,
    replaced.map(file => outcomes.get(file)!),
    () => {
      for (const { file, pointAt } of jobs) {
        const target = outcomes.get(path.resolve(file))
        if (target) pointAt(target)
      }
    },
  )
  return { rewritten: replaced.length, failed: outcomes.size - replaced.length, replaced }
}

function freePlainPath(folder: string, plainName: string): string {
  const { name, ext } = path.parse(plainName)
  let file = path.join(folder, plainName)
  for (let n = 2; fs.existsSync(file); n++) file = path.join(folder, `${name} (${n})${ext}`)
  return file
}

/** Removes the files that no row names. Only at start: a running app writes a file before the row that names it. */
export function sweepUnreferencedOutgoingFiles(conn: Connection, userData: string): number {
  const roots = outgoingStoreRootsIn(userData)
  const [drafts, outbox, sent] = roots
  const { named, isOutboxComplete } = namedFiles(conn, roots)

  function sweepStore(root: string, depth: number): number {
    // Only the part below the store counts: the rows of a moved profile may still carry its old location.
    const kept = named.flatMap(({ file }) => {
      const segments = file.split(/[\\/]+/)
      const start = segments.lastIndexOf(path.basename(root))
      return start < 0 ? [] : [path.join(root, ...segments.slice(start + 1))]
    })
    return sweepFolder(root, depth, new Set(kept))
  }
  return sweepStore(drafts, 2) + (isOutboxComplete ? sweepStore(outbox, 2) : 0) + sweepStore(sent, 0)
}

function sweepFolder(folder: string, depth: number, kept: ReadonlySet<string>): number {
  let removed = 0
  for (const entry of entriesOf(folder)) {
    const entryPath = path.join(folder, entry.name)
    if (entry.isDirectory()) {
      if (depth > 0) removed += sweepFolder(entryPath, depth - 1, kept)
      removeDirIfEmpty(entryPath)
    } else if (!kept.has(entryPath) && removeUnnamed(entryPath)) {
      removed++
    }
  }
  return removed
}
