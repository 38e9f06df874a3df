/*
 * Compares the time of a start on a migrated database of 200,000 mails with that on one without
 * mails. `databaseWith` fills and closes a keyed database file, then returns the function to be
 * timed, which opens the file again, runs `setUpSchema` and closes it.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { configureConnection, openConnection } from '#main/database/connection.ts'
import { createTriggers, dropTriggers, rebuildIndex } from '#main/search/FTSService.ts'
import { mailsFTSConfig } from '#main/search/ftsIndexes.ts'
import { ratio } from '#test/bench.ts'
import { INSERT_MAIL, mailValues } from '#test/mail/manyMails.ts'
import { bringUpToDate } from '#test/processes/interruptedStarts.ts'
import { needsMailBodyLayoutMove } from './migrations/mailBodyLayout.ts'
import { setUpSchema } from './setUpSchema.ts'
import { STARTUP_MIGRATIONS } from './startupMigrations.ts'

const MAILS = 200_000
/**
 * One mail in fifty, so 4,000 of the 200,000.
 */
const FLAGGED = 'pid % 50 = 0'

const folder = mkdtempSync(join(tmpdir(), 'schema-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true }))
console.info = () => {}

/** A database that has nothing to migrate, and what a start does with it. */
async function databaseWith(mails: number): Promise<() => void> {
  const file = join(folder, `${mails}`)
  const key = randomBytes(32).toString('hex')
  const db = openConnection(file, key)
  configureConnection(db)
  await bringUpToDate(db)
  db.exec(`INSERT INTO mail_accounts (id, email_address) VALUES (1, 'me@example.com')`)
  const insert = db.prepare(INSERT_MAIL)
  // Without the triggers the inserts do not feed the search index row by row; it is built in one
  // go afterwards.
  dropTriggers(db, mailsFTSConfig)
  db.transaction(() => {
    for (let number = 1; number <= mails; number++) insert.run(mailValues(number).with(-1, 'short'))
    db.exec(`UPDATE mails SET flags = '["seen","flagged"]', flag_color = 'red' WHERE ${FLAGGED}`)
  })()
  createTriggers(db, mailsFTSConfig)
  rebuildIndex(db, mailsFTSConfig)
  db.close()

  return () => {
    const db = openConnection(file, key)
    configureConnection(db)
    setUpSchema(db, { encrypted: true })
    // A migration that is still due would mean the timing is not that of a start without work, so
    // the run stops.
    if (STARTUP_MIGRATIONS.some(({ isDue }) => isDue(db)) || needsMailBodyLayoutMove(db)) {
      throw new Error('There is something to migrate')
    }
    db.close()
  }
}

/**
 * Both databases are filled before the timing starts, so filling them does not count.
 */
const full = await databaseWith(MAILS)
const empty = await databaseWith(0)
await ratio(`a start with nothing to migrate, ${MAILS} mails against none`, full, empty, 1.2, 51)
