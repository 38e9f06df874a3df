/*
 * Measures a full backup of an encrypted database with 1 GB of random ballast (1000 rows of
 * 1,000,000 bytes) against a plain `cp`, a flush and a soundness check of the same database. Both
 * sides write to `target` and remove it again, so a run starts without that file.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { getDatabasePath } from '#main/database/databaseFile.ts'
import { keyOfDatabaseFile } from '#main/database/encryption/databaseKey.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isDatabaseFileSound } from '#main/database/upkeep/soundFile.ts'
import { ratio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { writeFullBackupFile } from './writeBackup.ts'

const MEGABYTES = 1000

const database = openTestDatabase({ encrypted: true })
db.exec('CREATE TABLE ballast (content BLOB)')
const insert = db.prepare('INSERT INTO ballast VALUES (?)')
const megabyte = randomBytes(1_000_000)
for (let count = 0; count < MEGABYTES; count++) insert.run(megabyte)
// Moves the log into the database file, because `cp` copies that one file and would miss rows that
// are still in the log.
db.pragma('wal_checkpoint(TRUNCATE)')

const target = join(database.folder, 'copy')

async function backUp(): Promise<void> {
  await writeFullBackupFile(target, {})
  await rm(target)
}

/** By another process: this one would lose its lock on the file. A backup is flushed and its database checked, so the copy is too. */
async function copyAndCheck(): Promise<void> {
  execFileSync('cp', ['--reflink=never', getDatabasePath(), target])
  const file = await open(target, 'r+')
  await file.sync()
  await file.close()
  await rm(target)
  await isDatabaseFileSound(getDatabasePath(), keyOfDatabaseFile())
}

await ratio('a full backup against copying and checking its files', backUp, copyAndCheck, 1.5, 3)
await database.close()
