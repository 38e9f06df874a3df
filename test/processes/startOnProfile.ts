/*
 * Points this process at a profile folder and opens the database there, with the settings kept in
 * the folder's config.json and the first run marked as done.
 */
import { join } from 'node:path'
import { provideAccountsToConnections } from '#main/accounts/accountConnections.ts'
import { provideSyncCycle } from '#main/connections/AccountSyncSoon.ts'
import { initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { createFileStore } from '#main/runtime/settingsFile.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { runSyncCycle } from '#main/sync/cycle/syncCycle.ts'
import { createTestProfile } from '#test/profile.ts'

/** The part of the app's start that all mail work needs, for a process of its own. */
export function startOnProfile(folder: string, { databaseEncryption = false } = {}): void {
  const { settings } = createTestProfile({ folder, settings: createFileStore(join(folder, 'config.json')) })
  settings.set('appSettings', { hasCompletedFirstRun: true, security: { databaseEncryption } })
  // Has to come before initDB, so that the schema set-up is known when the database is opened.
  provideSchemaSetUp(setUpSchema)
  initDB()
  endStartupDbWindow()
  provideAccountsToConnections()
  provideSyncCycle(runSyncCycle)
}
