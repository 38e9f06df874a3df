import { createSingleRun } from '../singleRun.ts'

export interface WakeEvent {
  /** Reported by the system, or noticed as a stretch of missed ticks. */
  kind: 'resume' | 'gap'
  sleptMs: number
}

interface WakeRecoveryDeps {
  isLeaving: () => boolean
  log: (message: string, data?: unknown) => void
  retirePool: () => unknown
  waitForNetwork: (graceMs: number) => Promise<boolean>
  announceNetworkStatus: (isOnline: boolean) => void
  /** Returns the accounts whose live connection had to be rebuilt. */
  recoverLiveSync: () => Promise<{ restarted: unknown[] }>
  catchUp: () => Promise<void>
}

const WAKE_NETWORK_GRACE_MS = 15_000
/** After a sleep of this length there is always something to catch up with. */
const LONG_SLEEP_MS = 60_000

/** Repairs connections after a sleep, and catches up when it was a real one. */
export function createWakeRecovery(deps: WakeRecoveryDeps): (event: WakeEvent) => Promise<void> {
  return createSingleRun<WakeEvent>(
    event => recover(event, deps),
    (waiting, next) => ({ kind: next.kind, sleptMs: Math.max(waiting.sleptMs, next.sleptMs) }),
  )
}

async function recover(event: WakeEvent, deps: WakeRecoveryDeps): Promise<void> {
  const { isLeaving, log } = deps
  if (isLeaving()) return
  log('woke', event)
  const attempt = async <T>(failure: string, work: () => T): Promise<Awaited<T> | null> => {
    try {
      return await work()
    } catch (error) {
      log(failure, error)
      return null
    }
  }

  await attempt('retiring the pooled connections failed:', deps.retirePool)
  const isOnline =
    (await attempt('network check failed:', () => deps.waitForNetwork(WAKE_NETWORK_GRACE_MS))) ?? false
  deps.announceNetworkStatus(isOnline)
  if (isLeaving()) return
  if (!isOnline) {
    log('offline after waking: left to the network monitor')
    return
  }

  const recovered = await attempt('live sync recovery failed:', deps.recoverLiveSync)
  if (recovered) log('live sync checked', recovered)
  if (isLeaving()) return
  if (event.sleptMs >= LONG_SLEEP_MS || (recovered?.restarted.length ?? 0) > 0) {
    void attempt('catch-up failed:', deps.catchUp)
  }
}
