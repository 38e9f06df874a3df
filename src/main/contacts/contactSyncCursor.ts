import { dbAsync } from '#main/database/dbWorkerPool.ts'

/**
 * The mails whose addresses the automatic creation of contacts has not seen yet. They are read
 * after a pid and not at an offset, because every batch that is marked leaves the set.
 */

const foldersSql = (roles: string) => `(SELECT id FROM mailboxes WHERE special_use IN (${roles}))`
export const JUNK_FOLDERS = foldersSql("'junk', 'spam'")

/**
 * Not read before they leave these folders. A draft may hold half an address, and nobody has got it yet. Who only sends
 * junk would be offered as a recipient, also after the user has deleted it.
 */
const FOLDERS_ASIDE = foldersSql("'junk', 'spam', 'trash', 'drafts'")

/** The index has it without the rows, which are long, and those folders may hold any number of mails. */
const notInSql = (folders: string, pid: string) => `(SELECT mailbox_id FROM mails AS place
  INDEXED BY idx_mails_search_scope WHERE place.pid = ${pid}) IN ${folders} IS NOT TRUE`
export const notAsideSql = (pid: string) => notInSql(FOLDERS_ASIDE, pid)

const MAILS_ASKED = 20

/** Mailing lists do, and web forms, which want the answers to go elsewhere. So may a person, under one name. */
const MAY_BEAR_OTHERS_NAME = `(is_newsletter = 1
  OR (instr(mail_replyto, '@') > 0 AND instr(lower(mail_replyto), sender_email) = 0)) IS 1`

/** The address lists are JSON text, as stored. */
export interface UnsyncedContactMail {
  pid: number
  mail_from: string | null
  mail_replyto: string | null
  mail_to: string | null
  mail_cc: string | null
  mail_bcc: string | null
  /** The sender is one who may send in the names of others. */
  may_bear_others_name: 0 | 1
  /** 1 unless a later one of those that are read has the same sender: spam often names somebody else. */
  is_latest: 0 | 1
  /** Under how many names the latest such mails of the sender came; 0 unless this is the last of them. */
  sender_names: number
}

export function findUnsyncedContactMailsAfterPidAsync(
  limit: number,
  afterPid: number,
): Promise<UnsyncedContactMail[]> {
  return dbAsync.all(
    `SELECT *, iif(may_bear_others_name AND is_latest, (
        SELECT count(DISTINCT mail_from) FROM (
          SELECT mail_from, ${MAY_BEAR_OTHERS_NAME} AS is_asked FROM mails
          WHERE sender_email = unread.sender_email AND ${notInSql(JUNK_FOLDERS, 'mails.pid')}
          ORDER BY date DESC LIMIT ${MAILS_ASKED})
        WHERE is_asked
      ), 0) AS sender_names
      FROM (
        SELECT pid, mail_from, mail_replyto, mail_to, mail_cc, mail_bcc, sender_email,
          ${MAY_BEAR_OTHERS_NAME} AS may_bear_others_name, NOT EXISTS (
          SELECT 1 FROM mails later
          WHERE later.sender_email = mails.sender_email AND later.date > mails.date
            AND ${notAsideSql('later.pid')}
        ) AS is_latest FROM mails
        WHERE pid IN (SELECT pid FROM mails WHERE is_contact_synced = 0 AND ${notAsideSql('mails.pid')}
          AND pid > @afterPid ORDER BY pid LIMIT @limit)
      ) AS unread ORDER BY pid`,
    [{ afterPid, limit }],
  )
}

export async function getMaxMailPidAsync(): Promise<number> {
  const row = await dbAsync.get<{ pid: number | null }>('SELECT max(pid) AS pid FROM mails')
  return row?.pid ?? 0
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
