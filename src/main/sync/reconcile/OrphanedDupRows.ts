import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { RunResult, Statement } from '#main/database/workers/tasks.ts'
import {
  METADATA_BODY_PLACEHOLDER,
  UNAVAILABLE_MAIL_BODY,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { settings } from '#main/foundation/settings.ts'
import { queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'

const BODIES_VERSION_KEY = 'orphanedDupRowBodiesVersion'
const BODIES_VERSION = 1

interface TextlessCopy {
  mail_account_id: number
  mailbox_id: string
  uid: number
}

const PLAIN_ID = `substr(mails.message_id, 1, instr(mails.message_id, '__dup_uid') - 1)`

const IS_ORPHANED = `instr(mails.message_id, '__dup_uid') > 1 AND NOT EXISTS (
  SELECT 1 FROM mails AS first WHERE first.message_id = ${PLAIN_ID}
    AND first.mail_account_id = mails.mail_account_id AND first.mailbox_id = mails.mailbox_id)`

const TEXTLESS = `pid IN (SELECT value FROM json_each(@pids)) AND mail_body = @unavailable AND uid > 0`

/**
 * Gives a second copy of a message its plain Message-ID back once the first copy has left the folder.
 * Once for a database it also returns those among them that a resync left without text: they wait
 * for their body again, and the caller has it fetched.
 */
export async function healOrphanedDupRows(): Promise<{ renamed: number; textless: TextlessCopy[] }> {
  const orphans = await dbAsync.all<{ pid: number; place: string }>(`
    SELECT pid, json_array(mail_account_id, mailbox_id, ${PLAIN_ID}) AS place
    FROM mails WHERE ${IS_ORPHANED} ORDER BY +pid`)
  const moving = queuedMovePidsForSync(db)
  const heirs = Map.groupBy(
    orphans.filter(({ pid }) => !moving.has(pid)),
    ({ place }) => place,
  )
  const pids = [...heirs.values()].map(([oldest]) => oldest!.pid)
  const bodiesDue = !(Number(settings().get(BODIES_VERSION_KEY)) >= BODIES_VERSION)
  if (pids.length === 0) {
    if (bodiesDue && orphans.length === 0) settings().set(BODIES_VERSION_KEY, BODIES_VERSION)
    return { renamed: 0, textless: [] }
  }

  const params = [
    { pids: JSON.stringify(pids), unavailable: UNAVAILABLE_MAIL_BODY, waiting: METADATA_BODY_PLACEHOLDER },
  ]
  const rename = `UPDATE mails SET message_id = ${PLAIN_ID}
    WHERE pid IN (SELECT value FROM json_each(@pids)) AND ${IS_ORPHANED}`
  const bodyPass: Statement[] = [
    { sql: `SELECT mail_account_id, mailbox_id, uid FROM mails WHERE ${TEXTLESS}`, params, method: 'all' },
    { sql: `UPDATE mails SET mail_body = @waiting, body_search_text = '' WHERE ${TEXTLESS}`, params },
  ]
  const [renamed, textless = []] = await dbAsync.batch<[RunResult, TextlessCopy[]?]>([
    { sql: rename, params },
    ...(bodiesDue ? bodyPass : []),
  ])
  if (bodiesDue) settings().set(BODIES_VERSION_KEY, BODIES_VERSION)
  return { renamed: renamed.changes, textless }
}
