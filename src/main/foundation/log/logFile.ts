import { appendFileSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'

const MAX_FILE_BYTES = 5 * 1024 * 1024
/** Lines that one turn of the event loop may gather before they are written out. */
const MAX_GATHERED_CHARACTERS = 256 * 1024

export interface LogFile {
  append(line: string): void
  /** Writes out what has been gathered. */
  flush(): void
}

/**
 * A text file of limited size; when it is full, it becomes `….old.log` in place
 * of the one before and a new one begins. Lines are written together at the end
 * of each turn of the event loop, and at exit. Nothing here ever fails the
 * caller: lines that cannot be written (full disk, folder gone) are dropped, and
 * the next ones try again.
 */
export function createLogFile(path: string): LogFile {
  let gathered = ''
  let isScheduled = false

  const flush = () => {
    const lines = gathered
    gathered = ''
    isScheduled = false
    if (lines === '') return
    try {
      makeRoom(path, Buffer.byteLength(lines))
      appendFileSync(path, lines, { mode: 0o600 })
    } catch {
      // Nowhere left to report it.
    }
  }

  process.on('exit', flush)
  return {
    append(line) {
      gathered += line
      if (gathered.length > MAX_GATHERED_CHARACTERS) flush()
      else if (!isScheduled) {
        isScheduled = true
        setImmediate(flush)
      }
    },
    flush,
  }
}

function makeRoom(path: string, bytes: number): void {
  const size = statSync(path, { throwIfNoEntry: false })?.size
  if (size === undefined) mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  else if (size + bytes > MAX_FILE_BYTES) {
    const old = path.replace(/\.log$/, '.old.log')
    try {
      renameSync(path, old)
    } catch {
      // Another program may hold the older copy open on Windows.
      rmSync(path, { force: true })
    }
  }
}
