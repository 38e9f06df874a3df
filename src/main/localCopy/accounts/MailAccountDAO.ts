import { createHash } from 'node:crypto'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { ACCOUNT_COLOR_PRESETS } from '#main/foundation/accountColors.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { MAILBOX_DISPLAY_ORDER } from '../folders/MailboxDAO.ts'
import { listAll } from './MailAccountAliasDAO.ts'

// ── Finding ─────────────────────────────────────────────────────────────

const ALL_ACCOUNTS = `
  SELECT account.*, ifnull(credentials.provider, '') AS provider
  FROM mail_accounts account
  LEFT JOIN mail_account_credentials credentials ON credentials.mail_account_id = account.id
  ORDER BY account.order_number, account.id`

const ALL_FOLDERS = `SELECT * FROM mailboxes ORDER BY ${MAILBOX_DISPLAY_ORDER}`

/** Every account, Local Folders among them, in the user's order and with its `provider`. */
export function findAll(): MailAccount[] {
  return db.prepare<[], object>(ALL_ACCOUNTS).all().map(accountWithProvider)
}

export function findAccount(accountId: number): MailAccount | undefined {
  const row = prepared<object>(db, 'SELECT * FROM mail_accounts WHERE id = ?').get(accountId)
  return row && MailAccount.fromDbRow(row)
}

/** The accounts with their folders, without mails. */
export function findAllWithMailboxes(): MailAccount[] {
  return attachFolders(findAll(), db.prepare<[], object>(ALL_FOLDERS).all())
}

export interface FolderCounts {
  counts: { mailboxId: string; messages: number; unseen: number }[]
  /** Another one as soon as anything else of an account, an alias or a folder has changed. */
  version: string
}

/** For windows that know the accounts already: hundreds of folders differ in a few counts from one moment to the next. */
export function countAllFolders(): FolderCounts {
  const hash = createHash('sha1').update(JSON.stringify([db.prepare(ALL_ACCOUNTS).all(), listAll()]))
  const counts = db
    .prepare<[], FolderRow>(ALL_FOLDERS)
    .all()
    .map(({ amount_messages: messages, amount_unseen: unseen, ...rest }) => {
      hash.update(JSON.stringify(rest))
      return { mailboxId: formatMailboxId(rest.path, rest.mail_account_id), messages, unseen }
    })
  return { counts, version: hash.digest('base64') }
}

interface FolderRow {
  path: string
  mail_account_id: number
  amount_messages: number
  amount_unseen: number
}

function accountWithProvider(row: object): MailAccount {
  const account = MailAccount.fromDbRow(row)
  account.provider = (row as { provider: string }).provider
  return account
}

/** Each account takes its folders in the order given. */
function attachFolders(accounts: MailAccount[], rows: object[]): MailAccount[] {
  const folders = Map.groupBy(rows.map(Mailbox.fromDatabase), folder => folder.mail_account_id)
  for (const account of accounts) account.mailboxes = folders.get(account.id) ?? []
  return accounts
}

// ── Saving ──────────────────────────────────────────────────────────────

// Type and order are no settings of the account: a save leaves them alone.
const SAVE_ACCOUNT = `
  INSERT INTO mail_accounts (
    id, name, internal_name, email_address, hide_from_compose, exclude_from_grouped_mailboxes,
    notifications_enabled, default_signature_id, color, account_type, order_number
  ) VALUES (
    @id, @name, @internalName, @address, @hidden, @ungrouped, @notifications, @signatureId, @color, @type,
    (SELECT ifnull(max(order_number) + 1, 0) FROM mail_accounts)
  )
  ON CONFLICT (id) DO UPDATE SET
    name = excluded.name, internal_name = excluded.internal_name, email_address = excluded.email_address,
    hide_from_compose = excluded.hide_from_compose,
    exclude_from_grouped_mailboxes = excluded.exclude_from_grouped_mailboxes,
    notifications_enabled = excluded.notifications_enabled,
    default_signature_id = excluded.default_signature_id, color = excluded.color
  RETURNING *`

/**
 * Saves an account's own settings: with an id exactly that account, otherwise a new one. The address
 * decides nothing here, for two accounts may share it on different servers. Throws for an account
 * that does not exist or is being removed.
 */
export function createOrUpdate(source: Partial<MailAccount>): MailAccount {
  const accountId = Number(source.id) > 0 ? Number(source.id) : null
  const stored = accountId ? storedAccountNotifications(accountId) : true
  if (accountId && (stored === null || isAccountDeleted(accountId))) {
    throw new Error(`Mail account ${accountId} does not exist or is being removed`)
  }
  const row = db.prepare(SAVE_ACCOUNT).get({
    id: accountId,
    name: source.name ?? '',
    internalName: source.internal_name || null,
    address: source.email_address ?? '',
    hidden: source.hide_from_compose ? 1 : 0,
    ungrouped: source.exclude_from_grouped_mailboxes ? 1 : 0,
    notifications: (source.notifications_enabled ?? stored) ? 1 : 0,
    signatureId: source.default_signature_id ?? null,
    color: source.color || (accountId ? null : colorForNewAccount()),
    type: source.account_type ?? 'imap',
  })
  return MailAccount.fromDbRow(row as object)
}

/** The first preset that no account has; then they go round. */
function colorForNewAccount(): string {
  const used = db
    .prepare<[], string>("SELECT color FROM mail_accounts WHERE ifnull(color, '') <> ''")
    .pluck()
    .all()
  const presets = ACCOUNT_COLOR_PRESETS
  return presets.find(color => !used.includes(color)) ?? presets[used.length % presets.length]!
}

/** Null when there is no such account. */
function storedAccountNotifications(accountId: number): boolean | null {
  const enabled = db
    .prepare<[number], number>('SELECT ifnull(notifications_enabled, 1) FROM mail_accounts WHERE id = ?')
    .pluck()
    .get(accountId)
  return enabled === undefined ? null : enabled !== 0
}

/** True when there is such an account. */
export function setAccountNotificationsEnabled(accountId: number, enabled: unknown): boolean {
  try {
    const update = db.prepare('UPDATE mail_accounts SET notifications_enabled = ? WHERE id = ?')
    return update.run(enabled ? 1 : 0, accountId).changes > 0
  } catch (error) {
    console.error('setAccountNotificationsEnabled failed:', error)
    return false
  }
}

/** Seldom written, since all windows load the accounts anew when a row changes. */
export function noteAccountSynced(accountId: number): void {
  prepared(
    db,
    `UPDATE mail_accounts SET synced_at = unixepoch()
     WHERE id = ? AND (synced_at IS NULL OR abs(unixepoch() - synced_at) > 12 * 3600)`,
  ).run(accountId)
}

/** For a row `ma` of `mail_accounts`: its server has not been reached for two days, and may be gone for good. */
export const MAY_BE_CLOSED = 'abs(unixepoch() - ma.synced_at) > 2 * 24 * 3600'

export function mayBeClosed(accountId: number): boolean {
  return (
    db.prepare(`SELECT 1 FROM mail_accounts ma WHERE id = ? AND ${MAY_BE_CLOSED}`).get(accountId) !==
    undefined
  )
}

/** Accounts that the list leaves out keep their place number. */
export function reorderMailAccounts(accountIds: readonly number[]): boolean {
  try {
    const place = db.prepare('UPDATE mail_accounts SET order_number = ? WHERE id = ?')
    db.transaction(() => {
      for (const [position, accountId] of accountIds.entries()) place.run(position, accountId)
    })()
  } catch (error) {
    console.error('reorderMailAccounts tx error:', error)
    return false
  }
  broadcast('refresh-all-mail-data-from-db')
  return true
}

export function isLocalMailAccount(accountId: number): boolean {
  return findAccount(accountId)?.isLocal ?? false
}

/** As the sidebar shows it; empty for an account that does not exist. */
export function accountNameOf(accountId: number): string {
  return accountDisplayName(findAccount(accountId) ?? {})
}
