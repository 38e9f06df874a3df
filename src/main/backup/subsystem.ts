/*
 * Merges the request handlers of the backup modules into one subsystem object, and holds back the
 * single database registration until the runtime calls `join`.
 */
import { registerDatabaseUser } from '#main/database/databaseUsers.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { BackupRequests } from './channels.ts'
import { diagnosticRequests } from './diagnosticReport.ts'
import { fullBackupRequests } from './full/fullBackupRequests.ts'
import { makeUpForLostDatabase } from './lostDatabase.ts'
import { exportRequests } from './mailFiles/mailboxExport.ts'
import { mailImportRequests } from './mailImport/mailFileImport.ts'
import { mailSourceRequests } from './mailSource.ts'
import { settingsFileRequests } from './settingsFile.ts'

/**
 * The spreads merge by channel name: if two modules handled the same channel, the later spread
 * would win silently.
 */
export const backupSubsystem: Subsystem<BackupRequests> = {
  join: () => registerDatabaseUser({ tables: { 'what a lost database has left': makeUpForLostDatabase } }),
  requests: {
    ...fullBackupRequests,
    ...settingsFileRequests,
    ...diagnosticRequests,
    ...mailSourceRequests,
    ...exportRequests,
    ...mailImportRequests,
  },
}
