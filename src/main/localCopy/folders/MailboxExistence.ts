import { db } from '#main/database/sqliteDatabase.ts'

/** Those of the ids that have a folder. Null when that cannot be told: callers then take all for present. */
export function existingMailboxIds(mailboxIds: Iterable<unknown>): Set<string> | null {
  try {
    const existing = db.prepare<[string], string>(
      'SELECT id FROM mailboxes WHERE id IN (SELECT value FROM json_each(?))',
    )
    return new Set(existing.pluck().all(JSON.stringify(Array.from(mailboxIds, String))))
  } catch (error) {
    console.error('[mailbox-refs] reading mailbox ids failed:', error)
    return null
  }
}

/** A folder as a rule names it: by its id, or by a bare path. */
export function mailboxRefParts(ref: string): { accountId: number | null; path: string } {
  const [, account, path] = /^(\d+)-(.*)$/s.exec(ref) ?? []
  return Number(account) > 0 ? { accountId: Number(account), path: path! } : { accountId: null, path: ref }
}

/** How to show folders that may have no row any more: "Bills (Home)". */
export function mailboxRefLabels(refs: readonly string[]): string[] {
  const accounts = db
    .prepare<[], { id: number; name: string | null }>('SELECT id, name FROM mail_accounts')
    .all()
  return refs.map(mailboxRefParts).map(({ accountId, path }) => {
    const name = accounts.find(({ id }) => id === accountId)?.name
    return name ? `${path} (${name})` : path
  })
}
