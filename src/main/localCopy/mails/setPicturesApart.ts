import { setTimeout as sleep } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { findLongMailsSql, UNSEEN_MAILS } from '#main/schema/tables/mailPictures.ts'

/** So few that no other writer notices its wait. */
const MAILS_AT_ONCE = 250
const PAUSE_MS = 20

const SET_APART = [
  `WITH found AS MATERIALIZED (SELECT pid, zv_pictures(mail_body) AS data FROM mails WHERE pid = ?)
    INSERT OR REPLACE INTO mail_pictures (mail_pid, data) SELECT pid, data FROM found WHERE data IS NOT NULL`,
  `UPDATE mails SET mail_body = zv_without_pictures(mail_body)
    WHERE pid = ? AND EXISTS (SELECT 1 FROM mail_pictures WHERE mail_pid = pid)`,
  // Behind the update, which may note the mail again.
  'DELETE FROM long_mails WHERE pid = ?',
]

let isRunning = false

/** Takes the pictures out of the rows of long mails that came since the last time. */
export async function setPicturesApart(): Promise<void> {
  if (isRunning || isLeaving()) return
  isRunning = true
  try {
    const next = () =>
      prepared<{ pid: number }>(db, 'SELECT pid FROM long_mails ORDER BY pid DESC LIMIT 1').get()
    for (let mail = next(); mail && !isLeaving(); mail = next()) {
      const params = [mail.pid]
      await dbAsync.batch(SET_APART.map(sql => ({ sql, params })))
    }
  } finally {
    isRunning = false
  }
}

/** Once after an update: finds the long mails that were there, the newest first. A quit ends it, and the next start goes on. */
export async function findLongMails(): Promise<void> {
  let to = (await dbAsync.get<{ pid: number }>(UNSEEN_MAILS))?.pid ?? 0
  while (to > 0 && !isLeaving()) {
    const from = Math.max(to - MAILS_AT_ONCE, 0)
    await dbAsync.batch(findLongMailsSql(from, to))
    to = from
    await sleep(PAUSE_MS)
  }
}
