import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { closeDB, initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { EULA_VERSION } from '#main/security/EulaAcceptance.ts'
import { startApp, type TestApp } from './app.ts'
import { createMemorySettings, createTestProfile } from './profile.ts'

const settings = {
  eulaAcceptance: { version: EULA_VERSION, acceptedAt: new Date().toISOString() },
  appSettings: { hasCompletedFirstRun: true },
  // The form of a key that no secure storage has sealed.
  encryptedDbKey: Buffer.from(`QXRPLAINv1:${randomBytes(32).toString('hex')}`).toString('base64'),
  dbEncryptionActive: true,
}

/** An app as users have it, with what `fill` stores in its encrypted database. For benchmarks. */
export function startFilledApp(fill: () => void): Promise<TestApp> {
  provideSchemaSetUp(setUpSchema)
  return startApp({
    built: true,
    secretService: false,
    settings,
    prepare(folder) {
      const values = structuredClone(settings)
      createTestProfile({ folder, settings: createMemorySettings(values) })
      initDB()
      fill()
      closeDB()
      // With the marks of what a start does only once.
      writeFileSync(join(folder, 'config.json'), JSON.stringify(values))
    },
  })
}
