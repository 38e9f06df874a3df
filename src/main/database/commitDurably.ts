import { db } from './sqliteDatabase.ts'

/** Survives a power failure, too, which an ordinary write does only after the next checkpoint. */
export function commitDurably<Result>(work: () => Result): Result {
  // Whoever began the transaction ends it.
  if (db.inTransaction) return work()
  db.pragma('synchronous = FULL')
  try {
    return db.transaction(work)()
  } finally {
    db.pragma('synchronous = NORMAL')
  }
}
