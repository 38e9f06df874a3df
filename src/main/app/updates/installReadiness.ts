import { withTimeout } from '#main/foundation/withTimeout.ts'
import type { InstallRefusal } from './installer.ts'

type Readiness = 'ready' | 'refused' | 'timeout' | 'nothing-downloaded'

interface ReadinessHooks {
  onReady(): void
  onRefused(refusal: InstallRefusal): void
}

/**
 * Where the operating system has to accept an update before it can be installed:
 * follows its verdict on the last download.
 */
export class InstallReadiness {
  #hooks: ReadinessHooks
  #verdict: Promise<'ready' | 'refused'> | null = null

  constructor(hooks: ReadinessHooks) {
    this.#hooks = hooks
  }

  downloadFinished(refusal: Promise<InstallRefusal | null>): void {
    this.#verdict = refusal.then(found => {
      if (found) this.#hooks.onRefused(found)
      else this.#hooks.onReady()
      return found ? 'refused' : 'ready'
    })
  }

  async ensureReady(timeoutMs: number): Promise<Readiness> {
    if (!this.#verdict) return 'nothing-downloaded'
    return withTimeout(this.#verdict, timeoutMs, () => 'timeout' as const)
  }
}
