import { dbAsync } from '#main/database/dbWorkerPool.ts'

/**
 * The mails whose addresses the automatic creation of contacts has not seen yet. They are read
 * after a pid and not at an offset, because every batch that is marked leaves the set.
 */

/** A draft may hold half an address, and nobody has got it yet. */
const IS_DRAFT = `(+mailbox_id IN (SELECT id FROM mailboxes WHERE special_use = 'drafts')) IS 1`

/** The address lists are JSON text, as stored. */
export interface UnsyncedContactMail {
  pid: number
  mail_from: string | null
  mail_to: string | null
  mail_cc: string | null
  mail_bcc: string | null
  mail_replyto: string | null
  is_newsletter: 0 | 1 | null
  /** 1 unless a later mail of the same sender is stored. */
  is_latest: 0 | 1
}

export function findUnsyncedContactMailsAfterPidAsync(
  limit = 500,
  afterPid = 0,
): Promise<UnsyncedContactMail[]> {
  return dbAsync.all(
    `SELECT pid, mail_from, mail_to, mail_cc, mail_bcc, mail_replyto, is_newsletter, NOT EXISTS (
        SELECT 1 FROM mails later WHERE later.sender_email = mails.sender_email AND later.date > mails.date
      ) AS is_latest FROM mails
      WHERE is_contact_synced = 0 AND pid > @afterPid AND NOT ${IS_DRAFT} ORDER BY pid LIMIT @limit`,
    [{ afterPid, limit }],
  )
}

export async function getMaxMailPidAsync(): Promise<number> {
  const row = await dbAsync.get<{ pid: number | null }>('SELECT max(pid) AS pid FROM mails')
  return row?.pid ?? 0
}

export async function countMailsWithUnsyncedContactsAsync(): Promise<number> {
  const row = await dbAsync.get<{ count: number }>(
    `SELECT count(*) AS count FROM mails WHERE is_contact_synced = 0 AND NOT ${IS_DRAFT}`,
  )
  return row?.count ?? 0
}

export async function markMailsAsContactSyncedAsync(pids: readonly number[]): Promise<void> {
  if (pids.length === 0) return
  await dbAsync.run('UPDATE mails SET is_contact_synced = 1 WHERE pid IN (SELECT value FROM json_each(?))', [
    JSON.stringify(pids),
  ])
}

/** Marks the pids above `fromPid` up to `toPid` and returns how many changed. Keep the range short: other writes wait. */
export async function markUnsyncedContactMailsInPidRangeAsync(
  fromPid: number,
  toPid: number,
): Promise<number> {
  const { changes } = await dbAsync.run(
    'UPDATE mails SET is_contact_synced = 1 WHERE is_contact_synced = 0 AND pid > @fromPid AND pid <= @toPid',
    [{ fromPid, toPid }],
  )
  return changes
}
