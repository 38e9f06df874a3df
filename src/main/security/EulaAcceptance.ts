import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { safeOpenExternal } from '#main/connections/web/urlSafety.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { app } from '#platform/app.ts'

/** The agreement that this build ships. Whoever accepted another version is asked again. */
export const EULA_VERSION = '2026-11-19'

const STORE_KEY = 'eulaAcceptance'

export interface EulaState {
  needed: boolean
  /** Another version was accepted before. */
  updated: boolean
}

/** Read once: everything that opens a window asks for it. */
let known: EulaState | null = null
let waiting: (() => void)[] = []

export function eulaStateFor(stored: unknown): EulaState {
  const { version, acceptedAt } = Object(stored)
  const isRecord = [version, acceptedAt].every(value => typeof value === 'string' && value !== '')
  const isAccepted = isRecord && version === EULA_VERSION
  return { needed: !isAccepted, updated: isRecord && !isAccepted }
}

function eulaState(): EulaState {
  known ??= guarded(
    '[eula] reading the acceptance failed:',
    // A build without an agreement asks nobody.
    () => (eulaAddress() ? eulaStateFor(store.get(STORE_KEY)) : { needed: false, updated: false }),
    { needed: true, updated: false },
  )
  return known
}

/** Until the agreement is accepted, the main window shows it and no other window opens. */
export function isEulaPending(): boolean {
  return eulaState().needed
}

/** At once, or right after the user has accepted the agreement. */
export function runWhenEulaAccepted(task: () => void): void {
  if (isEulaPending()) waiting.push(task)
  else task()
}

/** False when the acceptance could not be stored; it then holds for this run only. */
function acceptEula(): boolean {
  const isStored = guarded(
    '[eula] storing the acceptance failed:',
    () => {
      store.set(STORE_KEY, { version: EULA_VERSION, acceptedAt: new Date().toISOString() })
      return true
    },
    false,
  )
  known = { needed: false, updated: false }
  const tasks = waiting
  waiting = []
  for (const task of tasks) guarded('[eula] a task waiting for the acceptance failed:', task)
  return isStored
}

/** Where the agreement is published: "eula" in the build's package.json. */
function eulaAddress(): string | undefined {
  return (JSON.parse(readFileSync(join(app.appPath, 'package.json'), 'utf8')) as { eula?: string }).eula
}

export const eulaRequests = {
  'eula:get-state': eulaState,
  'eula:accept': acceptEula,
  'eula:decline': () => {
    app.quit()
    return true
  },
  'eula:open': () => safeOpenExternal(eulaAddress()),
} satisfies Handlers
