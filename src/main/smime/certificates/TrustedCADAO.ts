/*
 * Keeps the table of root authorities against which certificate chains are checked. The chain
 * check reads the enabled rows on each call, so switching one off takes effect at the next check,
 * while the listing is sorted for the reader's language. The writes touch this table alone and
 * send out no event.
 */
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { compareText, textCollator } from '#main/foundation/collation.ts'
import { getLocale } from '#main/i18n/mainI18n.ts'
import type { TrustedCA } from '../channels.ts'

// The authorities that anchor every chain. Whoever changes them judges the collected certificates again.

export function listTrustedCAs(onlyEnabled = false): TrustedCA[] {
  const collator = textCollator(getLocale())
  const rows = onlyEnabled
    ? enabledAuthorities()
    : db.prepare<[], TrustedCA>('SELECT * FROM smime_trusted_cas ORDER BY id').all()
  // The sort is stable, so the SQL order by id still decides between two rows whose CN and DN are
  // equal.
  return rows.sort(
    (a, b) =>
      compareText(a.subject_cn, b.subject_cn, collator) || compareText(a.subject_dn, b.subject_dn, collator),
  )
}

export function enabledAuthorities(): TrustedCA[] {
  return prepared<TrustedCA>(db, 'SELECT * FROM smime_trusted_cas WHERE is_enabled = 1 ORDER BY id').all()
}

/** One that is stored already stays as it is; its id is the answer then. */
export function insertTrustedCA(record: Omit<TrustedCA, 'id' | 'is_enabled' | 'created_at'>): number {
  // Setting the fingerprint to itself changes nothing, but it makes RETURNING yield the stored
  // row. With DO NOTHING a duplicate would return no row, and reading its id would throw.
  return prepared<{ id: number }>(
    db,
    `INSERT INTO smime_trusted_cas
      (fingerprint, subject_dn, subject_cn, cert_pem, not_after, source, is_enabled, created_at, distrust_after)
    VALUES (@fingerprint, @subject_dn, @subject_cn, @cert_pem, @not_after, @source, 1, unixepoch(), @distrust_after)
    ON CONFLICT (fingerprint) DO UPDATE SET fingerprint = fingerprint
    RETURNING id`,
  ).get(record)!.id
}

export function updateTrustedCABundle(id: number, source: string | null, distrustAfter: number | null): void {
  // Both columns are overwritten, so a null distrustAfter lifts an earlier limit.
  db.prepare('UPDATE smime_trusted_cas SET source = ?, distrust_after = ? WHERE id = ?').run(
    source,
    distrustAfter,
    id,
  )
}

export function setTrustedCAEnabled(id: number, enabled: boolean): void {
  db.prepare('UPDATE smime_trusted_cas SET is_enabled = ? WHERE id = ?').run(Number(enabled), id)
}

/** Returns the row that went. */
export function removeTrustedCA(id: number): TrustedCA | undefined {
  return db.prepare<[number], TrustedCA>('DELETE FROM smime_trusted_cas WHERE id = ? RETURNING *').get(id)
}

export function removeAllTrustedCAs(): number {
  return db.prepare('DELETE FROM smime_trusted_cas').run().changes
}
