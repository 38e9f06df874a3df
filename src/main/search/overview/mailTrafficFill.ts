import { setTimeout as sleep } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { fillMailTrafficSql, PENDING_MAIL_TRAFFIC } from '#main/schema/tables/mailTraffic.ts'

/** So few that no other writer notices its wait. */
const MAILS_AT_ONCE = 250
const PAUSE_MS = 20

/** Until this is through, statistics and dashboard read the mails themselves. */
export function isMailTrafficFilled(): boolean {
  return prepared(db, PENDING_MAIL_TRAFFIC).get() === undefined
}

/** Once after an update, the newest mails first. A quit ends it, and the next start goes on. */
export async function fillMailTraffic(): Promise<void> {
  let to = (await dbAsync.get<{ pid: number }>(PENDING_MAIL_TRAFFIC))?.pid ?? 0
  while (to > 0 && !isLeaving()) {
    const from = Math.max(to - MAILS_AT_ONCE, 0)
    await dbAsync.batch(fillMailTrafficSql(from, to))
    to = from
    await sleep(PAUSE_MS)
  }
}
