import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { MailboxRow } from '#main/folders/channels.ts'
import { gmailArchivableIndexes } from '#main/live/gmail/gmailArchive.ts'
import { resolveAllMailPath } from '#main/localCopy/folders/AllMailPath.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { listMailboxesForAccount } from '#main/localCopy/folders/MailboxListRoles.ts'

export interface RoleTarget {
  path: string
  /** Gmail has no archive folder: a mail is archived by leaving INBOX for All Mail. */
  gmailAllMail?: boolean
}

/** The name of All Mail depends on the account's language, so it is never guessed. */
export async function resolveArchiveTarget(accountId: number): Promise<RoleTarget | undefined> {
  const archive = findBySpecialUse(accountId, 'archive')
  if (archive || !isGmailAccount(accountId)) return archive
  const listMailboxes = networkMonitor.isOnline ? () => listMailboxesForAccount(accountId) : undefined
  const path = await resolveAllMailPath(accountId, { db, listMailboxes })
  return path ? { path, gmailAllMail: true } : undefined
}

/** A move from any other folder than INBOX into All Mail would take that folder's label off. */
export function keptOutOfAllMail(uids: readonly (number | null)[], paths: readonly string[]): Set<number> {
  return new Set(uids.keys()).difference(new Set(gmailArchivableIndexes(uids, paths)))
}

/** The indexes that an archive leaves in place by rule, for callers that must tell them from failures. */
export async function archiveKeepsInPlaceIndexes(
  accountId: number,
  uids: readonly (number | null)[],
  paths: readonly string[],
): Promise<Set<number>> {
  return (await resolveArchiveTarget(accountId))?.gmailAllMail ? keptOutOfAllMail(uids, paths) : new Set()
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
