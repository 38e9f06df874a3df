import type { WakeEvent } from '#main/sync/recovery/WakeRecovery.ts'
import type { Power } from '#platform/types.ts'

const WAKE_TICK_MS = 2_000
const WAKE_RESUME_GRACE_MS = 5_000
const LATE_TICK_MS = 30_000
const RECENT_SLEEP_MS = 10_000
const REPORT_SPACING_MS = 10_000
const MAX_SLEEPS = 64

type WakeListener = (event: WakeEvent) => void

/**
 * Knows when the computer slept: from the system's power events, and from a tick
 * that comes much too late where there are none. All times are wall-clock times.
 */
export class SystemWake {
  #sleeps: { from: number; to: number }[] = []
  #suspendedAt: number | null = null
  #lastTick = 0
  #lastResume = 0
  #lastReport = Number.NEGATIVE_INFINITY
  #gapTimer: NodeJS.Timeout | undefined
  #ticker: NodeJS.Timeout | null = null
  #listeners = new Set<WakeListener>()

  install(power: Pick<Power, 'on'>): void {
    if (this.#ticker) return
    this.#lastTick = Date.now()
    power.on('suspend', () => {
      this.#suspendedAt = Date.now()
    })
    power.on('resume', () => this.#resume())
    this.#ticker = setInterval(() => this.#tick(Date.now()), WAKE_TICK_MS).unref()
  }

  subscribe(listener: WakeListener): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  awakeMsSince(at: number, now: number): number {
    // As if long ago: a deadline taken before the clock was set back must still pass.
    if (at > now) return Number.POSITIVE_INFINITY
    this.#tick(now)
    return Math.max(0, now - at - this.sleptMsBetween(at, now))
  }

  sleptMsBetween(from: number, to: number): number {
    let slept = 0
    let mark = from
    for (const sleep of this.#sleeps.toSorted((a, b) => a.from - b.from)) {
      const start = Math.max(mark, sleep.from)
      const end = Math.min(to, sleep.to)
      if (end <= start) continue
      slept += end - start
      mark = end
    }
    return slept
  }

  #tick(now: number): void {
    if (!this.#ticker) return
    const from = this.#lastTick
    this.#lastTick = now
    if (now - from < LATE_TICK_MS) {
      if (this.#suspendedAt !== null && now - this.#suspendedAt > LATE_TICK_MS) this.#suspendedAt = null
      return
    }
    this.#record(from, now)
    if (this.#lastResume < from) this.#expectResume(from, now)
  }

  /** A resume event may still follow the late tick; without one the gap is reported as such. */
  #expectResume(from: number, now: number): void {
    const due = now + WAKE_RESUME_GRACE_MS
    clearTimeout(this.#gapTimer)
    this.#gapTimer = setTimeout(() => {
      const isCovered = this.#lastResume >= from
      const sleptAgain = Date.now() - due >= LATE_TICK_MS
      if (!isCovered && !sleptAgain) this.#report({ kind: 'gap', sleptMs: now - from })
    }, WAKE_RESUME_GRACE_MS).unref()
  }

  #resume(): void {
    const now = Date.now()
    this.#tick(now)
    const lastSleep = this.#sleeps.at(-1)
    const recentSleep = lastSleep && now - lastSleep.to <= RECENT_SLEEP_MS ? lastSleep.from : now
    // Some systems tell of the suspend only afterwards.
    const begin = Math.min(this.#suspendedAt ?? now, recentSleep)
    this.#suspendedAt = null
    this.#lastResume = now
    if (begin < now) this.#record(begin, now)
    clearTimeout(this.#gapTimer)
    this.#report({ kind: 'resume', sleptMs: Math.max(0, now - begin) })
  }

  #record(from: number, to: number): void {
    this.#sleeps.push({ from, to })
    if (this.#sleeps.length > MAX_SLEEPS) this.#sleeps.shift()
  }

  #report(event: WakeEvent): void {
    const now = Date.now()
    if (now >= this.#lastReport && now - this.#lastReport < REPORT_SPACING_MS) return
    this.#lastReport = now
    for (const listener of this.#listeners) {
      try {
        listener(event)
      } catch (error) {
        console.error('[wake] listener failed:', error)
      }
    }
  }
}

const systemWake = new SystemWake()

/** Call it once the app is up; until then nothing is recorded or reported. */
export function installSystemWake(power: Pick<Power, 'on'>): void {
  systemWake.install(power)
}

/** Calls back once for each wake. */
export function onSystemWake(listener: WakeListener): () => void {
  return systemWake.subscribe(listener)
}

/** How long the computer was awake since the moment. */
export function awakeMsSince(at: number, now = Date.now()): number {
  return systemWake.awakeMsSince(at, now)
}
