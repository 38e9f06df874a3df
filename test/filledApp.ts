import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { updateAllContactEmailCounts } from '#main/contacts/mailCounts.ts'
import { shutdownDBWorker } from '#main/database/dbWorkerPool.ts'
import { closeDB, initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { recheckStaleSmimeVerdicts } from '#main/decryption/verdictRecheck.ts'
import { runOneTimeRepairs } from '#main/intake/repairs/oneTimeRepairs.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { EULA_VERSION } from '#main/security/EulaAcceptance.ts'
import { adoptTagsFromStoredFlags } from '#main/tags/keywords/storedFlagsAdoption.ts'
import { startApp, type TestApp } from './app.ts'
import { createMemorySettings, createTestProfile } from './profile.ts'

const settings = {
  eulaAcceptance: { version: EULA_VERSION, acceptedAt: new Date().toISOString() },
  appSettings: { hasCompletedFirstRun: true },
  // The form of a key that no secure storage has sealed.
  encryptedDbKey: Buffer.from(`QXRPLAINv1:${randomBytes(32).toString('hex')}`).toString('base64'),
  dbEncryptionActive: true,
}

/**
 * An app as users have it, with what `fill` stores in its encrypted database. For benchmarks. What a start does only
 * once, such as looking through all mails for the faults of earlier versions, was done before the mails came.
 */
export function startFilledApp(fill: () => void): Promise<TestApp> {
  provideSchemaSetUp(setUpSchema)
  return startApp({
    secretService: false,
    settings,
    async prepare(folder) {
      const values = structuredClone(settings)
      createTestProfile({ folder, settings: createMemorySettings(values) })
      initDB()
      endStartupDbWindow()
      await runOneTimeRepairs()
      await adoptTagsFromStoredFlags()
      await recheckStaleSmimeVerdicts()
      await shutdownDBWorker()
      fill()
      await updateAllContactEmailCounts()
      await shutdownDBWorker()
      closeDB()
      writeFileSync(join(folder, 'config.json'), JSON.stringify(values))
    },
  })
}
