import type { ImapFlow } from 'imapflow'
import { usableUids } from '#main/connections/imapStoreOps.ts'
import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { uidValidityOf } from '../folders/UidGenerationGuard.ts'

// The uids of mails that the user deleted and that the server only flagged \Deleted, by folder generation.
// Without UIDPLUS an EXPUNGE would also take the mails that another program marked. While a uid is recorded the
// app treats it as gone. A read that fails answers as if nothing were recorded: no mail stays hidden by mistake.

const IN_GENERATION =
  'mail_account_id = @accountId AND mailbox_path = @mailboxPath AND uid_validity = @generation'

function generationOf(accountId: number, mailboxPath: string, uidValidity: unknown) {
  return { accountId, mailboxPath, generation: uidValidityOf(uidValidity) }
}

/** Only after the server accepted the STORE. Throws on a database error. */
export function recordFlaggedDeletions(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
  uids: Iterable<number>,
  now = Date.now(),
): void {
  prepared(
    db,
    `
    INSERT OR REPLACE INTO imap_flagged_deletions (mail_account_id, mailbox_path, uid_validity, uid, created_at)
    SELECT @accountId, @mailboxPath, @generation, value, @now FROM json_each(@uids) WHERE @generation > 0
  `,
  ).run({
    ...generationOf(accountId, mailboxPath, uidValidity),
    uids: JSON.stringify(usableUids([...uids])),
    now,
  })
}

/** Throws on a database error. */
export function forgetFlaggedDeletions(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
  uids: Iterable<number>,
): void {
  prepared(
    db,
    `
    DELETE FROM imap_flagged_deletions WHERE ${IN_GENERATION} AND uid IN (SELECT value FROM json_each(@uids))
  `,
  ).run({ ...generationOf(accountId, mailboxPath, uidValidity), uids: JSON.stringify([...uids]) })
}

/** Throws when they cannot be read: mails that the user has deleted would come back. */
export function flaggedDeletionUids(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
): Set<number> {
  const sql = `SELECT uid FROM imap_flagged_deletions WHERE ${IN_GENERATION}`
  const rows = prepared<{ uid: number }>(db, sql).all(generationOf(accountId, mailboxPath, uidValidity))
  return new Set(rows.map(row => row.uid))
}

export function isFlaggedDeletion(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
  uid: number,
): boolean {
  const sql = `SELECT 1 FROM imap_flagged_deletions WHERE ${IN_GENERATION} AND uid = @uid`
  return prepared(db, sql).get({ ...generationOf(accountId, mailboxPath, uidValidity), uid }) !== undefined
}

/** By how many mails the server's count of a folder exceeds ours. A record whose row is still there is in both. */
export function hiddenFlaggedDeletionCount(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
  mailboxId: string,
): number {
  const count = () =>
    prepared<{ count: number }>(
      db,
      `
      SELECT count(*) AS count FROM imap_flagged_deletions AS record WHERE ${IN_GENERATION}
        AND NOT EXISTS (SELECT 1 FROM mails WHERE mailbox_id = @mailboxId AND uid = record.uid)
    `,
    ).get({ ...generationOf(accountId, mailboxPath, uidValidity), mailboxId })!.count
  return guarded('[flagged-deletions] could not count the recorded uids:', count, 0)
}

/**
 * Drops the records that a search of the server no longer found, and returns their uids. `present` must be the
 * complete answer for the folder. Records from the start of that search on stay: it may predate their STORE.
 */
export function pruneFlaggedDeletions(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
  present: Iterable<number>,
  snapshotStartedAt: number,
): number[] {
  const prune = () => {
    const stillThere = new Set(present)
    const gone = prepared<{ uid: number }>(
      db,
      `
      SELECT uid FROM imap_flagged_deletions WHERE ${IN_GENERATION} AND created_at < @snapshotStartedAt
    `,
    )
      .all({ ...generationOf(accountId, mailboxPath, uidValidity), snapshotStartedAt })
      .flatMap(({ uid }) => (stillThere.has(uid) ? [] : [uid]))
    if (gone.length > 0) forgetFlaggedDeletions(db, accountId, mailboxPath, uidValidity, gone)
    return gone
  }
  return guarded('[flagged-deletions] could not prune the recorded uids:', prune, [])
}

/** Asks the server which recorded mails are still flagged, and returns those. The caller holds the folder selected. */
export async function verifyFlaggedDeletions(
  db: Connection,
  client: Pick<ImapFlow, 'search'>,
  accountId: number,
  mailboxPath: string,
  uidValidity: unknown,
): Promise<Set<number>> {
  const recorded = flaggedDeletionUids(db, accountId, mailboxPath, uidValidity)
  if (recorded.size === 0) return recorded
  const askedAt = Date.now()
  const flagged = await guarded('[flagged-deletions] UID SEARCH DELETED failed, records kept:', async () =>
    client.search({ deleted: true }, { uid: true }),
  )
  if (!Array.isArray(flagged)) return recorded
  return recorded.difference(
    new Set(pruneFlaggedDeletions(db, accountId, mailboxPath, uidValidity, flagged, askedAt)),
  )
}

/** For a folder that is gone, or with `keepUidValidity` for one that was renumbered. Never throws. */
export function clearFlaggedDeletionsForMailbox(
  db: Connection,
  accountId: number,
  mailboxPath: string,
  keepUidValidity?: unknown,
): void {
  guarded('[flagged-deletions] could not clear the records of a folder:', () =>
    prepared(
      db,
      `
      DELETE FROM imap_flagged_deletions
      WHERE mail_account_id = @accountId AND mailbox_path = @mailboxPath AND uid_validity <> @generation
    `,
    ).run(generationOf(accountId, mailboxPath, keepUidValidity)),
  )
}

/** The records of a folder over all its generations. */
export function countFlaggedDeletionsInMailbox(
  db: Connection,
  accountId: number,
  mailboxPath: string,
): number {
  try {
    const row = db
      .prepare(`
        SELECT count(*) AS count FROM imap_flagged_deletions WHERE mail_account_id = ? AND mailbox_path = ?
      `)
      .get(accountId, mailboxPath)
    return (row as { count: number }).count
  } catch {
    return 0
  }
}
