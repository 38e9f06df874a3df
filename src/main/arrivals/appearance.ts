import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { IS_KNOWN_SQL } from '#main/identity/knownMails.ts'
import { uidValidityOf } from '#main/live/UidGenerationGuard.ts'

/**
 * Why a mail has got a new row. Only one that arrived is news: rules, blocks and notifications leave all others
 * alone.
 */
export type Appearance =
  | 'arrived'
  /** It was in its folder when that was first read, or is older. */
  | 'there before'
  /** The account has it elsewhere, had it until lately, or got it from this app. */
  | 'known'

/** Other programs copy old mail into folders, and clocks differ. */
const OLDER_MS = 24 * 60 * 60_000

const READ_MAIL = `
  SELECT ${TRAIT_COLUMNS}, m.mail_account_id AS accountId, m.mail_identity AS identity,
    f.mailbox_id IS NULL OR (f.uid_validity IS m.uid_validity AND m.uid <= f.last_uid)
      OR m.date < f.read_at - ${OLDER_MS} AS wasThere,
    ${IS_KNOWN_SQL} AS isKnown
  FROM mails m LEFT JOIN folder_first_readings f ON f.mailbox_id = m.mailbox_id WHERE m.pid = @pid`

/** Gmail shows a mail to oneself in two folders; the one for sent mail does not make it known. */
const ROWS_UNDER_ITS_ID = `
  SELECT ${TRAIT_COLUMNS} FROM mails m LEFT JOIN mailboxes folder ON folder.id = m.mailbox_id
  WHERE m.mail_account_id = @accountId AND m.mail_identity = @identity AND m.pid != @pid
    AND lower(ltrim(ifnull(folder.special_use, ''), '\\')) != 'sent'`

const NOTE_FIRST_READING = `
  INSERT INTO folder_first_readings (mailbox_id, uid_validity, last_uid, read_at)
  SELECT id, @generation, @newestUid, @now FROM mailboxes WHERE id = @mailboxId
  ON CONFLICT DO NOTHING`

/** The newest UID of each folder when this run first saw it. */
const heads = new Map<string, { generation: number; uid: number }>()

/** To be called at every contact with a folder, before its mails are fetched. The first one counts. */
export function noteFolderHead(mailboxId: string, uidValidity: unknown, newestUid: number): void {
  const generation = uidValidityOf(uidValidity)
  if (!generation || !(newestUid >= 0)) return
  if (heads.get(mailboxId)?.generation !== generation) heads.set(mailboxId, { generation, uid: newestUid })
  guarded('[arrivals] the first reading of a folder could not be noted:', () => {
    // Reads first, so that new mail does not wait for the write lock.
    const isNoted = prepared(db, 'SELECT 1 FROM folder_first_readings WHERE mailbox_id = ?').get(mailboxId)
    if (!isNoted) prepared(db, NOTE_FIRST_READING).run({ mailboxId, generation, newestUid, now: Date.now() })
  })
}

/** Whether a mail came while the app was running. The user is told of no other. */
export function cameInThisRun(mailboxId: string, uidValidity: unknown, uid: number): boolean {
  const head = heads.get(mailboxId)
  return head?.generation === uidValidityOf(uidValidity) && uid > head.uid
}

export function wasThereAtFirstReading(mailboxId: string, uidValidity: unknown, uid: number): boolean {
  const sql = 'SELECT uid_validity, last_uid FROM folder_first_readings WHERE mailbox_id = ?'
  const first = prepared<{ uid_validity: number; last_uid: number }>(db, sql).get(mailboxId)
  return !first || (first.uid_validity === uidValidityOf(uidValidity) && uid <= first.last_uid)
}

/** For the new row of a fetched mail. Throws when the database cannot tell. */
export function appearanceOf(pid: number): Appearance {
  type Found = TraitRow & { accountId: number; identity: string | null; wasThere: number; isKnown: number }
  const mail = prepared<Found>(db, READ_MAIL).get({ pid })
  if (!mail || mail.wasThere) return 'there before'
  const { accountId, identity } = mail
  const others = prepared<TraitRow>(db, ROWS_UNDER_ITS_ID).all({ pid, accountId, identity })
  const isHeld = others.some(other => compareMails(traitsOf(mail), traitsOf(other)) === 'same')
  return mail.isKnown || isHeld ? 'known' : 'arrived'
}

/** For a restored database: all that came since its backup was made has been dealt with. */
export const BEGIN_NEW_FIRST_READINGS = [
  'DELETE FROM folder_first_readings',
  'DELETE FROM automation_pending_rules',
]
