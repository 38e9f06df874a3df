import { fork } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { renameDurably } from '#main/foundation/moveFile.ts'
import { workerEntry } from '#platform/workerEntry.ts'
import { type Connection, openConnection } from '../connection.ts'
import { removeCompanionFiles, removeRewrittenCopies, rewrittenCopyOf } from '../databaseFile.ts'
import type { RescueAnswer, RescueOrder } from './rescueProcess.ts'

/** A disk that is full or away says nothing about the file. */
const NOT_NOW = /^(SQLITE_(FULL|IOERR_WRITE)|E[A-Z]+$)/

/**
 * Replaces a damaged database file that nothing has open by one with all that can be read of it: one bad block of the disk
 * must not cost everything. What is missing then comes again from the servers. `makeReady` gets the new one before, as the
 * app may end at any moment, and hears whether surely no row is missing. False leaves the file as it was; so does a disk
 * that is full or away, which throws.
 */
export async function rescueDatabaseFile(
  path: string,
  key: string | null,
  makeReady: (conn: Connection, isWhole: boolean) => void = () => {},
): Promise<boolean> {
  const copy = rewrittenCopyOf(path)
  rmSync(copy, { force: true })
  const child = fork(workerEntry('./rescueProcess.ts', import.meta.url), { execArgv: [] })
  let answer: RescueAnswer = { isWhole: false, failure: { code: '', message: 'its process ended early' } }
  child.on('message', (message: RescueAnswer) => {
    answer = message
  })
  child.send({ path, copy, key } satisfies RescueOrder)
  try {
    await once(child, 'close')
    const { failure, isWhole } = answer
    if (failure) {
      const { code, message } = failure
      if (NOT_NOW.test(code)) throw Object.assign(new Error(message), { code })
      console.error('[DB] The damaged database could not be rescued:', message)
      return false
    }
    const conn = openConnection(copy, key, { fileMustExist: true })
    try {
      // Without a file that outlives the copy.
      conn.pragma('journal_mode = MEMORY')
      makeReady(conn, isWhole)
    } finally {
      conn.close()
    }
    removeCompanionFiles(path)
    renameDurably(copy, path)
    return true
  } finally {
    removeRewrittenCopies(path)
  }
}
