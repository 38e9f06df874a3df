import { guarded } from '#main/foundation/failures.ts'

/** The agreement that this build ships. Whoever accepted another version is asked again. */
export const EULA_VERSION = '2026-11-19'

interface EulaRecord {
  version: string
  /** ISO 8601, UTC. */
  acceptedAt: string
}

export interface EulaState {
  needed: boolean
  /** Another version was accepted before. */
  updated: boolean
}

interface EulaGate {
  state(): EulaState
  /** False when the acceptance could not be stored; it then holds for this run only. */
  accept(): boolean
  /** At once, or right after the acceptance. */
  runWhenAccepted(task: () => void): void
}

export function eulaStateFor(stored: unknown): EulaState {
  const record = readEulaRecord(stored)
  return {
    needed: record?.version !== EULA_VERSION,
    updated: record !== null && record.version !== EULA_VERSION,
  }
}

function readEulaRecord(stored: unknown): EulaRecord | null {
  const { version, acceptedAt } = Object(stored) as Partial<EulaRecord>
  const isText = (value: unknown) => typeof value === 'string' && value !== ''
  return isText(version) && isText(acceptedAt) ? { version: version!, acceptedAt: acceptedAt! } : null
}

/** Reads the store once: everything that opens a window asks for the state. */
export function createEulaGate(storage: {
  /** False for a build without an agreement: its gate stands open. */
  hasAgreement(): boolean
  read(): unknown
  write(record: EulaRecord): void
}): EulaGate {
  let known: EulaState | null = null
  let waiting: (() => void)[] = []

  function state(): EulaState {
    if (known) return known
    try {
      known = storage.hasAgreement() ? eulaStateFor(storage.read()) : { needed: false, updated: false }
    } catch (error) {
      console.error('[eula] reading the acceptance failed:', error)
      known = { needed: true, updated: false }
    }
    return known
  }

  return {
    state,

    accept() {
      let isStored = true
      try {
        storage.write({ version: EULA_VERSION, acceptedAt: new Date().toISOString() })
      } catch (error) {
        console.error('[eula] storing the acceptance failed:', error)
        isStored = false
      }
      known = { needed: false, updated: false }
      const tasks = waiting
      waiting = []
      for (const task of tasks) guarded('[eula] a task waiting for the acceptance failed:', task)
      return isStored
    },

    runWhenAccepted(task) {
      if (state().needed) waiting.push(task)
      else task()
    },
  }
}
