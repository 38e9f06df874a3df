/*
 * Brings the mail counts and last dates stored with contacts and their addresses into line with
 * the `mails` table. Each of the two steps reads the rows whose stored numbers differ from a fresh
 * count and writes just those back in chunks. Contacts get totals of mails from and to all their
 * addresses, while an address gets what the user's own addresses sent to it.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { onePassAtATime } from '#main/foundation/onePassAtATime.ts'
import { ownAddressesJson, UNCOUNTED_SPECIAL_USE_SQL } from '#main/localCopy/accounts/OwnAddresses.ts'
import { IS_LIVE_SQL } from './store/contactSql.ts'

// The numbers that suggestions are ranked by. They are counted on the read lane; only changed rows are written.

const WRITE_CHUNK = 500

/**
 * Grouping first gives one row per address, so the joins that follow do not multiply mails. The
 * column name goes into the SQL as it is and must be a constant.
 */
const countedBy = (column: string) =>
  `SELECT ${column} AS address, count(*) AS mails, max(date) AS latest FROM mails GROUP BY ${column}`

/** Counts rows, in every folder. The last date outlives the mails. */
const CHANGED_CONTACTS = `
  WITH sent_by AS MATERIALIZED (${countedBy('sender_email')}),
  sent_to AS MATERIALIZED (${countedBy('first_recipient_email')}),
  counted AS (
    SELECT e.contact_id AS id, coalesce(sum(f.mails), 0) AS mailsFrom, coalesce(sum(t.mails), 0) AS mailsTo,
      max(max(coalesce(f.latest, t.latest), coalesce(t.latest, f.latest))) AS latest
    FROM contact_emails e
      LEFT JOIN sent_by f ON f.address = lower(e.email) LEFT JOIN sent_to t ON t.address = lower(e.email)
    GROUP BY e.contact_id)
  SELECT counted.* FROM counted JOIN contacts c USING (id)
  WHERE ${IS_LIVE_SQL} AND (c.email_count_from IS NOT mailsFrom OR c.email_count_to IS NOT mailsTo
    OR c.last_email_date IS NOT coalesce(latest, c.last_email_date))`

/**
 * Tests again that the contact is live, since it may have been deleted between the read and this
 * write.
 */
const WRITE_CONTACT = `
  UPDATE contacts AS c
  SET email_count_from = @mailsFrom, email_count_to = @mailsTo, last_email_date = coalesce(@latest, last_email_date)
  WHERE id = @id AND ${IS_LIVE_SQL}`

/** Counts messages, so that a copy in a second folder adds nothing. */
const CHANGED_ADDRESSES = `
  WITH sent AS MATERIALIZED (
    SELECT m.first_recipient_email AS address, max(m.date) AS latest,
      count(DISTINCT coalesce(nullif(m.message_id, ''), m.pid)) AS messages
    FROM mails m
    WHERE m.sender_email IN (SELECT value FROM json_each(@own)) AND m.first_recipient_email != ''
      AND coalesce(m.is_system_message, 0) = 0
      AND NOT EXISTS (SELECT 1 FROM mailboxes WHERE id = m.mailbox_id AND special_use IN ${UNCOUNTED_SPECIAL_USE_SQL})
    GROUP BY m.first_recipient_email)
  SELECT e.id, coalesce(messages, 0) AS messages, latest FROM contact_emails e LEFT JOIN sent ON address = lower(e.email)
  WHERE e.sent_count IS NOT coalesce(messages, 0) OR e.last_sent_at IS NOT latest`

/**
 * Unlike a contact's date, this one is not kept: an address without counted mails goes back to 0
 * and null.
 */
const WRITE_ADDRESS =
  'UPDATE contact_emails SET sent_count = @messages, last_sent_at = @latest WHERE id = @id'

/** Calls during a pass join it and cause one more. Never rejects. */
export const updateAllContactEmailCounts = onePassAtATime(() =>
  guarded('[ContactDAO] updateAllContactEmailCounts failed:', async () => {
    // One guard spans both steps, so a failure here leaves the addresses for a later pass.
    await writeChanged(CHANGED_CONTACTS, WRITE_CONTACT)
    await writeChanged(CHANGED_ADDRESSES, WRITE_ADDRESS)
  }),
)

/**
 * The columns that `readSql` returns must bear the names of the parameters in `writeSql`, because
 * each row is bound as it comes.
 */
async function writeChanged(readSql: string, writeSql: string): Promise<void> {
  const changed = (await dbAsync.all(readSql, [{ own: ownAddressesJson() }])).map(row => [row])
  // 1200 changed rows go out as 500, 500 and 200. Whatever stays unwritten still differs and is
  // found by the next pass.
  for (const chunk of chunkArray(changed, WRITE_CHUNK)) await dbAsync.preparedBatch(writeSql, chunk)
}
