/*
 * Reads and saves the folder rows of an account. Saving is an insert that turns into an update
 * when the id exists, and the row as stored is what comes back. Details known to the server are
 * overwritten on each save, while the order, the notification setting and a pinned role survive
 * it.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { normalizeFlagsToJson, normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { Mailbox } from '#main/foundation/Mailbox.ts'

/** Folders that the user dragged come first, then the order of the server's list. */
export const MAILBOX_DISPLAY_ORDER = 'custom_order IS NULL, custom_order, order_number, rowid'

/**
 * SQLite sorts 0 before 1, so `custom_order IS NULL` puts the rows with a custom order first;
 * `rowid` settles ties.
 */
const FOLDERS_OF_ACCOUNT = `SELECT * FROM mailboxes WHERE mail_account_id = ? ORDER BY ${MAILBOX_DISPLAY_ORDER}`

/** The account's folders without their mails. */
export function findAllForMailAccount(accountId: number): Mailbox[] {
  return db
    .prepare<[number], object>(FOLDERS_OF_ACCOUNT)
    .all(accountId)
    .map(row => Mailbox.fromDatabase(row))
}

/**
 * `id <> ?` leaves out the folder being saved, so its own pin does not count against it.
 */
const ROLE_PINNED_ELSEWHERE = `
  SELECT 1 FROM mailboxes
  WHERE mail_account_id = ? AND special_use = ? AND id <> ? AND special_use_override = 1`

// The server knows a folder's name and flags; order, notifications and a role given by hand are the user's.
const SAVE_FOLDER = `
  INSERT INTO mailboxes (
    id, path, name, delimiter, flags, permanent_flags, special_use, is_exists, mail_account_id,
    amount_messages, amount_unseen, parent_path, parents, order_number, notifications_enabled, server_confirmed
  ) VALUES (
    @id, @path, @name, @delimiter, @flags, @permanentFlags, @role, @isExists, @accountId,
    @messages, @unseen, @parentPath, @parents, @orderNumber, @notifications, @confirmed
  )
  ON CONFLICT (id) DO UPDATE SET
    path = excluded.path, name = excluded.name, delimiter = excluded.delimiter, flags = excluded.flags,
    permanent_flags = excluded.permanent_flags, is_exists = excluded.is_exists,
    mail_account_id = excluded.mail_account_id, parent_path = excluded.parent_path, parents = excluded.parents,
    special_use = iif(special_use_override = 1, special_use, excluded.special_use),
    amount_messages = iif(amount_messages > 0 OR amount_unseen > 0, amount_messages, excluded.amount_messages),
    amount_unseen = iif(amount_messages > 0 OR amount_unseen > 0, amount_unseen, excluded.amount_unseen),
    server_confirmed = max(server_confirmed, excluded.server_confirmed)
  RETURNING *`

/** Saves a folder under the account's id and its own path; its counts stay once it has some. */
export function createOrUpdateMailbox(
  source: Mailbox,
  accountId: number,
  { serverConfirmed = false } = {},
): Mailbox {
  const mailbox = Mailbox.fromObject(source)
  // The id is set from path and account, so saving the same path again meets the existing row and
  // updates it.
  mailbox.setId(mailbox.path, accountId)
  const role = mailbox.specialUse ?? ''
  // A role that the user pinned to another folder is not given to this one as well; it is saved
  // without a role. An empty role skips the query.
  const isTaken = role !== '' && db.prepare(ROLE_PINNED_ELSEWHERE).get(accountId, role, mailbox.id)
  // Both counts are kept if either is above zero: stored 5 and 0 stay against incoming 7 and 2,
  // while 0 and 0 become 7 and 2. The order number and the notification setting count only for a
  // new row, and a confirmed folder never turns unconfirmed again.
  const row = db.prepare(SAVE_FOLDER).get({
    id: mailbox.id,
    path: mailbox.path,
    name: mailbox.name,
    delimiter: mailbox.delimiter,
    flags: normalizeFlagsToJson(mailbox.flags),
    permanentFlags: normalizeFlagsToJson(mailbox.permanentFlags),
    role: isTaken ? '' : role,
    isExists: mailbox.isExists ? 1 : 0,
    accountId,
    messages: mailbox.amountMessages,
    unseen: mailbox.amountUnseen,
    parentPath: mailbox.parent_path,
    parents: JSON.stringify(mailbox.parents),
    orderNumber: mailbox.orderNumber,
    notifications: notifiesByDefault(mailbox) ? 1 : 0,
    confirmed: serverConfirmed || mailbox.server_confirmed ? 1 : 0,
  })
  // Built from the returned row, so callers see the kept counts and role rather than those they
  // passed in.
  return Mailbox.fromDatabase(row as object)
}

/**
 * Matches the path as a whole in any case, so an inbox listed without a role still notifies, but a
 * folder below it does not.
 */
function notifiesByDefault({ path, specialUse }: Mailbox): boolean {
  const role = normalizeImapflowValue(specialUse ?? '')
  return ['inbox', 'important', 'flagged'].includes(role) || path.toUpperCase() === 'INBOX'
}
