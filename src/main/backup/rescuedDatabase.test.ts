/*
 * Damages chosen pages of a real encrypted database, rescues it and checks what comes back. The
 * tests share one mail world and one database file, so what one test leaves behind, such as a
 * pending notice, is still there for the next. openAfterDamage closes the database, overwrites the
 * pages, runs the rescue and opens the result. After that the tests call the follow-up steps
 * themselves, then sync where the server has to fill the gaps.
 */
import assert from 'node:assert/strict'
import { closeSync, openSync, writeSync } from 'node:fs'
import { after, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { getDatabasePath } from '#main/database/databaseFile.ts'
import { shutdownDBWorker } from '#main/database/dbWorkerPool.ts'
import { keyOfDatabaseFile } from '#main/database/encryption/databaseKey.ts'
import { closeDB, db, initDB } from '#main/database/sqliteDatabase.ts'
import { runOneTimeRepairs } from '#main/intake/repairs/oneTimeRepairs.ts'
import { repairServerBodies } from '#main/intake/repairs/wrongBodies.ts'
import { onBroadcast } from '#main/runtime/windowEvents.ts'
import { assertSameAsServer, startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import { makeUpForLostRows, rescueDatabase, tellOfRescuedDatabase } from './rescuedDatabase.ts'

const world = await startMailWorld({ encrypted: true })
after(world.close)

/**
 * 20,000 characters, far more than a page of 4096 bytes holds, so that these texts spill into
 * overflow pages.
 */
const LONG_TEXT = 'word '.repeat(4_000)

/** Damages the pages that the query names, and opens what is left. */
async function openAfterDamage(sql: string): Promise<void> {
  // The pages and the key are read while the database is still open; the damage and the rescue
  // need it closed.
  await shutdownDBWorker()
  const pages = db.prepare<[], number>(sql).pluck().all()
  const key = keyOfDatabaseFile()
  closeDB()
  const file = openSync(getDatabasePath(), 'r+')
  // Page numbers start at 1. Page 3 begins at byte 8192, so the damage lands at 8292, within the
  // page and not at its start.
  for (const page of pages) writeSync(file, 'damage', (page - 1) * 4096 + 100)
  closeSync(file)
  assert.equal(await rescueDatabase(getDatabasePath(), key), true)
  // What goes on after a sync may have started them again, on the old file.
  await shutdownDBWorker()
  initDB()
}

/** The ends of the longest rows, which are those of their texts; the newest mail's first. */
const TEXT_ENDS = `
  SELECT pageno, max(path) AS place FROM dbstat WHERE name = 'mails' AND pagetype = 'overflow'
  GROUP BY substr(path, 1, instr(path, '+')) ORDER BY place DESC`

test('mails and texts that a damaged database has lost come again from their server', async () => {
  const account = await world.addAccount()
  for (let number = 0; number < 20; number++)
    await account.append('INBOX', testMail({ body: number % 2 ? LONG_TEXT : 'Short' }), ['\\Seen'])
  await account.sync()
  await assertSameAsServer(account, 'INBOX')
  // The leaf page takes whole rows with it; the overflow page holds only the end of one long text.
  // Both kinds of loss are thus covered in one rescue.
  await openAfterDamage(`
    SELECT min(pageno) FROM dbstat WHERE name = 'mails' AND pagetype = 'leaf'
    UNION ALL SELECT pageno FROM (${TEXT_ENDS} LIMIT 1)`)
  makeUpForLostRows()

  // Shows that rows really were lost, since the comparison after the sync would otherwise prove
  // nothing.
  assert.ok(account.rows('INBOX').length < 20)
  await account.sync()
  await assertSameAsServer(account, 'INBOX')
  const texts = account.rows('INBOX').map(row => /word|Short/.exec(row.mail_body)?.[0])
  assert.deepEqual(texts.sort(), [...Array(10).fill('Short'), ...Array(10).fill('word')])
})

test('files and pictures that a damaged database has lost come again, and no draft goes up without them', async () => {
  const account = await world.addAccount()
  const headers = { 'Content-Type': 'multipart/mixed; boundary=b' }
  const body = '--b\r\n\r\nText\r\n--b\r\nContent-Disposition: attachment; filename=a.pdf\r\n\r\nx\r\n--b--'
  for (const flags of [['\\Seen'], ['\\Draft']])
    await account.append('INBOX', testMail({ headers, body }), flags)
  await account.append('INBOX', testMail())
  await account.sync()
  const stored = () =>
    db
      .prepare(`SELECT filename, instr(mail_body, '@apart') FROM mails LEFT JOIN attachments ON mail_pid = pid
        WHERE mail_account_id = ? ORDER BY uid`)
      .raw()
      .all(account.id)
  const whole = [
    ['a.pdf', 0],
    ['a.pdf', 0],
    [null, 0],
  ]
  assert.deepEqual(stored(), whole)
  // Gives the newest mail, which has no attachment, a body that refers to a picture stored apart.
  // The marker begins at character 33, which is the number expected below.
  db.prepare(`UPDATE mails SET mail_body = '<img src="data:image/png;base64,@apart">'
    WHERE pid = (SELECT max(pid) FROM mails)`).run()
  await openAfterDamage("SELECT pageno FROM dbstat WHERE name = 'attachments'")
  // Two rows instead of three: the rescue has deleted the draft, whose file is gone, while the
  // read mail stays without its file.
  assert.deepEqual(stored(), [
    [null, 0],
    [null, 33],
  ])
  makeUpForLostRows()
  await runOneTimeRepairs()
  await repairServerBodies()
  await account.sync()
  // The parts may arrive only after the sync has returned, hence the waiting.
  await until(() => isDeepStrictEqual(stored(), whole))
})

test('work that a damaged database has begun goes on, and where only an index was damaged all is as before', async () => {
  db.exec(`INSERT INTO begun_changes (id, kind, request) VALUES ('1', 'flags', '{}');
    INSERT INTO folder_readings VALUES ('1-INBOX', 1, 1, 1)`)
  // Uses up the notice that the rescues of the earlier tests left, before toasts are counted.
  tellOfRescuedDatabase()
  const events: string[] = []
  onBroadcast(channel => channel === 'show-toast' && events.push(channel))
  // The order matters: tellOfRescuedDatabase takes the notice without which makeUpForLostRows does
  // nothing. Emptying the events makes each call report only its own toasts.
  const left = () => {
    makeUpForLostRows()
    tellOfRescuedDatabase()
    const count = 'SELECT (SELECT count(*) FROM begun_changes), (SELECT count(*) FROM folder_readings) > 0'
    return [...(db.prepare(count).raw().get() as number[]), events.splice(0)]
  }
  // An index can be built again from its table, so nothing counts as lost: the folder readings
  // stay and no toast appears.
  await openAfterDamage("SELECT max(pageno) FROM dbstat WHERE name = 'idx_mails_mailbox_id'")
  assert.deepEqual(left(), [1, 1, []])
  // Here rows of a table are lost. The begun change survives, the folder readings are cleared and
  // the user is told once.
  await openAfterDamage("SELECT max(pageno) FROM dbstat WHERE name = 'mails'")
  assert.deepEqual(left(), [1, 0, ['show-toast']])
})
