import fs from 'node:fs'
import path from 'node:path'
import { candidateName } from '#main/foundation/uniqueFileName.ts'
import { entriesOf, removeQuietly } from './stores/storeFiles.ts'

/** Others can create a folder under any name too, or a link to somewhere else. `stats` must come from `lstat`. */
export function isOwnDirectory(stats: fs.Stats): boolean {
  return stats.isDirectory() && (!process.getuid || stats.uid === process.getuid())
}

/** On Windows the access list of the user's temporary folder does the protecting. */
export function isPrivateDir(folder: string): boolean {
  const stats = fs.lstatSync(folder, { throwIfNoEntry: false })
  return stats !== undefined && isOwnDirectory(stats) && (!process.getuid || (stats.mode & 0o077) === 0)
}

/** What programs put beside a file while they have it open. */
const WORKING_FILE = /^[.~]|~$|\.tmp$/i

/**
 * Each file gets a directory of its own, so it keeps its name and never replaces another. The directory is named after the
 * file's time, which tells it from what other programs save there. Returns its path.
 */
export async function writeFileInFreshDir(
  parent: string,
  name: string,
  data: string | Uint8Array,
): Promise<string> {
  if (['', '.', '..'].includes(name) || path.basename(name) !== name)
    throw new Error(`Unsafe temp file name: ${name}`)
  await fs.promises.mkdir(parent, { recursive: true, mode: 0o700 })
  const seconds = Math.floor(Date.now() / 1000)
  const folder = await fs.promises.mkdtemp(path.join(parent, `${seconds}-`))
  const file = path.join(folder, name)
  try {
    await fs.promises.writeFile(file, data, { flag: 'wx', mode: 0o600 })
    await fs.promises.utimes(file, seconds, seconds)
    return file
  } catch (error) {
    removeQuietly(folder)
    throw error
  }
}

/** Moves what other programs have saved in such a directory, or over its file. Returns how much that was. */
export function moveSavedFiles(folder: string, target: string): number {
  const written = Number.parseInt(path.basename(folder), 10) * 1000
  const saved = entriesOf(folder)
    .filter(({ name }) => !WORKING_FILE.test(name))
    .map(({ name }) => path.join(folder, name))
    .filter(entry => fs.statSync(entry).mtimeMs !== written)
  for (const entry of saved) {
    const { base } = path.parse(entry)
    let n = 0
    while (fs.existsSync(path.join(target, candidateName(base, n)))) n++
    const kept = path.join(target, candidateName(base, n))
    fs.cpSync(entry, kept, { recursive: true })
    // The copy was read-only.
    fs.chmodSync(kept, fs.statSync(kept).mode | 0o200)
    removeQuietly(entry)
  }
  return saved.length
}

/** Empties a folder as far as it can: Windows keeps a file that another program holds open. */
export function removeEntriesSync(
  folder: string,
  remove = removeQuietly,
): { removed: number; failed: number } {
  const entries = entriesOf(folder)
  const removed = entries.filter(({ name }) => remove(path.join(folder, name))).length
  return { removed, failed: entries.length - removed }
}
