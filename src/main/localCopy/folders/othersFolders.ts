import type { ImapFlow, ListResponse } from 'imapflow'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** Folders of other users and public ones, which this account may see: what happens in them happens to everybody. */

/** By what the server says about its namespaces. The client does not decode their names. */
export function isOfOthers({ namespaces }: ImapFlow, { pathAsListed }: ListResponse): boolean {
  const { other, shared } = namespaces ?? {}
  const prefixes = [other, shared].flatMap(group => group || []).map(({ prefix }) => prefix)
  return prefixes.some(prefix => prefix !== '' && pathAsListed.startsWith(prefix))
}

const NOTE_OTHERS = `
  UPDATE mailboxes SET is_of_others = path IN (SELECT value FROM json_each(@others))
  WHERE mail_account_id = @accountId AND is_of_others <> (path IN (SELECT value FROM json_each(@others)))`

export function noteFoldersOfOthers(
  accountId: number,
  client: ImapFlow,
  folders: readonly ListResponse[],
): void {
  const others = JSON.stringify(folders.filter(folder => isOfOthers(client, folder)).map(({ path }) => path))
  prepared(db, NOTE_OTHERS).run({ accountId, others })
}
