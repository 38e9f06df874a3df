import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { plainMessageId } from './storedId.ts'

// The mails that an account held until lately, or that this app puts on its server. When they appear in a folder,
// they are no news.

const REMEMBERED_MS = 30 * 24 * 60 * 60_000

interface AppendedMail {
  messageId: string | null | undefined
  size: number
  /** Left out where the server dates the mail. */
  receivedAt?: Date | string | number
}

const NOTE =
  'INSERT INTO known_mails (mail_account_id, message_id, received_at, size, noted_at, has_left, pid, flags)'

/** The Message-ID of the row; '' for a made-up one, since those changed between versions. */
export const realIdSql = (row: string) => `iif(instr(${row}.mail_identity, '@') > 0,
  substr(${row}.mail_identity, 1, instr(${row}.mail_identity || '__namesake', '__namesake') - 1), '')`

/**
 * What went to two addresses of the user's may come twice, with other header fields about the way it took. Each is then
 * stored as a mail of its own, like the scans of a device that gives them all one Message-ID and subject.
 */
export const cameTwiceSql = (one: string, other: string) => `(
  ${one}.sender_email IS ${other}.sender_email AND ${one}.subject IS ${other}.subject
  AND abs(${one}.size - ${other}.size) < 1000 AND abs(${one}.date - ${other}.date) < 3600000)`

/** Devices send reports that differ by their text alone. One that is still to come tells nothing. */
export const haveOtherTextsSql = (one: string, other: string) =>
  `ifnull(${one}.body_search_text <> ${other}.body_search_text AND '' NOT IN (${one}.body_search_text, ${other}.body_search_text), 0)`

/** Whether the mail of the row `m` is the later of two that came so. */
export const IS_SECOND_DELIVERY_SQL = `(instr(m.mail_identity, '__namesake') > 0 AND EXISTS (
  SELECT 1 FROM mails first
  WHERE first.mail_account_id = m.mail_account_id AND first.mail_identity = ${realIdSql('m')}
    AND ${cameTwiceSql('first', 'm')}))`

/**
 * Notes the mails that `pids` selects; to be run right before they are deleted. One that a renumbered folder no longer has
 * lost its uid before, and keeps the UIDVALIDITY. `flags` says what is noted of those of the row `m`.
 */
export const noteLeavingMailsSql = (pids: string, flags = 'NULL') => `
  ${NOTE} SELECT m.mail_account_id, ${realIdSql('m')}, m.date / 1000, ifnull(m.size, 0), unixepoch() * 1000, 1,
    m.pid, ${flags}
  FROM mails m
  WHERE m.pid IN (${pids})
    AND (m.uid > 0 OR m.uid_validity > 0 OR EXISTS (SELECT 1 FROM local_mail_sources WHERE pid = m.pid))`

/** For `noteLeavingMailsSql`, of rows that the server no longer has. Only with tags: years of mail may be archived at once. */
export const FLAGS_WITH_TAGS_SQL = `iif(m.mail_identity = ${realIdSql('m')} AND EXISTS (
  SELECT 1 FROM tag_keywords WHERE kind = 'keyword' AND instr(lower(m.flags), lower('"' || value || '"')) > 0
), m.flags, NULL)`

/** Whether the mail of the row `m` is known: 2 when it had another row here, 1 when this app sent it, else NULL. */
export const KNOWN_AS_SQL = `(
  SELECT 1 + max(k.has_left) FROM known_mails k
  WHERE k.mail_account_id = m.mail_account_id AND k.message_id = ${realIdSql('m')}
    AND k.size = m.size AND ifnull(k.received_at, m.date / 1000) = m.date / 1000)`

/** The rows of the mail's copies: those of now, and those that went since. */
const COPIES = `
  WITH mail AS (
    SELECT ${realIdSql('m')} AS id, ifnull(size, 0) AS size, date / 1000 AS receivedAt FROM mails m WHERE pid = @pid
    UNION SELECT message_id, size, received_at FROM known_mails WHERE pid = @pid)
  SELECT m.pid, 0 AS hasLeft FROM mail CROSS JOIN mails m ON m.mail_account_id = @accountId
    AND m.mail_identity BETWEEN mail.id AND mail.id || '__namesake~' AND ${realIdSql('m')} = mail.id
  WHERE mail.id <> '' AND ifnull(m.size, 0) = mail.size AND m.date / 1000 = mail.receivedAt
    AND m.pid <> @pid AND +m.uid > 0
  UNION SELECT k.pid, 1 FROM mail CROSS JOIN known_mails k
    ON k.mail_account_id = @accountId AND k.message_id = mail.id
  WHERE mail.id <> '' AND k.size = mail.size AND k.received_at = mail.receivedAt
    AND k.pid <> @pid AND k.pid <= @newestPid AND k.noted_at > @since - 1000
  ORDER BY 1`

interface Moment {
  /** Rows up to this one were there before: they are copies of the mail, and no new place. */
  newestPid: number
  since: number
}

function copiesOf(pid: number, accountId: number, { newestPid, since }: Moment) {
  const copies = prepared<{ pid: number; hasLeft: number }>(db, COPIES).all({
    pid,
    accountId,
    newestPid,
    since,
  })
  const pidsWhere = (test: (copy: (typeof copies)[number]) => boolean) =>
    copies.filter(test).map(copy => copy.pid)
  return {
    newer: pidsWhere(copy => !copy.hasLeft && copy.pid > newestPid),
    older: pidsWhere(copy => !copy.hasLeft && copy.pid <= newestPid),
    left: pidsWhere(copy => copy.hasLeft === 1),
  }
}

const NOTE_COMPARED =
  'UPDATE mail_accounts SET compared_pid = (SELECT ifnull(max(pid), 0) FROM mails) WHERE id = ?'

/**
 * To be called when the sync has compared all folders, and `before` the first time: until the next time, a mail that
 * another device has moved may have a row in both places.
 */
export function noteFoldersCompared(accountId: number, before = false): void {
  prepared(db, before ? `${NOTE_COMPARED} AND compared_pid IS NULL` : NOTE_COMPARED).run(accountId)
}

/** A row above it may be the new place of any mail. Null when all may be copies. */
export function newestComparedPid(accountId: number): number | null {
  const sql = 'SELECT compared_pid AS pid FROM mail_accounts WHERE id = ?'
  return prepared<{ pid: number | null }>(db, sql).get(accountId)?.pid ?? null
}

/**
 * The row that a mail has got since another device moved it within its account; its own one may be gone. Undefined, too,
 * when that may be the row of another copy of it: what has become of that one, only a whole sync tells (`hasSynced`).
 */
export function rowInNewPlace(
  pid: number,
  accountId: number,
  { hasSynced, ...before }: Moment & { hasSynced: boolean },
): number | undefined {
  const { newer, older, left } = copiesOf(pid, accountId, before)
  const hasCopy = older.length + left.length > 0
  if (!hasCopy) return newer.at(-1)
  // Copies that have all moved on are in the order in which they were.
  const moved = [...left, pid].sort((a, b) => a - b)
  return hasSynced && newer.length === moved.length ? newer[moved.indexOf(pid)] : undefined
}

/** The same after a sync, for what is to be deleted: undefined when the account holds, or held lately, any other copy. */
export function onlyRowInNewPlace(pid: number, accountId: number, newestPid: number): number | undefined {
  const { newer, older, left } = copiesOf(pid, accountId, { newestPid, since: 0 })
  return newer.length + older.length + left.length === 1 ? newer[0] : undefined
}

export interface KnownMail {
  messageId: string
  /** The second of its receipt, where the app knows it. */
  receivedAt: number | null
  size: number
}

/** The known mails that have these Message-IDs. */
export function knownMailsOf(accountId: number, messageIds: readonly string[]): KnownMail[] {
  const sql = `
    SELECT message_id AS messageId, received_at AS receivedAt, size
    FROM json_each(?) AS wanted CROSS JOIN known_mails ON mail_account_id = ? AND message_id = wanted.value`
  return prepared<KnownMail>(db, sql).all(JSON.stringify(messageIds), accountId)
}

/** To be called before the APPEND goes out: a live connection may hear of the mail before its answer comes. */
export function noteAppendedMail(accountId: number, { messageId, size, receivedAt }: AppendedMail): void {
  const id = plainMessageId(messageId ?? '')
  const time = new Date(receivedAt ?? Number.NaN).getTime()
  guarded('[known-mails] a mail could not be noted:', () =>
    prepared(db, `${NOTE} VALUES (?, ?, ?, ?, ?, 0, NULL, NULL)`).run(
      accountId,
      id.includes('@') ? id : '',
      Number.isNaN(time) ? null : Math.floor(time / 1000),
      size,
      Date.now(),
    ),
  )
}

export function forgetOldKnownMails(): void {
  prepared(db, 'DELETE FROM known_mails WHERE noted_at < ?').run(Date.now() - REMEMBERED_MS)
}
