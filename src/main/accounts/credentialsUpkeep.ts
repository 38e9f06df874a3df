import { isLostDatabaseAwaited } from '#main/database/encryption/localDataReset.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import {
  entriesByAccount,
  readStoredEntries,
  writeStoredEntries,
} from '#main/localCopy/accounts/sealedCredentials.ts'

// Run once at start, after the database is open: what an earlier run left half done is put right.

/**
 * Removes the secrets of accounts that the database once handed out and no longer holds, and what an
 * interrupted save left. Secrets of higher ids belong to another database and stay.
 */
export function sweepOrphanedStoredCredentials(): number {
  try {
    const { entries, interrupted } = readStoredEntries()
    if (!entries) return 0
    const highestId = db
      .prepare<[], number>("SELECT seq FROM sqlite_sequence WHERE name = 'mail_accounts'")
      .pluck()
      .get()
    const accountIds = new Set(db.prepare<[], number>('SELECT id FROM mail_accounts').pluck().all())
    const kept = entriesByAccount(entries)
    let removed = 0
    for (const key of Object.keys(kept)) {
      const accountId = Number(key)
      const wasHandedOut = Number.isInteger(accountId) && accountId > 0 && accountId <= (highestId ?? 0)
      if (!wasHandedOut || accountIds.has(accountId) || isLostDatabaseAwaited()) continue
      delete kept[key]
      removed++
    }
    if (removed > 0 || interrupted) writeStoredEntries(kept)
    if (removed > 0)
      console.info(`[credentials] Removed the stored credentials of ${removed} deleted account(s)`)
    return removed
  } catch (error) {
    console.error('Removing the credentials of deleted accounts failed:', error)
    return 0
  }
}

/** The rows carry the STARTTLS flags too, so that a backup knows them where the secrets don't open. */
export function mirrorStarttlsFlagsFromStore(): number {
  try {
    const { entries } = readStoredEntries()
    const update = db.prepare(`
      UPDATE mail_account_credentials SET incoming_starttls = @incoming, outgoing_starttls = @outgoing
      WHERE mail_account_id = @accountId AND (incoming_starttls, outgoing_starttls) IS NOT (@incoming, @outgoing)
    `)
    let written = 0
    for (const [accountId, entry] of Object.entries(entriesByAccount(entries ?? {}))) {
      const incoming = entry.incoming_starttls ? 1 : 0
      const outgoing = entry.outgoing_starttls ? 1 : 0
      written += update.run({ accountId: Number(accountId), incoming, outgoing }).changes
    }
    if (written > 0)
      console.info(`[credentials] Copied the STARTTLS setting of ${written} account(s) into the database`)
    return written
  } catch (error) {
    console.error('Copying the STARTTLS settings into the database failed:', error)
    return 0
  }
}
