import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { KNOWN_AS_SQL } from '#main/identity/knownMails.ts'
import type { PreparedMailItem } from '#main/intake/pipeline/prepareMailWrite.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'

/**
 * Why a mail has got a new row. Only one that arrived is news: rules, blocks and notifications leave all others
 * alone.
 */
type Appearance =
  | 'arrived'
  /** The mail was in its folder when that was first read, or came to it long after its receipt. */
  | 'there before'
  /** The account has it elsewhere, had it until lately, or got it from this app. */
  | 'known'

/**
 * Other programs copy old mail into folders: such a mail is older than the folder's last complete sync. A day is
 * allowed, since clocks differ and some servers collect mail from others.
 */
const OLDER_MS = 24 * 60 * 60_000
/** How often a complete reading is noted: each time is written. */
const COMPLETE_NOTED_MS = 60 * 60_000
const COMPLETE_LATELY_MS = 24 * 60 * 60_000

/** On a device whose clock is ahead all mail looks old, but what arrives is the newest of its account. */
const HAS_NEWER_MAIL = `EXISTS (
  SELECT 1 FROM mailboxes folder WHERE folder.mail_account_id = m.mail_account_id
    AND ifnull(folder.special_use, '') NOT IN ('sent', 'drafts')
    AND EXISTS (
      SELECT 1 FROM mails newer WHERE newer.mailbox_id = folder.id AND newer.date > m.date
        AND (folder.id != m.mailbox_id OR newer.uid < m.uid)
    )
)`

const READ_MAIL = `
  SELECT ${TRAIT_COLUMNS}, m.pid, m.mail_account_id AS accountId, m.mail_identity AS identity,
    r.mailbox_id IS NULL OR (r.uid_validity IS m.uid_validity AND m.uid <= r.first_uid)
      OR (m.date < min(r.complete_at, @now) - ${OLDER_MS} AND ${HAS_NEWER_MAIL}) AS wasThere,
    ${KNOWN_AS_SQL} AS knownAs
  FROM mails m LEFT JOIN folder_readings r ON r.mailbox_id = m.mailbox_id WHERE m.pid = @pid`

/**
 * Of two copies that come together, the later row is the known one. Gmail shows a mail to oneself in two folders; the
 * one for sent mail does not make it known.
 */
const ROWS_UNDER_ITS_ID = `
  SELECT ${TRAIT_COLUMNS} FROM mails m LEFT JOIN mailboxes folder ON folder.id = m.mailbox_id
  WHERE m.mail_account_id = @accountId AND m.mail_identity = @identity AND m.pid < @pid
    AND ifnull(folder.special_use, '') != 'sent'`

const NOTE_FIRST_READING = `
  INSERT INTO folder_readings (mailbox_id, uid_validity, first_uid, complete_at)
  SELECT id, @generation, @newestUid, @now FROM mailboxes WHERE id = @mailboxId
  ON CONFLICT DO NOTHING`

/** Whatever a new folder holds came after the account's mails were last here. */
const NOTE_NEW_FOLDER = `
  INSERT INTO folder_readings (mailbox_id, uid_validity, first_uid, complete_at)
  SELECT @mailboxId, 0, 0, max(complete_at)
  FROM folder_readings JOIN mailboxes ON mailboxes.id = mailbox_id WHERE mail_account_id = @accountId
  HAVING count(*) > 0
  ON CONFLICT DO NOTHING`

const IS_COMPLETE_NEWS = `
  SELECT 1 FROM folder_readings r JOIN mailbox_state state ON state.id = r.mailbox_id
  WHERE r.mailbox_id = @mailboxId AND state.last_metadata_uid = state.last_uid
    AND r.complete_at NOT BETWEEN @now - ${COMPLETE_NOTED_MS} AND @now`

/** The newest UID of each folder when this run first saw it; 0 once it was renumbered. */
const heads = new Map<string, { generation: number; uid: number }>()

interface FirstReading {
  generation: number
  newestUid: number
}

/**
 * First readings that are still to be noted: that needs the folder's row, which the inbox of a new account may not have
 * yet.
 */
const readingsToNote = new Map<string, FirstReading>()

/** To be called at every contact with a folder, before its mails are fetched. The first one counts. */
export function noteFolderHead(mailboxId: string, uidValidity: unknown, newestUid: number): void {
  const generation = uidValidityOf(uidValidity)
  if (!generation || !(newestUid >= 0)) return
  const head = heads.get(mailboxId)
  // Of a folder that was renumbered meanwhile, only what has come since gets new rows.
  if (head?.generation !== generation) heads.set(mailboxId, { generation, uid: head ? 0 : newestUid })
  if (readingsToNote.get(mailboxId)?.generation !== generation)
    readingsToNote.set(mailboxId, { generation, newestUid })
  guarded('[arrivals] the first reading of a folder could not be noted:', () => noteFirstReading(mailboxId))
}

function noteFirstReading(mailboxId: string): void {
  const reading = readingsToNote.get(mailboxId)
  if (!reading) return
  // Reads first, so that new mail does not wait for the write lock.
  const isNoted =
    prepared(db, 'SELECT 1 FROM folder_readings WHERE mailbox_id = ?').get(mailboxId) ||
    prepared(db, NOTE_FIRST_READING).run({ mailboxId, ...reading, now: Date.now() }).changes > 0
  if (isNoted) readingsToNote.delete(mailboxId)
}

/** To be called for folders that an account did not have when its folders were last listed, before they are read. */
export function noteNewFolders(accountId: number, paths: Iterable<string>): void {
  guarded('[arrivals] a new folder could not be noted:', () => {
    for (const path of paths)
      prepared(db, NOTE_NEW_FOLDER).run({ mailboxId: formatMailboxId(path, accountId), accountId })
  })
}

/** To be called when the sync has found a folder up to date. */
export async function noteFolderComplete(mailboxId: string): Promise<void> {
  const now = Date.now()
  await guarded('[arrivals] the reading of a folder could not be noted:', async () => {
    if (prepared(db, IS_COMPLETE_NEWS).get({ mailboxId, now }))
      await dbAsync.run('UPDATE folder_readings SET complete_at = ? WHERE mailbox_id = ?', [now, mailboxId])
  })
}

const WAS_COMPLETE_LATELY = `
  SELECT 1 FROM folder_readings
  WHERE mailbox_id IN (SELECT value FROM json_each(@ids)) AND complete_at > @now - ${COMPLETE_LATELY_MS}`

/** Whether one of the folders was up to date within a day: should it fail now, it may soon be read again. */
export function wasCompleteLately(mailboxIds: readonly string[]): boolean {
  return (
    prepared(db, WAS_COMPLETE_LATELY).get({ ids: JSON.stringify(mailboxIds), now: Date.now() }) !== undefined
  )
}

/** For an account that was pointed at another mailbox, whose mails are all there before. */
export function forgetReadings(accountId: number): void {
  for (const seen of [heads, readingsToNote])
    for (const mailboxId of seen.keys())
      if (parseMailboxId(mailboxId)?.accountId === accountId) seen.delete(mailboxId)
  const ofAccount = 'SELECT id FROM mailboxes WHERE mail_account_id = ?'
  prepared(db, `DELETE FROM folder_readings WHERE mailbox_id IN (${ofAccount})`).run(accountId)
}

/** Whether a mail came while the app was running. The user is told of no other. */
export function cameInThisRun(mailboxId: string, uidValidity: unknown, uid: number): boolean {
  const head = heads.get(mailboxId)
  return head?.generation === uidValidityOf(uidValidity) && uid > head.uid
}

/** Tells the mails that a folder held when it was first read; the answer is good for one batch. */
export function readFirstReading(mailboxId: string): (item: PreparedMailItem) => boolean {
  noteFirstReading(mailboxId)
  const sql = 'SELECT uid_validity, first_uid FROM folder_readings WHERE mailbox_id = ?'
  const first = prepared<{ uid_validity: number; first_uid: number }>(db, sql).get(mailboxId)
  return ({ row, uid }) =>
    !first || (first.uid_validity === uidValidityOf(row.uid_validity) && uid <= first.first_uid)
}

interface NewRow extends TraitRow {
  pid: number
  accountId: number
  identity: string | null
  wasThere: number
  /** 2 when it had another row here, 1 when this app sent it. */
  knownAs: 1 | 2 | null
}

function readNewRow(pid: number): NewRow | undefined {
  const folder = prepared<{ id: string }>(db, 'SELECT mailbox_id AS id FROM mails WHERE pid = ?').get(pid)
  if (folder) noteFirstReading(folder.id)
  return prepared<NewRow>(db, READ_MAIL).get({ pid, now: Date.now() })
}

/** For the new row of a fetched mail. Throws when the database cannot tell. */
export function appearanceOf(pid: number): Appearance {
  const mail = readNewRow(pid)
  if (!mail || mail.wasThere) return 'there before'
  return mail.knownAs || isHeldAlready(mail) ? 'known' : 'arrived'
}

/** For what counts mails: whether this one was counted with another row. Moved, it must not count again. */
export function hadRowBefore(pid: number): boolean {
  const mail = readNewRow(pid)
  return mail !== undefined && (mail.knownAs === 2 || isHeldAlready(mail))
}

function isHeldAlready(mail: NewRow): boolean {
  const { pid, accountId, identity } = mail
  return prepared<TraitRow>(db, ROWS_UNDER_ITS_ID)
    .all({ pid, accountId, identity })
    .some(other => compareMails(traitsOf(mail), traitsOf(other)) === 'same')
}

/** For a database that lacks mails which have been dealt with. */
export const BEGIN_NEW_FIRST_READINGS = 'DELETE FROM folder_readings'
