import { migrateEncryptedDatabaseToPlaintext } from '#main/database/encryption/conversionToPlain.ts'
import { createMemorySettings, createTestProfile } from '../profile.ts'
import { endSuddenly } from '../suddenEnd.ts'

/**
 * A process that turns the encrypted database of a profile into a plain one and is killed meanwhile.
 * One that got through sends how many milliseconds it took.
 */
export interface InterruptedConversionOptions {
  folder: string
  settings: Record<string, unknown>
  lifetimeMs: number
}

const { folder, settings, lifetimeMs }: InterruptedConversionOptions = JSON.parse(process.argv[2] ?? '{}')

createTestProfile({ folder, settings: createMemorySettings(settings) })
endSuddenly(lifetimeMs)
const startedAt = performance.now()
await migrateEncryptedDatabaseToPlaintext()
process.send?.(performance.now() - startedAt, () => process.exit())
