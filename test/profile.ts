/*
 * Cuts a test process off from the user's real profile: paths, secure storage and settings are
 * swapped for ones under the test's control. createTestProfile ties the parts together and is to
 * run before code that asks for a path, a sealed value or a setting. The mocks stay until the test
 * resets them; remove deletes only the folder.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { mock } from 'node:test'
import { provideSettings, type SettingsStore } from '#main/foundation/settings.ts'
import { app } from '#platform/app.ts'
import { secureStorage } from '#platform/secureStorage.ts'

export interface TestProfile {
  /** The user-data folder. */
  folder: string
  settings: SettingsStore
  remove(): void
}

/**
 * Gives this process a profile of its own: a temporary user-data folder, settings
 * in memory, and a secure storage that seals without the system's keyring.
 */
export function createTestProfile({
  secure = true,
  folder = mkdtempSync(join(tmpdir(), 'pendravell-')),
  settings = createMemorySettings(),
}: {
  secure?: boolean
  folder?: string
  settings?: SettingsStore
} = {}): TestProfile {
  provideSettings(settings)
  mock.method(app, 'getPath', (name: string) => (name === 'userData' ? folder : tmpdir()))
  useTestSecureStorage(secure)
  return { folder, settings, remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }) }
}

/** Values sealed by it open in every process that uses it too. */
export function useTestSecureStorage(isAvailable: boolean): void {
  // XOR with a fixed byte undoes itself, so one function both seals and opens: 's' is 0x73,
  // becomes 0x29 and comes back as 0x73.
  const flip = (bytes: Uint8Array) => Buffer.from(bytes).map(byte => byte ^ 0x5a)
  mock.method(secureStorage, 'isAvailable', () => isAvailable)
  mock.method(secureStorage, 'backend', () => (isAvailable ? 'secret-service' : 'basic_text'))
  mock.method(secureStorage, 'encrypt', (text: string) => Buffer.from(flip(Buffer.from(`sealed:${text}`))))
  mock.method(secureStorage, 'decrypt', (bytes: Uint8Array) => {
    const text = Buffer.from(flip(bytes)).toString()
    if (!isAvailable || !text.startsWith('sealed:')) throw new Error('The keyring does not open this value')
    return text.slice('sealed:'.length)
  })
}

export function createMemorySettings(values: Record<string, unknown> = {}): SettingsStore {
  type Members = Record<string, unknown>
  function parentOf(key: string): [parent: Members | undefined, name: string] {
    const path = key.split('.')
    const name = path.pop() as string
    // For 'a.b.c' this walks to the object at a.b and names c; a missing step gives undefined
    // instead of an error. A key without a dot has values itself as its parent.
    return [path.reduce<Members | undefined>((members, part) => members?.[part] as Members, values), name]
  }
  return {
    get(key) {
      const [parent, name] = parentOf(key)
      return parent?.[name]
    },
    set(key, value) {
      const path = key.split('.')
      const name = path.pop() as string
      const parent = path.reduce((members, part) => {
        members[part] ??= {}
        return members[part] as Members
      }, values)
      // Stores a copy, so what the caller changes in its object later does not reach the settings.
      // get hands out the stored object itself.
      parent[name] = structuredClone(value)
    },
    delete(key) {
      const [parent, name] = parentOf(key)
      if (parent) delete parent[name]
    },
    has(key) {
      const [parent, name] = parentOf(key)
      return parent !== undefined && name in parent
    },
  }
}
