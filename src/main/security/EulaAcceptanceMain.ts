import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { safeOpenExternal } from '#main/authenticity/urlSafety.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { store } from '#main/runtime/Store.ts'
import { app } from '#platform/app.ts'
import { createEulaGate } from './EulaAcceptance.ts'

const STORE_KEY = 'eulaAcceptance'

const gate = createEulaGate({
  hasAgreement: () => Boolean(eulaAddress()),
  read: () => store.get(STORE_KEY),
  write: record => store.set(STORE_KEY, record),
})

/** Until the agreement is accepted, the main window shows it and no other window opens. */
export function isEulaPending(): boolean {
  return gate.state().needed
}

/** At once, or right after the user has accepted the agreement. */
export function runWhenEulaAccepted(task: () => void): void {
  gate.runWhenAccepted(task)
}

/** Where the agreement is published: "eula" in the build's package.json. */
function eulaAddress(): string | undefined {
  return (JSON.parse(readFileSync(join(app.appPath, 'package.json'), 'utf8')) as { eula?: string }).eula
}

function openEula(): boolean {
  return safeOpenExternal(eulaAddress())
}

export const eulaRequests = {
  'eula:get-state': () => gate.state(),
  'eula:accept': () => gate.accept(),
  'eula:decline': () => {
    app.quit()
    return true
  },
  'eula:open': openEula,
} satisfies Handlers
