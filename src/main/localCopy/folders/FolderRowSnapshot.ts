import { dbAsync } from '#main/database/dbWorkerPool.ts'

export interface FolderRow {
  pid: number
  /** 0 for a row without a UID. */
  uid: number
  message_id?: string | null
  size?: number | null
  date?: number | null
}

/** What a pass compares with the server. */
export function readFolderRowsAsync(mailboxId: string, withIdentities = false): Promise<FolderRow[]> {
  return readRows(mailboxId, withIdentities ? ", 'message_id', message_id, 'size', size, 'date', date" : '')
}

/** Only the folder's rows above a UID. */
export function readFolderRowsAbove(mailboxId: string, uid: number): Promise<FolderRow[]> {
  return readRows(mailboxId, '', uid)
}

/** Only the folder's rows on these UIDs. */
export function readFolderRowsOn(mailboxId: string, uids: readonly number[]): Promise<FolderRow[]> {
  const sql = `
    SELECT m.pid, m.uid FROM json_each(?) AS wanted CROSS JOIN mails AS m
    WHERE m.mailbox_id = ? AND m.uid = wanted.value`
  return uids.length === 0
    ? Promise.resolve([])
    : dbAsync.all<FolderRow>(sql, [JSON.stringify(uids), mailboxId])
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

export interface FolderRowCounts {
  /** -1 while a row has no UID, which equals no count: such a row must not stand in for a missing mail. */
  all: number
  unread: number
}

/** The numbers to compare with the server's counts, by folder. */
export async function countFolderRows(mailboxIds: readonly string[]): Promise<Map<string, FolderRowCounts>> {
  const rows = await dbAsync.all<FolderRowCounts & { id: string }>(
    `SELECT folder.value AS id,
       CASE
         WHEN EXISTS (SELECT 1 FROM mails WHERE mailbox_id = folder.value AND uid IS NULL)
           OR EXISTS (SELECT 1 FROM mails WHERE mailbox_id = folder.value AND uid <= 0) THEN -1
         ELSE (SELECT count(*) FROM mails WHERE mailbox_id = folder.value)
       END AS "all",
       (SELECT count(*) FROM mails WHERE mailbox_id = folder.value AND is_seen = 0) AS unread
     FROM json_each(?) AS folder`,
    [JSON.stringify(mailboxIds)],
    { isRepeated: true },
  )
  return new Map(rows.map(row => [row.id, row]))
}
