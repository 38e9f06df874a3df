import type { ImapFlow } from 'imapflow'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** Folders of other users and public ones, which this account may see: what happens in them happens to everybody. */

/** By what the server says about its namespaces. */
export function isOfOthers({ namespaces }: Pick<ImapFlow, 'namespaces'>, path: string): boolean {
  const { other, shared } = namespaces ?? {}
  return [other, shared].some(group => group && group.some(({ prefix }) => prefix && path.startsWith(prefix)))
}

const NOTE_OTHERS = `
  UPDATE mailboxes SET is_of_others = path IN (SELECT value FROM json_each(@others))
  WHERE mail_account_id = @accountId AND is_of_others <> (path IN (SELECT value FROM json_each(@others)))`

export function noteFoldersOfOthers(accountId: number, client: ImapFlow, paths: readonly string[]): void {
  const others = JSON.stringify(paths.filter(path => isOfOthers(client, path)))
  prepared(db, NOTE_OTHERS).run({ accountId, others })
}
