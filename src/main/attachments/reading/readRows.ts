import { db } from '#main/database/sqliteDatabase.ts'
import { mailboxPathSql, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { currentPathOf } from '#main/localCopy/folders/renamedFolders.ts'
import { mailboxIdOf } from '#main/localCopy/mails/mailPlaces.ts'
import { startsOfMovesUnderWay } from '#main/localCopy/queue/PendingMoveActions.ts'

/** Where the server keeps a mail. */
export interface ServerPlace {
  pid: number
  uid: number
  uid_validity: number | null
  mail_identity: string | null
  mail_account_id: number | null
  mailbox_id: string | null
  mailbox_path: string | null
}

/** An attachment with what it takes to find its bytes. */
export interface AttachmentReadRow extends ServerPlace {
  id: number
  mail_pid: number
  filename: string
  part_id: string | null
  mime_type: string | null
  cid: string | null
  size: number
  filepath: string
  draft_local: number
  cached_path: string | null
  sender_email: string | null
  mail_date: number
}

const PLACE_COLUMNS = `m.pid, m.uid, m.uid_validity, m.mail_identity, m.mail_account_id, m.mailbox_id,
  ${mailboxPathSql('m.mailbox_id')} AS mailbox_path`

function readRows(condition: string, params: object): AttachmentReadRow[] {
  const sql = `SELECT a.id, a.mail_pid, a.filename, a.part_id, a.mime_type, a.cid, a.size, a.filepath,
      a.draft_local, a.cached_path, m.sender_email, m.date AS mail_date, ${PLACE_COLUMNS}
    FROM attachments a JOIN mails m ON m.pid = a.mail_pid WHERE ${condition} ORDER BY a.id`
  return db.prepare(sql).all(params) as AttachmentReadRow[]
}

/** Leaves out attachments that are gone or have lost their mail. */
export function attachmentReadRows(ids: readonly number[]): AttachmentReadRow[] {
  return readRows('a.id IN (SELECT value FROM json_each(@ids))', { ids: JSON.stringify(ids) })
}

export function attachmentReadRow(id: number): AttachmentReadRow | undefined {
  return attachmentReadRows([id])[0]
}

export function readRowsOfMail(mailPid: number): AttachmentReadRow[] {
  return readRows('a.mail_pid = @mailPid', { mailPid })
}

export function missingAttachmentIds(ids: readonly number[]): number[] {
  const existing = new Set(attachmentReadRows(ids).map(row => row.id))
  return ids.filter(id => !existing.has(id))
}

/** Null for a mail that is gone, lies in Local Folders or has no place on its server yet. */
export function serverPlaceOfMail(mailPid: number): ServerPlace | null {
  const place = db.prepare(`SELECT ${PLACE_COLUMNS} FROM mails m WHERE m.pid = @mailPid`).get({ mailPid }) as
    | ServerPlace
    | undefined
  return place && isOnServer(place) ? place : null
}

/**
 * The rows with where the server has their mails now. The row of a queued move, which may wait long, lies in the new folder
 * already, where its uid names another mail.
 */
export function asOnServer<Row extends ServerPlace>(rows: readonly Row[]): Row[] {
  const starts = startsOfMovesUnderWay(rows.map(({ pid }) => pid))
  return rows.map(row => {
    const start = starts.get(row.pid)
    if (!start) return { ...row, mailbox_path: row.mailbox_id && currentPathOf(row.mailbox_id) }
    return {
      ...row,
      uid: start.uid,
      uid_validity: start.uidValidity || null,
      mail_account_id: start.accountId,
      mailbox_id: mailboxIdOf({ accountId: start.accountId, path: start.mailboxPath }),
      mailbox_path: start.mailboxPath,
    }
  })
}

export function isOnServer(place: ServerPlace): boolean {
  return (
    place.uid > 0 && Boolean(place.mailbox_path) && findAccount(resolveAccountId(place))?.isLocal === false
  )
}

/** 0 when it cannot be told. Older mail rows name their account only in the id of their folder. */
export function resolveAccountId({
  mail_account_id,
  mailbox_id,
}: Pick<ServerPlace, 'mail_account_id' | 'mailbox_id'>): number {
  return mail_account_id && mail_account_id > 0
    ? mail_account_id
    : (parseMailboxId(mailbox_id)?.accountId ?? 0)
}
