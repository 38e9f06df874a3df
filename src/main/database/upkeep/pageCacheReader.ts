/*
 * Reads the file named in `workerData` from start to end on a worker thread, keeps none of the
 * bytes, and posts a single report with the byte count and duration, or the error's message.
 */
import { closeSync, openSync, readSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'

const BLOCK_BYTES = 8 * 1024 * 1024

export type PageCacheReport = { ok: true; bytes: number; ms: number } | { ok: false; error: string }

/** Reads the whole file once, past SQLite and its locks. */
function readThrough(path: string): PageCacheReport {
  const startedAt = performance.now()
  try {
    const file = openSync(path, 'r')
    try {
      const block = Buffer.allocUnsafeSlow(BLOCK_BYTES)
      let bytes = 0
      let read: number
      do {
        // `bytes` is both the total and the next offset, so a short read just continues from where
        // it stopped; zero means the end.
        read = readSync(file, block, 0, BLOCK_BYTES, bytes)
        bytes += read
      } while (read > 0)
      return { ok: true, bytes, ms: performance.now() - startedAt }
    } finally {
      closeSync(file)
    }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

parentPort?.postMessage(readThrough(workerData as string))
