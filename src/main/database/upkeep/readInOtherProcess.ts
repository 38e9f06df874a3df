import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { workerEntry } from '../workerEntry.ts'

/**
 * Closing any descriptor of a file drops all of the process's POSIX locks on it, SQLite's too;
 * another program could then delete the live write-ahead log. So while the database is open,
 * only other processes read its bytes.
 */
export function startFileReader(path: string, size: number, output: 'pipe' | 'ignore'): ChildProcess {
  const script = fileURLToPath(workerEntry('./fileReaderProcess.ts', import.meta.url))
  return spawn(process.execPath, [script, path, String(size)], {
    stdio: ['ignore', output, 'ignore'],
    windowsHide: true,
  })
}

/** Exactly `size` bytes from the start of the file; throws when fewer come. */
export async function* readInOtherProcess(path: string, size: number): AsyncGenerator<Buffer> {
  const reader = startFileReader(path, size, 'pipe')
  try {
    await once(reader, 'spawn')
    let received = 0
    for await (const block of reader.stdout as AsyncIterable<Buffer>) {
      received += block.length
      yield block
    }
    if (received !== size) throw new Error(`Only ${received} of ${size} bytes could be read`)
  } finally {
    reader.kill()
  }
}
