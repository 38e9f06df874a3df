import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { getMaxMailPidAsync, JUNK_FOLDERS, notAsideSql } from './contactSyncCursor.ts'
import { IS_LIVE_SQL, IS_USERS_OWN_SQL } from './store/contactSql.ts'

// What a mail has told of its sender is taken back when it turns out to be junk.

const BATCH_SIZE = 500

/**
 * Those that were read in another folder, or by an earlier version, and the new ones: what another device has moved gets
 * a new row.
 */
const JUNK_TO_CHECK = `
  SELECT json_group_array(pid) AS pids FROM mails
  WHERE mailbox_id IN ${JUNK_FOLDERS}
    AND (pid > @checkedUpTo OR pid NOT IN (SELECT pid FROM mails WHERE is_contact_synced = 0))`

/** Each once: one sender may have sent thousands. */
const JUNK_SENDERS = `(SELECT sender_email AS email, min(date) AS since FROM mails
  WHERE pid IN (SELECT value FROM json_each(@pids)) GROUP BY sender_email) junk`

/** A contact that is older than the junk did not come of it. */
const ONLY_JUNK_KNOWS = `
  SELECT c.id FROM ${JUNK_SENDERS} JOIN contact_emails e ON e.email = junk.email JOIN contacts c ON c.id = e.contact_id
  WHERE unixepoch(c.created_at) >= junk.since / 1000 AND ${IS_LIVE_SQL} AND NOT ${IS_USERS_OWN_SQL}
    AND NOT EXISTS (SELECT 1 FROM mails WHERE sender_email = lower(e.email) AND ${notAsideSql('mails.pid')})
    AND NOT EXISTS (
      SELECT 1 FROM mails_fts
      WHERE mails_fts MATCH '{to_text cc_text bcc_text} : "' || replace(e.email, '"', '') || '"'
        AND ${notAsideSql('mails_fts.rowid')})`

/** The user may have entered something meanwhile. */
const FORGET = `DELETE FROM contacts AS c WHERE id = ? AND NOT ${IS_USERS_OWN_SQL}`

/** The junk itself, for when it leaves its folder, and the last other mail of its sender, which gives back the name. */
const READ_AGAIN = `
  UPDATE mails SET is_contact_synced = 0 WHERE is_contact_synced = 1 AND pid IN (
    SELECT value FROM json_each(@pids)
    UNION SELECT (
      SELECT pid FROM mails WHERE sender_email = junk.email AND ${notAsideSql('mails.pid')} ORDER BY date DESC LIMIT 1)
    FROM ${JUNK_SENDERS} JOIN contact_emails e ON e.email = junk.email)`

let checkedUpTo = 0

/** Deletes the contacts that only junk knows, for good: they come back when the mail is taken out of the junk. */
export async function forgetSendersOfJunk(): Promise<number> {
  const newest = await getMaxMailPidAsync()
  const { pids } = (await dbAsync.get<{ pids: string }>(JUNK_TO_CHECK, [{ checkedUpTo }]))!
  let forgotten = 0
  for (const chunk of chunkArray<number>(JSON.parse(pids), BATCH_SIZE)) {
    const junk = { pids: JSON.stringify(chunk) }
    const contacts = await dbAsync.all<{ id: number }>(ONLY_JUNK_KNOWS, [junk])
    await dbAsync.batch([
      ...contacts.map(({ id }) => ({ sql: FORGET, params: [id] })),
      { sql: READ_AGAIN, params: [junk] },
    ])
    forgotten += contacts.length
  }
  checkedUpTo = newest
  return forgotten
}
