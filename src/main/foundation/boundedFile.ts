import { createReadStream, readFileSync, type Stats, statSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'

// For files that anybody may have made. The readers throw for a file over the limit, and for anything but a regular
// file: a pipe would block forever, and a device never ends.

export async function readBoundedFile(path: string, maxBytes: number): Promise<Buffer> {
  checkFile(await stat(path), maxBytes)
  return readFile(path)
}

/** The first bytes of a file of any size. */
export async function readStart(path: string, length: number): Promise<Buffer> {
  checkFile(await stat(path), Infinity)
  return Buffer.concat(await createReadStream(path, { end: length - 1 }).toArray())
}

export function readBoundedFileSync(path: string, maxBytes: number): Buffer {
  checkFile(statSync(path), maxBytes)
  return readFileSync(path)
}

/** False also for a folder, a pipe or a device, and for what cannot be asked. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

function checkFile(stats: Stats, maxBytes: number): void {
  if (!stats.isFile()) throw new Error('not a regular file')
  if (stats.size > maxBytes) throw new Error('file too large')
}
