import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { FileHandle } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { workerEntry } from '#platform/workerEntry.ts'

/**
 * Closing any descriptor of a file drops all of the process's POSIX locks on it, SQLite's too;
 * another program could then delete the live write-ahead log. So while the database is open,
 * only other processes read its bytes.
 */
export function startFileReader(path: string, size: number, output: number | 'ignore'): ChildProcess {
  const script = fileURLToPath(workerEntry('./fileReaderProcess.ts', import.meta.url))
  return spawn(process.execPath, [script, path, String(size)], {
    stdio: ['ignore', output, 'ignore'],
    windowsHide: true,
  })
}

/** Appends exactly `size` bytes from the start of the file to `target`; throws when fewer come. */
export async function copyInOtherProcess(path: string, size: number, target: FileHandle): Promise<void> {
  const before = await target.stat()
  await once(startFileReader(path, size, target.fd), 'exit')
  const copied = (await target.stat()).size - before.size
  if (copied !== size) throw new Error(`Only ${copied} of ${size} bytes of the database could be copied`)
}
