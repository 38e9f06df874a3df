import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { MailboxRow } from '#main/folders/channels.ts'
import { isAllMail, resolveAllMailPath } from '#main/localCopy/folders/AllMailPath.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { listMailboxesForAccount } from '#main/localCopy/folders/MailboxListRoles.ts'
import type { MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { moveItemOf, type ScopeMailRef } from '../bulk/scopeRefs.ts'

export interface RoleTarget {
  path: string
  /** Gmail has no archive folder: a mail is archived by leaving INBOX for All Mail. */
  gmailAllMail?: boolean
}

/** The name of All Mail depends on the account's language, so it is never guessed. */
export async function resolveArchiveTarget(accountId: number): Promise<RoleTarget | undefined> {
  const archive = findBySpecialUse(accountId, 'archive')
  if (!isGmailAccount(accountId) || (archive && !isAllMail(accountId, archive.path))) return archive
  const listMailboxes = networkMonitor.isOnline ? () => listMailboxesForAccount(accountId) : undefined
  const path = await resolveAllMailPath(accountId, { db, listMailboxes })
  return path ? { path, gmailAllMail: true } : undefined
}

/** A move from any other folder than INBOX into All Mail would take that folder's label off. */
export function staysOutOfAllMail({ mailUid, current_mailbox_path: path }: MoveItem): boolean {
  return !(Number(mailUid) > 0 && path.trim().toUpperCase() === 'INBOX')
}

/** The mails that an archive leaves in place by rule, for callers that must tell them from failures. */
export async function keptInPlaceByArchive(
  accountId: number,
  refs: readonly ScopeMailRef[],
): Promise<ScopeMailRef[]> {
  const target = await resolveArchiveTarget(accountId)
  return target?.gmailAllMail ? refs.filter(ref => staysOutOfAllMail(moveItemOf(ref))) : []
}

export function findInboxMailboxRow(accountId: number): MailboxRow | undefined {
  return db
    .prepare<[number], MailboxRow>(`
      SELECT * FROM mailboxes
      WHERE mail_account_id = ? AND 'inbox' IN (special_use, lower(path), lower(name))
      ORDER BY lower(path) = 'inbox' DESC, special_use = 'inbox' DESC, rowid
    `)
    .get(accountId)
}
