import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { MailboxRow, MappableFolderRole } from '#main/folders/channels.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { normalizeFlagsToJson, normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { freeOldName } from './renamedFolders.ts'
import { uidValidityOf } from './UidGenerationGuard.ts'

/** Folders that the user dragged come first, then the order of the server's list. */
export const MAILBOX_DISPLAY_ORDER = 'custom_order IS NULL, custom_order, order_number, rowid'

export const MAPPABLE_FOLDER_ROLES: readonly MappableFolderRole[] = [
  'sent',
  'drafts',
  'trash',
  'junk',
  'archive',
]

/** What the upserts need of a folder: a `Mailbox`, or an object with its fields. */
export type FolderRecord = Pick<Mailbox, 'path' | 'name' | 'delimiter'> &
  Partial<Omit<Mailbox, 'uid_validity'>> & { uid_validity?: number | bigint | string | null }

/** A stored role in the form in which roles are compared: "\Trash" gives "trash", none the empty text. */
export function folderRoleOf(specialUse: string | null | undefined): string {
  return normalizeImapflowValue(specialUse ?? '').trim()
}

function findWhere(condition: string, ...params: unknown[]): Mailbox[] {
  return prepared<object>(db, `SELECT * FROM mailboxes WHERE ${condition} ORDER BY ${MAILBOX_DISPLAY_ORDER}`)
    .all(...params)
    .map(row => Mailbox.fromDatabase(row))
}

export function findAllMailboxes(): Mailbox[] {
  return findWhere('true')
}

/** The account's folders without their mails. */
export function findAllForMailAccount(accountId: number): Mailbox[] {
  return findWhere('mail_account_id = ?', accountId)
}

/** Until then nobody knows which folders the server has, nor how it calls its Drafts. */
export function wereFoldersListed(accountId: number): boolean {
  const sql = 'SELECT 1 FROM mailboxes WHERE mail_account_id = ? AND server_confirmed = 1'
  return prepared(db, sql).get(accountId) !== undefined
}

export function findNotificationEnabledForMailAccount(accountId: number): Mailbox[] {
  return findWhere('mail_account_id = ? AND notifications_enabled = 1', accountId)
}

export function findFolder(mailboxId: string): MailboxRow | undefined {
  return prepared<MailboxRow>(db, 'SELECT * FROM mailboxes WHERE id = ?').get(mailboxId)
}

/** Where several folders hold the role, the one that the user chose, else the first. */
export function findBySpecialUse(accountId: number, role: string): MailboxRow | undefined {
  return db
    .prepare<[number, string], MailboxRow>(`
      SELECT * FROM mailboxes WHERE mail_account_id = ? AND special_use = ?
      ORDER BY special_use_override DESC, order_number, rowid
    `)
    .get(accountId, role)
}

// The server knows a folder's name and flags; notifications, a dragged place and a role given by hand are the user's.
const SAVE_FOLDER = `
  INSERT INTO mailboxes (
    id, path, name, delimiter, flags, permanent_flags, special_use, is_exists, mail_account_id, amount_messages,
    amount_unseen, parent_path, parents, order_number, uid_validity, notifications_enabled, server_confirmed
  ) VALUES (
    @id, @path, @name, @delimiter, @flags, @permanentFlags, @role, @isExists, @accountId, @messages,
    @unseen, @parentPath, @parents, @orderNumber, @uidValidity, @notifications, @confirmed
  )
  ON CONFLICT (id) DO UPDATE SET
    path = excluded.path, name = excluded.name, delimiter = excluded.delimiter, flags = excluded.flags,
    permanent_flags = excluded.permanent_flags, is_exists = excluded.is_exists,
    mail_account_id = excluded.mail_account_id, parent_path = excluded.parent_path, parents = excluded.parents,
    special_use = iif(special_use_override = 1, special_use, excluded.special_use),
    amount_messages = iif(@keepCounts, amount_messages, excluded.amount_messages),
    amount_unseen = iif(@keepCounts, amount_unseen, excluded.amount_unseen),
    order_number = iif(@keepOrder, order_number, excluded.order_number),
    uid_validity = ifnull(excluded.uid_validity, uid_validity),
    server_confirmed = max(server_confirmed, excluded.server_confirmed)
  RETURNING *`

interface SaveRules {
  serverConfirmed: boolean
  keepCounts: boolean
  keepOrder: boolean
  /** Null leaves the stored one. */
  uidValidity: number | null
}

function saveFolder(folder: FolderRecord, accountId: number, rules: SaveRules): object {
  const id = formatMailboxId(folder.path, accountId)
  const role = folderRoleOf(folder.specialUse)
  freeOldName(id)
  return prepared<object>(db, SAVE_FOLDER).get({
    id,
    path: folder.path,
    name: folder.name,
    delimiter: folder.delimiter,
    flags: normalizeFlagsToJson(folder.flags),
    permanentFlags: normalizeFlagsToJson(folder.permanentFlags),
    role: roleHeldByOverride(accountId, role, id) ? '' : role,
    isExists: (folder.isExists ?? true) ? 1 : 0,
    accountId,
    messages: folder.amountMessages ?? 0,
    unseen: folder.amountUnseen ?? 0,
    parentPath: folder.parent_path ?? '',
    parents: JSON.stringify(folder.parents ?? []),
    orderNumber: folder.orderNumber ?? 0,
    uidValidity: rules.uidValidity,
    notifications: mailboxNotificationsByDefault(folder.path, role) ? 1 : 0,
    confirmed: rules.serverConfirmed || folder.server_confirmed ? 1 : 0,
    keepCounts: Number(rules.keepCounts),
    keepOrder: Number(rules.keepOrder),
  })!
}

function mailboxNotificationsByDefault(path: string, role: string): boolean {
  return ['inbox', 'important', 'flagged'].includes(role) || path.toUpperCase() === 'INBOX'
}

function hasCounts(row: MailboxRow | undefined): boolean {
  return row !== undefined && (row.amount_messages > 0 || row.amount_unseen > 0)
}

/** Saves a folder under the account's id and its own path; its counts, once it has some, and its place stay. */
export function createOrUpdateMailbox(
  folder: FolderRecord,
  accountId: number,
  { serverConfirmed = false } = {},
): Mailbox {
  const keepCounts = hasCounts(findFolder(formatMailboxId(folder.path, accountId)))
  const rules = { serverConfirmed, keepCounts, keepOrder: true, uidValidity: null }
  return Mailbox.fromDatabase(saveFolder(folder, accountId, rules))
}

/**
 * Saves a folder of a listing, with its place and UIDVALIDITY. The mails of a renumbered folder stay, and its next sync
 * matches them again. True when the row took the listing's counts, which the caller recounts once it has written the
 * folder's mails.
 */
export function saveListedFolder(
  folder: FolderRecord,
  accountId: number,
  { serverConfirmed = false } = {},
): boolean {
  try {
    const stored = findFolder(formatMailboxId(folder.path, accountId))
    const [before, now] = [uidValidityOf(stored?.uid_validity), uidValidityOf(folder.uid_validity)]
    const isRenumbered = before > 0 && now > 0 && before !== now
    if (isRenumbered)
      console.info(`UIDVALIDITY for mailbox ${maskName(folder.name)} changed (${before} -> ${now})`)
    const keepCounts = hasCounts(stored) && !isRenumbered
    saveFolder(folder, accountId, {
      serverConfirmed,
      keepCounts,
      keepOrder: false,
      uidValidity: now || null,
    })
    return !hasCounts(stored) && !isRenumbered
  } catch (error) {
    console.error('Error adding/updating mailbox:', errorMessage(error))
    throw error
  }
}

/** Whether the user gave the role to another folder of the account. */
function roleHeldByOverride(accountId: number, role: string, mailboxId: string): boolean {
  if (!role) return false
  const holder = prepared(
    db,
    'SELECT 1 FROM mailboxes WHERE mail_account_id = ? AND special_use = ? AND id <> ? AND special_use_override = 1',
  )
  return holder.get(accountId, role, mailboxId) !== undefined
}

/** Takes the role from the account's other folders, unless the user gave it to them. */
export function releaseDetectedRole(accountId: number, role: string, keepMailboxId: string): void {
  if (!role) return
  db.prepare(`
    UPDATE mailboxes SET special_use = ''
    WHERE mail_account_id = ? AND special_use = ? AND id <> ? AND special_use_override IS NOT 1
  `).run(accountId, role, keepMailboxId)
}

/** The user's choice of the folder for a role. Refused for a folder that holds another role. */
export function updateSpecialUseMapping(
  accountId: number,
  role: MappableFolderRole,
  mailboxId: string | null,
): boolean {
  if (!MAPPABLE_FOLDER_ROLES.includes(role)) return false
  const remap = db.transaction(() => {
    if (mailboxId) {
      const folder = findFolder(mailboxId)
      if (folder?.mail_account_id !== accountId) return false
      if (!['', role].includes(folderRoleOf(folder.special_use))) return false
    }
    db.prepare(`
      UPDATE mailboxes SET special_use = '', special_use_override = 0 WHERE mail_account_id = ? AND special_use = ?
    `).run(accountId, role)
    db.prepare('UPDATE mailboxes SET special_use = ?, special_use_override = 1 WHERE id = ?').run(
      role,
      mailboxId ?? null,
    )
    return true
  })
  return orFalse('updateSpecialUseMapping error:', remap)
}

export function isMailboxNotificationsEnabled(accountId: number, path: string): boolean {
  return orFalse('isMailboxNotificationsEnabled error:', () =>
    Boolean(findFolder(formatMailboxId(path, accountId))?.notifications_enabled),
  )
}

/** False when there is no such folder. */
export function setMailboxNotificationsEnabled(mailboxId: string, enabled: boolean): boolean {
  return orFalse('setMailboxNotificationsEnabled error:', () =>
    changesRow('UPDATE mailboxes SET notifications_enabled = ? WHERE id = ?', enabled ? 1 : 0, mailboxId),
  )
}

/** For a folder that the app created on the server. True when the row changed; a confirmed one costs no write. */
export function markMailboxServerConfirmed(accountId: number, path: string): boolean {
  return orFalse('markMailboxServerConfirmed failed:', () => {
    const id = formatMailboxId(path, accountId)
    return (
      findFolder(id)?.server_confirmed === 0 &&
      changesRow('UPDATE mailboxes SET server_confirmed = 1 WHERE id = ?', id)
    )
  })
}

/** True when the row changed; the value that it holds already costs no write. */
export function updateMailboxUidValidity(mailboxId: string, value: unknown): boolean {
  const uidValidity = uidValidityOf(value)
  return orFalse('updateMailboxUidValidity failed:', () => {
    if (uidValidity === 0 || findFolder(mailboxId)?.uid_validity === uidValidity) return false
    return changesRow('UPDATE mailboxes SET uid_validity = ? WHERE id = ?', uidValidity, mailboxId)
  })
}

function changesRow(sql: string, ...params: unknown[]): boolean {
  return db.prepare(sql).run(...params).changes > 0
}

/** For the writes whose callers only ask whether they happened. */
export function orFalse(failure: string, work: () => boolean): boolean {
  return guarded(failure, work, false)
}
