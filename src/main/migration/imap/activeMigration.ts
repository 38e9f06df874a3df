/*
 * Holds the migration session that is running, or null, as one value for the whole process, and
 * derives from its config which accounts and mailboxes the copy still needs.
 */
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import type { Debt } from '#main/owed/debts.ts'
import type { MigrationSession } from './MigrationSession.ts'

let active: MigrationSession | null = null

export function activeMigration(): MigrationSession | null {
  return active
}

export function setActiveMigration(session: MigrationSession | null): void {
  active = session
}

/** The accounts and folders of the running copy from server to server. */
export function migrationDebts(): Debt[] {
  const { config } = active ?? {}
  if (!config) return []
  const sides = [
    { ...config.source, path: 'sourcePath' },
    { ...config.destination, path: 'destinationPath' },
  ] as const
  // A typed-in side has no account of the app and adds nothing; between two such sides the single
  // debt has empty lists.
  const owed = sides.flatMap(({ mode, accountId, path }) =>
    mode === 'existing' && accountId
      ? {
          accountId,
          mailboxIds: config.folderMappings.map(mapping => formatMailboxId(mapping[path], accountId)),
        }
      : [],
  )
  return [
    {
      pids: [],
      mailboxIds: owed.flatMap(({ mailboxIds }) => mailboxIds),
      accountIds: owed.map(({ accountId }) => accountId),
    },
  ]
}
