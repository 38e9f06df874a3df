import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import type { Debt } from '#main/owed/debts.ts'
import type { MigrationEndpoint } from './imapModel.ts'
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
  if (!active) return []
  const { source, destination, folderMappings } = active.config
  const idsOn = ({ mode, accountId }: MigrationEndpoint, paths: string[]) =>
    mode === 'existing' && accountId
      ? { accountIds: [accountId], mailboxIds: paths.map(path => formatMailboxId(path, accountId)) }
      : { accountIds: [], mailboxIds: [] }
  const sides = [
    idsOn(
      source,
      folderMappings.map(({ sourcePath }) => sourcePath),
    ),
    idsOn(
      destination,
      folderMappings.map(({ destinationPath }) => destinationPath),
    ),
  ]
  return [
    {
      pids: [],
      mailboxIds: sides.flatMap(side => side.mailboxIds),
      accountIds: sides.flatMap(side => side.accountIds),
    },
  ]
}
