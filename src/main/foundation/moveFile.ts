import { closeSync, fsyncSync, openSync, renameSync } from 'node:fs'
import { open, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

const ATTEMPTS = 20
const PAUSE_MS = 50

/** On Windows a virus scanner or a backup may hold a file for a moment. */
function isHeld(error: unknown, attempt: number): boolean {
  const { code = '' } = error as NodeJS.ErrnoException
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code) && attempt < ATTEMPTS
}

/** Renames, replacing what is there. */
export async function moveFile(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (!isHeld(error, attempt)) throw error
      await delay(PAUSE_MS)
    }
  }
}

/** The same for a moment that can't wait for others; it may block for a second. */
export function moveFileSync(from: string, to: string): void {
  onceReleased(() => renameSync(from, to))
}

function onceReleased<Result>(work: () => Result): Result {
  for (let attempt = 1; ; attempt++) {
    try {
      return work()
    } catch (error) {
      if (!isHeld(error, attempt)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
    }
  }
}

/** Replaces a file by one that was just written. No power failure brings the old one back, or half of the new. */
export function renameDurably(from: string, to: string): void {
  sync(from)
  moveFileSync(from, to)
  syncFolder(dirname(to))
}

/** The names in the folder then survive a power failure. */
export function syncFolder(path: string): void {
  // Windows keeps such an order by itself and opens no folders.
  if (process.platform !== 'win32') sync(path)
}

function sync(path: string): void {
  const file = onceReleased(() => openSync(path, process.platform === 'win32' ? 'r+' : 'r'))
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

/** Renames a file that was flushed. Afterwards a stick may be pulled out. */
export async function moveFileOntoStick(from: string, to: string): Promise<void> {
  await moveFile(from, to)
  // Some network folders can't be flushed.
  await flushFolder(dirname(to)).catch(() => {})
}

/** What stands there stays until the new file is whole. Afterwards a stick may be pulled out. */
export async function writeFileOntoStick(
  path: string,
  content: string | Uint8Array,
  mode = 0o666,
): Promise<void> {
  const partial = `${path}.partial`
  try {
    await rm(partial, { force: true })
    await writeFile(partial, content, { flag: 'wx', mode, flush: true })
    await moveFileOntoStick(partial, path)
  } finally {
    await rm(partial, { force: true }).catch(() => {})
  }
}

/** As `syncFolder`, but holds up nobody. */
export async function flushFolder(path: string): Promise<void> {
  if (process.platform === 'win32') return
  const folder = await open(path, 'r')
  await folder.sync().finally(() => folder.close())
}
