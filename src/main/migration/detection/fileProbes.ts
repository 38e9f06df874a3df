// Looks into other programs' folders. Nothing here writes, and only `readBoundedText` throws.
import {
  closeSync,
  constants,
  existsSync,
  fstatSync,
  openSync,
  readdirSync,
  readSync,
  type Stats,
  statSync,
} from 'node:fs'
import { join } from 'node:path'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'

const MAX_TEXT_BYTES = 32 * 1024 * 1024
const SQLITE_MAGIC = 'SQLite format 3'

export const isRefusal = (error: unknown) => ['EPERM', 'EACCES'].includes(Object(error).code)

/** Follows links; nothing when the path cannot be examined. */
export function statOf(path: string): Stats | undefined {
  return orElse(() => statSync(path), undefined)
}

export const isDirectory = (path: string) => statOf(path)?.isDirectory() ?? false

export function listDirectory(folder: string): string[] | 'denied' {
  try {
    return readdirSync(folder)
  } catch (error) {
    return isRefusal(error) ? 'denied' : []
  }
}

/** For a caller to whom a refusal is the same as an empty folder. */
export const namesIn = (folder: string): string[] => orElse(() => readdirSync(folder), [])

/** Apple Mail's subfolder "V<number>" with the highest number. Throws when the folder cannot be listed. */
export function newestVersionFolder(mailFolder: string): string | undefined {
  if (!existsSync(mailFolder)) return undefined
  const [newest] = readdirSync(mailFolder)
    .filter(name => /^V\d+$/.test(name))
    .sort((a, b) => Number(b.slice(1)) - Number(a.slice(1)))
  return newest && join(mailFolder, newest)
}

/** Throws for anything but a regular file within the limit. */
export const readBoundedText = (file: string) => readBoundedFileSync(file, MAX_TEXT_BYTES).toString()

/** Empty for a file that cannot be read. */
export const textOf = (file: string) => orElse(() => readBoundedText(file), '')

export function probeFileAccess(file: string): 'readable' | 'denied' | 'missing' {
  try {
    return withFile(file, () => 'readable')
  } catch (error) {
    return isRefusal(error) ? 'denied' : 'missing'
  }
}

export function isSqliteFile(file: string): boolean {
  const head = Buffer.alloc(SQLITE_MAGIC.length)
  orElse(() => withFile(file, descriptor => readSync(descriptor, head)), 0)
  return head.toString('latin1') === SQLITE_MAGIC
}

/** Opens without blocking: a named pipe in a file's place would otherwise hold the app for good. */
function withFile<const T>(file: string, use: (descriptor: number) => T): T {
  const descriptor = openSync(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    if (!fstatSync(descriptor).isFile()) throw new Error(`${file} is not a regular file`)
    return use(descriptor)
  } finally {
    closeSync(descriptor)
  }
}

export function orElse<T, Fallback>(probe: () => T, fallback: Fallback): T | Fallback {
  try {
    return probe()
  } catch {
    return fallback
  }
}
