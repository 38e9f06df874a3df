import { fork } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { renameDurably } from '#main/foundation/moveFile.ts'
import { workerEntry } from '#platform/workerEntry.ts'
import { type Connection, openConnection } from '../connection.ts'
import { removeCompanionFiles, removeFile, rewrittenCopyOf } from '../databaseFile.ts'
import type { RescueFailure, RescueOrder } from './rescueProcess.ts'

/**
 * Replaces a damaged database file that nothing has open by one with all that can be read of it: one bad block of the disk
 * must not cost everything. What is missing then comes again from the servers. `makeReady` gets the new one before, as the
 * app may end at any moment. False leaves the file as it was; so does a full disk, which throws.
 */
export async function rescueDatabaseFile(
  path: string,
  key: string | null,
  makeReady: (conn: Connection) => void = () => {},
): Promise<boolean> {
  const copy = rewrittenCopyOf(path)
  rmSync(copy, { force: true })
  const child = fork(workerEntry('./rescueProcess.ts', import.meta.url), { execArgv: [] })
  let failure: RescueFailure | null = { code: '', message: 'its process ended early' }
  child.on('message', (answer: RescueFailure | null) => {
    failure = answer
  })
  child.send({ path, copy, key } satisfies RescueOrder)
  try {
    await once(child, 'close')
    if (failure) {
      const { code, message } = failure as RescueFailure
      if (code === 'SQLITE_FULL') throw Object.assign(new Error(message), { code })
      console.error('[DB] The damaged database could not be rescued:', message)
      return false
    }
    const conn = openConnection(copy, key, { fileMustExist: true })
    try {
      // Without a file that outlives the copy.
      conn.pragma('journal_mode = MEMORY')
      makeReady(conn)
    } finally {
      conn.close()
    }
    removeCompanionFiles(path)
    renameDurably(copy, path)
    return true
  } finally {
    removeFile(copy)
  }
}
