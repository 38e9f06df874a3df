/*
 * Compares the time the schema setup takes on an empty database with the time on one of 200,000
 * mails. Both files are filled once and brought fully up to date, so the timed runs measure a
 * start with nothing left to migrate. Medians and their ratio are printed for five rounds.
 */
import Database from 'better-sqlite3-multiple-ciphers'
import { rmSync } from 'node:fs'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { createMails } from '#main/schema/tables/mails.ts'
import * as st from '#main/schema/startupMigrations.ts'
import { provideSettings } from '#main/foundation/settings.ts'
import { configureConnection, openConnection } from '#main/database/connection.ts'
const m = new Map<string, unknown>()
provideSettings({ get: k => m.get(k), set: (k, v) => void m.set(k, v), delete: k => void m.delete(k), has: k => m.has(k) })
// Keeps messages logged through `console.info` out of the output; the results go through
// `console.log`.
console.info = () => {}
const KEY = process.argv[2] === 'enc' ? 'ab'.repeat(32) : null
async function fill(f: string, n: number) {
for (const s of ['', '-wal', '-shm']) rmSync(f + s, { force: true })
let db = openConnection(f, KEY); configureConnection(db)
createMails(db)
// The recursive query yields its first row even when `n` is 0, so the last condition is what keeps
// the empty database empty. Integer division puts neighbours into one thread: mails 4 to 7 all get
// `1:m4@x`.
db.exec(`insert into mails(id,uid,subject,flag_color,date,mail_to,mail_from,flags,message_id,mail_body,mail_preview,thread_id,mailbox_id,mail_account_id,sender_email,first_recipient_email,size,is_reaction,reaction_parent_message_id)
 with recursive n(i) as (select 1 union all select i+1 from n where i < ${n})
 select hex(i), i, 'subject '||i, case when i%50=0 then 'red' end, 1500000000000+i*1000, '[{"address":"me@x"}]','[{"address":"a'||(i%3000)||'@b"}]', case when i%50=0 then '["seen","flagged"]' else '["seen"]' end, 'm'||i||'@x', hex(zeroblob(1500)), 'preview', '1:m'||(i/4*4)||'@x', '1-F'||(i%20), 1, 'a'||(i%3000)||'@b','me@x',2000, i%1000=0, case when i%1000=0 then 'p'||i||'@x' end from n where ${n} > 0`)
setUpSchema(db, { encrypted: false })
db.exec("insert into mail_accounts(id,email_address) values (1,'me@x'); insert into threads(thread_id, created_at, mail_account_id) select distinct thread_id, 1, 1 from mails; insert into thread_messages(thread_id, mail_pid) select thread_id, pid from mails")
// Runs the background migrations that are still due, so that none is left for the timed runs.
for (const k of ['IsSeen','SenderDomain','SmartFolderIndex','MailListIndex']) if ((st as any)[`needs${k}Migration`](db)) await (st as any)[`run${k}Migration`](db, () => {})
// Moves the write-ahead log into the database file, so the first timed run does not start with a
// large log.
db.pragma('wal_checkpoint(TRUNCATE)')
db.close()
}
/**
 * Opening, configuring and closing the connection stay outside the measured time.
 */
function time(f: string) {
  const db = openConnection(f, KEY); configureConnection(db)
  const t0 = performance.now(); setUpSchema(db, { encrypted: false }); const t = performance.now() - t0; db.close(); return t }
const t = performance.now()
await fill('/tmp/schema1/empty', 0); await fill('/tmp/schema1/full', 200000)
console.log('filled', performance.now()-t)
for (let r=0;r<5;r++) {
const a: number[] = [], b: number[] = []
// The two files take turns, so that a slow spell of the machine affects both series alike.
for (let i = 0; i < 20; i++) { a.push(time('/tmp/schema1/empty')); b.push(time('/tmp/schema1/full')) }
// Sorts the array in place and takes the upper middle: of 20 values, the one at index 10.
const med = (x: number[]) => x.sort((p, q) => p - q)[x.length >> 1]!
console.log(med(a), med(b), med(b) / med(a)) }
