import { createHash } from 'node:crypto'
import { copyFileSync, existsSync, readFileSync } from 'node:fs'
import Database from 'better-sqlite3-multiple-ciphers'

/**
 * Runs `work` on the database and returns copies of the file as a process leaves it that is killed on the way:
 * one for each state that the file goes through, taken before each statement with the write-ahead log beside it.
 */
export async function statesLeftByKill(
  file: string,
  work: (db: Database.Database) => Promise<void>,
): Promise<string[]> {
  const copies: string[] = []
  const seen = new Set<string>()

  const copyState = () => {
    const content = createHash('sha256')
    for (const path of [file, `${file}-wal`].filter(existsSync)) content.update(readFileSync(path))
    const digest = content.digest('hex')
    if (seen.has(digest)) return
    seen.add(digest)
    const copy = `${file}.killed-${copies.length}`
    for (const suffix of ['', '-wal']) {
      if (existsSync(file + suffix)) copyFileSync(file + suffix, copy + suffix)
    }
    copies.push(copy)
  }

  const db = new Database(file, { verbose: copyState })
  try {
    await work(db)
  } finally {
    db.close()
  }
  return copies
}
