import { shutdownDBWorker } from '#main/database/dbWorkerPool.ts'
import { closeDB, db, initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { createTestProfile, type TestProfile } from './profile.ts'

export interface TestDatabase extends TestProfile {
  close(): Promise<void>
}

/**
 * The app's database, empty and with its whole schema, in a profile of its own:
 * `db` and `dbAsync` work as in the app until `close`, which also removes the profile.
 */
export function openTestDatabase({ encrypted = false } = {}): TestDatabase {
  const profile = createTestProfile()
  profile.settings.set('appSettings', {
    hasCompletedFirstRun: true,
    security: { databaseEncryption: encrypted },
  })
  provideSchemaSetUp(setUpSchema)
  initDB()
  // As the app does once its migrations are done.
  db.pragma('wal_autocheckpoint = 0')
  endStartupDbWindow()
  return {
    ...profile,
    async close() {
      await shutdownDBWorker()
      closeDB()
      profile.remove()
    },
  }
}
