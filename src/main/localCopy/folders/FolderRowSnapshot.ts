import { dbAsync } from '#main/database/dbWorkerPool.ts'

export interface FolderRow {
  pid: number
  /** 0 for a row without a UID. */
  uid: number
  message_id?: string | null
  size?: number | null
}

/** What a pass compares with the server. */
export function readFolderRowsAsync(mailboxId: string, withIdentities = false): Promise<FolderRow[]> {
  return readRows(mailboxId, withIdentities ? ", 'message_id', message_id, 'size', size" : '')
}

/** Only the folder's rows above a UID. */
export function readFolderRowsAbove(mailboxId: string, uid: number): Promise<FolderRow[]> {
  return readRows(mailboxId, '', uid)
}

/** They come as one text, which crosses from the worker far quicker than rows do. */
async function readRows(mailboxId: string, more: string, above?: number): Promise<FolderRow[]> {
  const snapshot = await dbAsync.get<{ rows: string }>(
    `SELECT json_group_array(json_object('pid', pid, 'uid', ifnull(uid, 0) ${more})) AS rows
     FROM mails WHERE mailbox_id = ? ${above === undefined ? '' : 'AND uid > ?'}`,
    above === undefined ? [mailboxId] : [mailboxId, above],
  )
  return JSON.parse(snapshot!.rows)
}

/**
 * The number to compare with the server's count. While a row has no UID it is -1, which equals no
 * count: such a row must not stand in for a missing mail.
 */
export async function countFolderRows(mailboxId: string): Promise<number> {
  const row = await dbAsync.get<{ count: number }>(
    `SELECT CASE
       WHEN EXISTS (SELECT 1 FROM mails WHERE mailbox_id = @mailboxId AND uid IS NULL)
         OR EXISTS (SELECT 1 FROM mails WHERE mailbox_id = @mailboxId AND uid <= 0) THEN -1
       ELSE (SELECT count(*) FROM mails WHERE mailbox_id = @mailboxId)
     END AS count`,
    [{ mailboxId }],
  )
  return row!.count
}

/** To compare with the unread mails that the server counts. */
export async function countUnreadRows(mailboxId: string): Promise<number> {
  const sql = 'SELECT count(*) AS count FROM mails WHERE mailbox_id = ? AND is_seen = 0'
  return (await dbAsync.get<{ count: number }>(sql, [mailboxId]))!.count
}
