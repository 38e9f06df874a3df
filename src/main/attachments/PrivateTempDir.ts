import fs from 'node:fs'
import path from 'node:path'
import { entriesOf, removeQuietly } from './stores/storeFiles.ts'

/** Others can create a folder under any name too, or a link to somewhere else. `stats` must come from `lstat`. */
export function isOwnDirectory(stats: fs.Stats): boolean {
  return stats.isDirectory() && (!process.getuid || stats.uid === process.getuid())
}

/** On Windows the access list of the user's temporary folder does the protecting. */
export function isPrivateDir(folder: string): boolean {
  try {
    const stats = fs.lstatSync(folder)
    return isOwnDirectory(stats) && (!process.getuid || (stats.mode & 0o077) === 0)
  } catch {
    return false
  }
}

export function createPrivateDir(base: string, prefix: string): string {
  fs.mkdirSync(base, { recursive: true })
  return fs.mkdtempSync(path.join(base, prefix))
}

/** Each file gets a directory of its own, so it keeps its name and never replaces another. Returns its path. */
export async function writeFileInFreshDir(
  parent: string,
  name: string,
  data: string | Uint8Array,
): Promise<string> {
  if (['', '.', '..'].includes(name) || path.basename(name) !== name)
    throw new Error(`Unsafe temp file name: ${name}`)
  await fs.promises.mkdir(parent, { recursive: true, mode: 0o700 })
  const folder = await fs.promises.mkdtemp(path.join(parent, 'f'))
  const file = path.join(folder, name)
  try {
    await fs.promises.writeFile(file, data, { flag: 'wx', mode: 0o600 })
    return file
  } catch (error) {
    removeQuietly(folder)
    throw error
  }
}

/** Empties a folder as far as it can: Windows keeps a file that another program holds open. */
export function removeEntriesSync(folder: string): { removed: number; failed: number } {
  const entries = entriesOf(folder)
  const removed = entries.filter(({ name }) => removeQuietly(path.join(folder, name))).length
  return { removed, failed: entries.length - removed }
}
