/*
 * Runs the schema setup three times on one fresh database file and prints how long each run took
 * and whether it wrote anything.
 */
import Database from 'better-sqlite3-multiple-ciphers'
import { rmSync } from 'node:fs'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { provideSettings } from '#main/foundation/settings.ts'
import { configureConnection } from '#main/database/connection.ts'
const m = new Map<string, unknown>()
provideSettings({ get: k => m.get(k), set: (k, v) => void m.set(k, v), delete: k => void m.delete(k), has: k => m.has(k) })
const f = '/tmp/schema1/a'
for (const s of ['', '-wal', '-shm']) rmSync(f + s, { force: true })
/**
 * `data_version` changes on this connection when another one has committed a change to the file.
 * Equal values before and after a run mean that the setup wrote nothing.
 */
const watcher = new Database(f)
for (let i = 0; i < 3; i++) {
  const db = new Database(f)
  configureConnection(db)
  const before = watcher.pragma('data_version')
  const t0 = performance.now()
  setUpSchema(db, { encrypted: false })
  console.log(i, performance.now() - t0, before, watcher.pragma('data_version'), db.prepare('select type, count(*) n from sqlite_master group by 1').all())
  db.close()
}
console.log([...m])
