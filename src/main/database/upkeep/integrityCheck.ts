import { type ChildProcess, fork } from 'node:child_process'
import { settings } from '#main/foundation/settings.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { app } from '#platform/app.ts'
import { workerEntry } from '#platform/workerEntry.ts'
import { getDatabasePath } from '../databaseFile.ts'
import { keyOfDatabaseFile } from '../encryption/databaseKey.ts'
import type { IntegrityCheckTarget, IntegrityReport } from './integrityCheckProcess.ts'

const START_DELAY_MS = 30_000
const STOP_MS = 2000
const WEEK_MS = 7 * 24 * 60 * 60_000

const STARTED_AT = 'dbMaintenance.lastIntegrityCheckAt'
const STARTED_BY = 'dbMaintenance.lastIntegrityCheckVersion'
const PASSED = 'dbMaintenance.lastIntegrityCheckOk'

interface LastIntegrityCheck {
  startedAt: unknown
  /** The version of the app that started it. */
  startedBy: unknown
  /** Missing while it runs and when it never delivered a result. */
  passed: unknown
}

/** The file is read as a whole, so it is not done at every start. */
export function isIntegrityCheckDue(last: LastIntegrityCheck, appVersion: string, now: number): boolean {
  const age = now - Number(last.startedAt ?? Number.NaN)
  const isRecent = age >= 0 && age < WEEK_MS
  return !isRecent || last.startedBy !== appVersion || last.passed !== true
}

let isShuttingDown: () => boolean = () => false

export function provideShutdownState(isLeaving: () => boolean): void {
  isShuttingDown = isLeaving
}

/** At most one check a process; once stopped, the next start of the app decides again. */
export class BackgroundIntegrityCheck {
  #scheduled = false
  #stopped = false
  #timer: NodeJS.Timeout | undefined
  #child: ChildProcess | null = null
  #exited: Promise<void> = Promise.resolve()
  #killedFor: string | null = null

  schedule(delayMs = START_DELAY_MS): void {
    if (this.#scheduled || this.#stopped) return
    this.#scheduled = true
    if (!isDue()) {
      console.log('[DB] Background integrity_check skipped (cooldown)')
      return
    }
    this.#arm(delayMs)
  }

  /** Pushes a check that has not started yet further out, for long work that cannot bear another reader of the file. */
  postpone(delayMs: number): void {
    if (this.#timer) this.#arm(delayMs)
  }

  #arm(delayMs: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#start(), delayMs)
    this.#timer.unref()
  }

  #start(): void {
    this.#timer = undefined
    if (isShuttingDown()) {
      console.log('[DB] Background integrity_check not started: the app is shutting down')
      return
    }
    const target: IntegrityCheckTarget = { path: getDatabasePath(), key: keyOfDatabaseFile() }
    let child: ChildProcess
    try {
      child = fork(workerEntry('./integrityCheckProcess.ts', import.meta.url), { execArgv: [] })
    } catch (error) {
      console.error('[DB] Could not start the integrity check process:', error)
      return
    }
    this.#child = child
    record(store => {
      store.set(STARTED_AT, Date.now())
      store.set(STARTED_BY, app.version)
      store.delete(PASSED)
    })

    let hasReported = false
    child.once('message', (report: IntegrityReport) => {
      hasReported = true
      record(store => store.set(PASSED, report.ok))
      logReport(report)
    })
    child.on('error', error => console.error('[DB] Could not hand the integrity check its database:', error))
    this.#exited = new Promise(resolve => {
      // Not 'exit', which may come before the last message.
      child.once('close', code => {
        this.#child = null
        if (!hasReported) this.#noteNoReport(code)
        resolve()
      })
    })
    child.send(target)
    const kind = target.key ? 'encrypted database' : 'plaintext database'
    console.log(`[DB] Background integrity_check started (${kind})`)
  }

  #noteNoReport(exitCode: number | null): void {
    if (this.#killedFor) {
      console.log(
        `[DB] Background integrity_check stopped before it finished (${this.#killedFor}), it runs again on the next start`,
      )
      return
    }
    console.error(`[DB] Integrity check process ended without a result (exit code ${exitCode})`)
  }

  /** Stops it for good without waiting; returns whether its process may still hold the file for a moment. */
  kill(reason: string): boolean {
    this.#stopped = true
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (!this.#child) return false
    this.#killedFor ??= reason
    this.#child.kill('SIGKILL')
    return true
  }

  /** Stops it for good; settles once its process is gone, at the latest after two seconds. */
  async stop(reason: string): Promise<void> {
    if (!this.kill(reason)) return
    await withTimeout(this.#exited, STOP_MS, () =>
      console.warn(
        `[DB] Background integrity_check did not end within ${STOP_MS} ms after it was stopped (${reason})`,
      ),
    )
  }
}

/** Until the next check has passed. */
export function hasIntegrityCheckFailed(): boolean {
  return settings().get(PASSED) === false
}

/** For whoever else comes upon damage: the next start looks at it. */
export function noteFailedIntegrityCheck(): void {
  record(store => store.set(PASSED, false))
}

/** For a file that has taken the damaged one's place. */
export function forgetFailedIntegrityCheck(): void {
  record(store => store.delete(PASSED))
}

function isDue(): boolean {
  try {
    const store = settings()
    const last = {
      startedAt: store.get(STARTED_AT),
      startedBy: store.get(STARTED_BY),
      passed: store.get(PASSED),
    }
    return isIntegrityCheckDue(last, app.version, Date.now())
  } catch (error) {
    console.warn('[DB] Integrity check decision failed, running the check:', error)
    return true
  }
}

function record(write: (store: ReturnType<typeof settings>) => void): void {
  try {
    write(settings())
  } catch (error) {
    console.warn('[DB] Could not record the integrity check:', error)
  }
}

function logReport(report: IntegrityReport): void {
  if (report.ok) console.log(`[DB] Background integrity_check passed (${Math.round(report.ms)} ms)`)
  else if ('error' in report) console.error('[DB] Background integrity_check threw:', report.error)
  else console.error('[DB] integrity_check failed:', report.rows)
}

export const integrityCheck = new BackgroundIntegrityCheck()
