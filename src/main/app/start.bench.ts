import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { closeDB, initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { EULA_VERSION } from '#main/security/EulaAcceptance.ts'
import { startApp, type TestApp } from '#test/app.ts'
import { median, reportRatio } from '#test/bench.ts'
import { storeManyMails } from '#test/mail/manyMails.ts'
import { createMemorySettings, createTestProfile } from '#test/profile.ts'

const MAILS = 200_000
const ROUNDS = 9

const settings = {
  eulaAcceptance: { version: EULA_VERSION, acceptedAt: new Date().toISOString() },
  appSettings: { hasCompletedFirstRun: true },
  // The form of a key that no secure storage has sealed.
  encryptedDbKey: Buffer.from(`QXRPLAINv1:${randomBytes(32).toString('hex')}`).toString('base64'),
  dbEncryptionActive: true,
}

/** An app as users have it, closed, with that many mails in its encrypted database. */
async function prepareApp(mails: number): Promise<TestApp> {
  const app = await startApp({
    built: true,
    secretService: false,
    settings,
    prepare(folder) {
      const values = structuredClone(settings)
      createTestProfile({ folder, settings: createMemorySettings(values) })
      initDB()
      storeManyMails(mails)
      closeDB()
      // With the marks of what a start does only once.
      writeFileSync(join(folder, 'config.json'), JSON.stringify(values))
    },
  })
  await untilPainted(app, 1)
  await app.kill()
  return app
}

async function untilPainted(app: TestApp, times: number): Promise<void> {
  while (app.log().split(/revealed via (?:first-paint|ready-to-show)/).length <= times) await delay(2)
}

const starts = new Map<TestApp, number>()

async function timeOfStart(app: TestApp): Promise<number> {
  const earlier = starts.get(app) ?? 1
  starts.set(app, earlier + 1)
  const startedAt = performance.now()
  app.start()
  await untilPainted(app, earlier + 1)
  const ms = performance.now() - startedAt
  await app.kill()
  return ms
}

provideSchemaSetUp(setUpSchema)
const full = await prepareApp(MAILS)
const empty = await prepareApp(0)
const times: [full: number[], empty: number[]] = [[], []]
for (let round = 0; round < ROUNDS; round++) {
  times[0].push(await timeOfStart(full))
  times[1].push(await timeOfStart(empty))
}
reportRatio(
  `start to painted main window with ${MAILS} mails, against an empty database`,
  median(times[0]),
  median(times[1]),
  1.2,
)
await Promise.all([full.close(), empty.close()])
