import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { itemOf, partition, pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import type { MovedAlong } from '../channels.ts'
import { repeatedGmailRows } from './gmailRows.ts'

const ROWS_OF_SAME_MESSAGES = `
  SELECT named.pid, other.pid FROM mails AS named
  JOIN mails AS other ON other.mail_account_id = named.mail_account_id AND other.server_id = named.server_id
  WHERE named.pid IN (SELECT value FROM json_each(?))`

/**
 * Whoever archives or deletes a mail that he sees in Gmail's Starred means the message, which is in the inbox as well.
 * Adds its row there and puts that first: an archive takes no other, and an undo can bring back only the row with which
 * the message went.
 */
export function asWholeMessages(named: readonly MoveItem[]) {
  const onGmail = named.filter(item => isGmailAccount(item.mail_account_id))
  const pids = new Set(onGmail.map(item => item.mailPid))
  const added = readPlaces(new Set(rowsInInbox(pids).values()).difference(pids))
  const repeated = new Set(pidsOf([...repeatedGmailRows([...added, ...readPlaces(pids)])]))
  const [further, first] = partition([...added.map(itemOf), ...named], item => repeated.has(item.mailPid))
  return {
    items: [...first, ...further],
    /** To be called after the move. */
    readMovedAlong(): MovedAlong {
      const folders = new Map(
        readPlaces([...pidsOf(added), ...repeated]).map(mail => [mail.pid, mail.mailboxId]),
      )
      const merged = [...repeated].filter(pid => !folders.has(pid))
      const moved = added.filter(({ pid, mailboxId }) => (folders.get(pid) ?? mailboxId) !== mailboxId)
      const fromInbox = moved.map(({ pid, accountId, mailboxId, unseen }) => ({
        pid,
        mail_account_id: accountId,
        mailbox_id: mailboxId,
        isSeen: !unseen,
      }))
      return { ...(merged.length > 0 && { mergedPids: merged }), ...(moved.length > 0 && { fromInbox }) }
    },
  }
}

/** By pid, the row in the inbox of the same Gmail message, which may be the very row. */
export function rowsInInbox(pids: Iterable<number>): Map<number, number> {
  const rows = db
    .prepare<[string], [number, number]>(ROWS_OF_SAME_MESSAGES)
    .raw()
    .all(JSON.stringify([...pids]))
  const inInbox = readPlaces(rows.map(([, other]) => other)).filter(
    ({ accountId, path }) => path === 'INBOX' && isGmailAccount(accountId),
  )
  const inInboxPids = new Set(pidsOf(inInbox))
  return new Map(rows.filter(([, other]) => inInboxPids.has(other)))
}
