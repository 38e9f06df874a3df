import { wallAgeMs } from '#main/foundation/wallClock.ts'

/** A dismissed update is mentioned again after this time. */
export const UPDATE_REMIND_AFTER_MS = 6 * 60 * 60 * 1000

export interface ReleaseInfo {
  version: string
  notes?: string
  releaseDate?: string
}

export type InstallProblemKind = 'timeout' | 'read-only' | 'signature' | 'other'

/** What the main window shows of an update. */
export interface UpdateSnapshot {
  phase: 'idle' | 'available' | 'downloading' | 'downloaded' | 'error' | 'install-failed'
  info: ReleaseInfo | null
  progress: { percent: number | null; transferred: number; total: number } | null
  error: string | null
  installProblem: { kind: InstallProblemKind; detail: string } | null
}

export interface UpdateMessage {
  state: UpdateSnapshot
  /** Whether the page brings the update to the user's notice now. */
  reveal: boolean
}

const IDLE: UpdateSnapshot = { phase: 'idle', info: null, progress: null, error: null, installProblem: null }

/**
 * The state of the update that the app knows of. Every operation returns the message
 * for the main window, or null when it does not apply and there is nothing to tell.
 */
export class UpdateState {
  #state: UpdateSnapshot = { ...IDLE }
  #dismissed: { version: string; at: number } | null = null

  available(info: ReleaseInfo, { userInitiated }: { userInitiated: boolean }): UpdateMessage {
    const isHeld = this.#holdsDownload() && this.#state.info?.version === info.version
    this.#state = isHeld ? { ...this.#state, info } : { ...IDLE, phase: 'available', info }
    if (userInitiated) this.#dismissed = null
    return this.#message(!this.#isSnoozed())
  }

  notAvailable(): UpdateMessage | null {
    if (this.#holdsDownload()) return null
    this.#state = { ...IDLE }
    this.#dismissed = null
    return this.#message(false)
  }

  downloadStarted(): UpdateMessage | null {
    if (!this.#isIn('available', 'error')) return null
    return this.#change({ phase: 'downloading', progress: null, error: null }, false)
  }

  progress(progress: { percent: number | null; transferred: number; total: number }): UpdateMessage | null {
    return this.#isIn('downloading') ? this.#change({ progress }, false) : null
  }

  downloaded(info: ReleaseInfo): UpdateMessage {
    this.#dismissed = null
    return this.#change({ ...IDLE, phase: 'downloaded', info }, true)
  }

  downloadFailed(error: string): UpdateMessage | null {
    return this.#isIn('downloading') ? this.#change({ phase: 'error', error }, false) : null
  }

  installFailed(kind: InstallProblemKind, detail: string): UpdateMessage | null {
    if (!this.#isIn('downloaded', 'install-failed')) return null
    return this.#change({ phase: 'install-failed', installProblem: { kind, detail } }, !this.#isSnoozed())
  }

  installTimedOut(): UpdateMessage | null {
    if (!this.#isIn('downloaded')) return null
    return this.#change({ installProblem: { kind: 'timeout', detail: '' } }, false)
  }

  installReady(): UpdateMessage | null {
    if (!this.#isIn('downloaded') || this.#state.installProblem?.kind !== 'timeout') return null
    return this.#change({ installProblem: null }, false)
  }

  /** Keeps quiet about this version for a while; false when it is not the one at hand. */
  dismiss(version: string): boolean {
    if (!version || this.#state.info?.version !== version) return false
    this.#dismissed = { version, at: Date.now() }
    return true
  }

  remind(): UpdateMessage | null {
    if (this.#isIn('idle') || !this.#dismissed || this.#isSnoozed()) return null
    this.#dismissed = null
    return this.#message(true)
  }

  current(): UpdateMessage {
    return this.#message(!this.#isIn('idle') && !this.#isSnoozed())
  }

  #change(changes: Partial<UpdateSnapshot>, reveal: boolean): UpdateMessage {
    this.#state = { ...this.#state, ...changes }
    return this.#message(reveal)
  }

  #message(reveal: boolean): UpdateMessage {
    return { state: this.#state, reveal }
  }

  #isIn(...phases: UpdateSnapshot['phase'][]): boolean {
    return phases.includes(this.#state.phase)
  }

  /** Or held one until the system refused to install it. */
  #holdsDownload(): boolean {
    return this.#isIn('downloading', 'downloaded', 'install-failed')
  }

  #isSnoozed(): boolean {
    const dismissed = this.#dismissed
    return (
      dismissed !== null &&
      dismissed.version === this.#state.info?.version &&
      wallAgeMs(dismissed.at) < UPDATE_REMIND_AFTER_MS
    )
  }
}
