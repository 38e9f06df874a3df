import { setTimeout as sleep } from 'node:timers/promises'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { namesOwedUnder } from '#main/identity/namesakes.ts'
import { renameMail } from '#main/queue/namesApart.ts'

const IDS_PER_BLOCK = 50
const PAUSE_MS = 50

/** Copies of one mail agree in both. */
const SHARED_IDS = `
  SELECT mail_account_id AS accountId, mail_identity AS identity FROM mails
  WHERE instr(mail_identity, '@') > 0 AND mail_account_id > 0
  GROUP BY mail_account_id, mail_identity
  HAVING count(*) > 1 AND (min(size) <> max(size) OR min(subject) <> max(subject))`

/**
 * Earlier versions stored different mails under one id, with one set of tags and notes for all. Each mail gets its own,
 * and keeps what they shared, since nobody can tell which one the user meant.
 */
export async function separateMailsOfOneId(): Promise<void> {
  const shared = await dbAsync.all<{ accountId: number; identity: string }>(SHARED_IDS)
  const separate = db.transaction((ids: typeof shared) => {
    let count = 0
    for (const { accountId, identity } of ids) {
      const names = namesOwedUnder(accountId, identity)
      for (const name of names) renameMail(db, accountId, identity, name)
      count += names.length
    }
    return count
  })
  let separated = 0
  for (let start = 0; start < shared.length; start += IDS_PER_BLOCK) {
    separated += separate(shared.slice(start, start + IDS_PER_BLOCK))
    await sleep(PAUSE_MS)
  }
  if (separated > 0)
    console.info(`[SharedIdRepair] ${separated} mail(s) that shared an id have their own now`)
}
