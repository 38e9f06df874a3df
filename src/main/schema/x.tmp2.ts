/*
 * Runs the schema setup once on a database file that already exists, names the statements that
 * changed it and prints the twelve slowest.
 */
import Database from 'better-sqlite3-multiple-ciphers'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { provideSettings } from '#main/foundation/settings.ts'
import { configureConnection } from '#main/database/connection.ts'
const m = new Map<string, unknown>([ [ 'multiSenderPgpVerdictRecheckVersion', 1 ],
  [ 'flaggedWithoutColorRepairVersion', 1 ],
  [ 'uidDuplicateRowsRepairVersion', 1 ],
  [ 'threadAccountMismatchRepairVersion', 1 ],
  [ 'ownPgpKeyTwinsRepairVersion', 1 ]])
provideSettings({ get: k => m.get(k), set: (k, v) => void m.set(k, v), delete: k => void m.delete(k), has: k => m.has(k) })
const f = '/tmp/schema1/a'
const watcher = new Database(f)
let last = '', v = watcher.pragma('data_version', {simple:true})
const times: [number,string][] = []
let t0 = performance.now()
/**
 * The callback runs as a statement starts, so the time since the previous call, and any new
 * `data_version`, belong to the statement in `last`. The first entry therefore has an empty name,
 * and the final statement is not recorded.
 */
const db = new Database(f, { verbose: sql => {
  const now = watcher.pragma('data_version', {simple:true})
  if (now !== v) { console.log('CHANGED BY', last); v = now }
  times.push([performance.now()-t0, last]); t0 = performance.now()
  last = String(sql)
} })
configureConnection(db)
setUpSchema(db, { encrypted: false })
console.log(times.length, times.sort((a,b)=>b[0]-a[0]).slice(0,12).map(([t,s])=>t.toFixed(2)+' '+s.replace(/\s+/g,' ').slice(0,150)))
