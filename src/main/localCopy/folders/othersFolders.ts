import type { ImapFlow, ListResponse } from 'imapflow'
import { ownerOfFolder } from '#main/connections/namespaces.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** Folders of other users and public ones, which this account may see: what happens in them happens to everybody. */

const NOTE_OTHERS = `
  UPDATE mailboxes SET is_of_others = path IN (SELECT value FROM json_each(@others))
  WHERE mail_account_id = @accountId AND is_of_others <> (path IN (SELECT value FROM json_each(@others)))`

export function noteFoldersOfOthers(
  accountId: number,
  client: ImapFlow,
  folders: readonly ListResponse[],
): void {
  // Where the server did not say, what it said before stays.
  if (!client.namespaces) return
  const others = folders.map(({ path }) => path).filter(path => ownerOfFolder(client, path) === 'others')
  prepared(db, NOTE_OTHERS).run({ accountId, others: JSON.stringify(others) })
}
