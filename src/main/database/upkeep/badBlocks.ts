import { closeSync, fstatSync, ftruncateSync, openSync, readSync, writeSync } from 'node:fs'

const BLOCK_BYTES = 1024 * 1024
const PAGE_BYTES = 4096
/** Between the tries at what the disk has refused. */
const PAUSES_MS = [1_000, 5_000, 15_000]
/** A disk may take half a minute to refuse one page, and the user waits. */
const LONGEST_REFUSALS_MS = 10 * 60_000

/** Whether the disk gives all of a file. Whatever SQLite had in memory may pass for a page that it refuses. */
export function isReadToItsEnd(path: string): boolean {
  const file = openSync(path, 'r')
  const block = Buffer.allocUnsafe(BLOCK_BYTES)
  try {
    for (let start = 0, count = 1; count > 0; start += count)
      count = readSync(file, block, 0, block.length, start)
    return true
  } catch {
    return false
  } finally {
    closeSync(file)
  }
}

/**
 * Copies a file that the disk does not give whole. A loose cable, a network drive or a weak block may give later what it
 * refuses now; what it still refuses then is zeros in the copy. Throws when that is most of the file: the disk is away.
 */
export function copyReadablePages(path: string, copy: string): void {
  const source = openSync(path, 'r')
  const target = openSync(copy, 'w', 0o600)
  const { size } = fstatSync(source)
  let refusalsMs = 0

  const copyBytes = (start: number, wanted: number): boolean => {
    const length = Math.min(wanted, size - start)
    const bytes = Buffer.allocUnsafe(length)
    const startedAt = performance.now()
    try {
      // One that meets a bad page ends before it.
      if (readSync(source, bytes, 0, length, start) < length) return false
    } catch {
      refusalsMs += performance.now() - startedAt
      if (refusalsMs > LONGEST_REFUSALS_MS) throw refusal()
      return false
    }
    writeSync(target, bytes, 0, length, start)
    return true
  }

  try {
    let refused: number[] = []
    for (let start = 0; start < size; start += BLOCK_BYTES) {
      if (copyBytes(start, BLOCK_BYTES)) continue
      for (let page = start; page < Math.min(start + BLOCK_BYTES, size); page += PAGE_BYTES)
        if (!copyBytes(page, PAGE_BYTES)) refused.push(page)
    }
    for (const pauseMs of PAUSES_MS) {
      if (refused.length === 0) break
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs)
      refused = refused.filter(page => !copyBytes(page, PAGE_BYTES))
    }
    if (refused.length * PAGE_BYTES > size / 2) throw refusal()
    ftruncateSync(target, size)
  } finally {
    closeSync(source)
    closeSync(target)
  }
}

const refusal = () => Object.assign(new Error('The disk does not give the file'), { code: 'EIO' })
