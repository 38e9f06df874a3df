import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { mayBelongToLostDatabase } from '#main/database/encryption/localDataReset.ts'
import { guarded } from '#main/foundation/failures.ts'
import { moveFileSync } from '#main/foundation/moveFile.ts'

/**
 * While a message and its Sent copy are compiled, nobody may delete the files that go into
 * them. A deletion is only put off: it waits for the release, or for the next sweep.
 */

const holds = new Set<{ paths: string[]; released: Promise<void> }>()

export function holdSentCopySources(
  files: readonly (string | null | undefined)[],
  done: Promise<unknown>,
): void {
  const paths = files.flatMap(file => (file ? path.resolve(file) : []))
  if (paths.length === 0) return
  const released = Promise.allSettled([done]).then(() => void holds.delete(hold))
  const hold = { paths, released }
  holds.add(hold)
}

/** A folder counts as held when a held file lies in it. */
export function isSentCopySourceHeld(target: string): boolean {
  return holdsOn([target]).length > 0
}

export async function whenSentCopySourcesReleased(targets: readonly string[]): Promise<void> {
  for (let waiting = holdsOn(targets); waiting.length > 0; waiting = holdsOn(targets))
    await Promise.all(waiting.map(hold => hold.released))
}

/** At once when nothing in it is held. Never throws. */
export function removeFolderWhenReleased(folder: string, logText: string): void {
  const remove = () => guarded(logText, () => removeFolder(folder, logText))
  if (isSentCopySourceHeld(folder)) void whenSentCopySourcesReleased([folder]).then(remove)
  else remove()
}

/** Hundreds of files take the disk a while. Under another name, the next owner of the folder's id is safe from that. */
function removeFolder(folder: string, logText: string): void {
  if (!fs.existsSync(folder)) return
  const doomed = path.join(path.dirname(folder), `0-${randomUUID()}`)
  moveFileSync(folder, doomed)
  void guarded(logText, () => fs.promises.rm(doomed, { recursive: true, force: true }))
}

/** Sweeps a store whose folders are named by ids; returns how many went. Never throws. */
export function cleanUpOrphans(label: string, root: string, isInUse: (id: number) => boolean): number {
  const removed = guarded(`[${label}] Orphan cleanup failed:`, () => removeOrphanedFolders(root, isInUse), 0)
  if (removed > 0) console.log(`[${label}] Removed ${removed} orphaned attachment folder(s)`)
  return removed
}

function removeOrphanedFolders(root: string, isInUse: (id: number) => boolean): number {
  if (!fs.existsSync(root)) return 0
  let removed = 0
  for (const entry of fs.readdirSync(root, { withFileTypes: true })) {
    const folder = path.join(root, entry.name)
    if (!entry.isDirectory() || !/^\d/.test(entry.name)) continue
    // Under the id 0, this run of the app copies long files or removes others.
    const id = Number.parseInt(entry.name, 10)
    const changedAt = fs.statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (id > 0 ? isInUse(id) : changedAt >= performance.timeOrigin) continue
    if (isSentCopySourceHeld(folder) || mayBelongToLostDatabase(folder)) continue
    try {
      fs.rmSync(folder, { recursive: true })
      removed++
    } catch {
      // The next sweep tries again.
    }
  }
  return removed
}

function holdsOn(targets: readonly string[]) {
  const roots = targets.map(target => path.resolve(target))
  const isCovered = (held: string) => roots.some(root => held === root || held.startsWith(root + path.sep))
  return [...holds].filter(hold => hold.paths.some(isCovered))
}
