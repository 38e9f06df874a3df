import type { Subsystem } from '#main/runtime/requests.ts'
import type { MigrationRequests } from './channels.ts'
import { fullDiskAccessRequests } from './fullDiskAccess.ts'
import { imapMigrationRequests } from './imap/imapMigrationRequests.ts'
import { importRequests } from './importRequests.ts'

export const migrationSubsystem: Subsystem<MigrationRequests> = {
  requests: { ...importRequests, ...fullDiskAccessRequests, ...imapMigrationRequests },
}
