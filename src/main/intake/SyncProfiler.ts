/*
 * Adds up how long named steps take between the first begin and the last end of overlapping runs,
 * then prints a table and sends the same report to the windows. Steps come in through record,
 * directly or by way of time, and are summed per name in a map that exists only during a measured
 * session. Two shared instances keep syncs and background hydration apart, and activeProfiler
 * picks one for steps that occur in both.
 */
import { guarded } from '#main/foundation/failures.ts'
import { isDebugLoggingEnabled } from '#main/foundation/log/Logger.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

/** Numbers add up over the steps of one name; of other values the latest stays. */
type TimingMetadata = Record<string, number | string | boolean>

/**
 * Durations are in milliseconds. Steps that overlap or nest count in full, so percentages can
 * exceed 100: two accounts that each spend 60 ms on a step within a session of 80 ms give 150.
 */
interface Timing {
  name: string
  duration: number
  percentage: number
  count: number
  avgDuration: number
  minDuration: number
  maxDuration: number
  metadata?: TimingMetadata
}

export interface ProfilerReport {
  sessionId: string
  sessionName: string
  /**
   * Both times are readings of performance.now(), so they are good for differences but are no
   * dates.
   */
  startTime: number
  endTime: number
  totalDuration: number
  /** The longest first. */
  timings: Timing[]
}

/**
 * What can be summed while steps come in. The name is the key in the map, and share and average
 * are worked out at the end.
 */
type Aggregate = Required<Omit<Timing, 'name' | 'percentage' | 'avgDuration'>>

/**
 * Measures where the time of a sync goes, and tells the log and the windows. Only while debug logging is on; otherwise it
 * does nothing. The runs of several accounts that overlap are one session.
 */
class SyncProfiler {
  readonly #sessionName: string
  #runs = 0
  #startTime = 0
  /**
   * Null outside a session and while debug logging is off; record then drops what it gets.
   */
  #steps: Map<string, Aggregate> | null = null

  constructor(sessionName: string) {
    this.#sessionName = sessionName
  }

  get isRunning(): boolean {
    return this.#runs > 0
  }

  /** Each run must end, too. */
  begin(): void {
    // Only the first of overlapping runs starts the clock. Debug logging is looked up here alone,
    // so switching it takes effect with the next session.
    if (this.#runs++ > 0) return
    this.#startTime = performance.now()
    this.#steps = isDebugLoggingEnabled() ? new Map() : null
  }

  end(): void {
    // With two runs open, the first end leaves one and returns; the second reaches zero and
    // reports.
    if (--this.#runs > 0 || !this.#steps) return
    const report = this.#report(this.#steps)
    this.#steps = null
    guarded(`[${this.#sessionName}] profiler finalization failed:`, () => {
      for (const line of reportLines(report)) console.info(line)
      broadcast('sync-profiler-report', report)
    })
  }

  /** Counts a step that has just ended. */
  record(name: string, durationMs: number, metadata?: TimingMetadata): void {
    if (this.#steps) add(this.#steps, name, durationMs, metadata)
  }

  /**
   * A step that throws is counted too, and its error goes on to the caller. The time goes to the
   * session that is open when the step ends.
   */
  async time<T>(name: string, work: () => T | Promise<T>): Promise<T> {
    const startedAt = performance.now()
    try {
      return await work()
    } finally {
      this.record(name, performance.now() - startedAt)
    }
  }

  #report(steps: Map<string, Aggregate>): ProfilerReport {
    const endTime = performance.now()
    const totalDuration = endTime - this.#startTime
    // Metadata is split off so that a step without any has no such field in the report.
    const timings = [...steps].map(([name, { metadata, ...sums }]) => ({
      name,
      ...sums,
      percentage: (sums.duration / totalDuration) * 100,
      avgDuration: sums.duration / sums.count,
      ...(Object.keys(metadata).length > 0 && { metadata }),
    }))
    timings.sort((a, b) => b.duration - a.duration)
    const sessionName = this.#sessionName
    const sessionId = `${sessionName}-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
    return { sessionId, sessionName, startTime: this.#startTime, endTime, totalDuration, timings }
  }
}

export const cycleProfiler = new SyncProfiler('syncEmails')
export const hydrationProfiler = new SyncProfiler('backgroundHydration')

/** For steps that both take. */
export function activeProfiler(): SyncProfiler {
  // The sync goes first when both are running. With neither running, the step reaches
  // hydrationProfiler, which drops it.
  return cycleProfiler.isRunning ? cycleProfiler : hydrationProfiler
}

function add(all: Map<string, Aggregate>, name: string, ms: number, metadata: TimingMetadata = {}): void {
  const sums = all.get(name) ?? { count: 0, duration: 0, minDuration: ms, maxDuration: ms, metadata: {} }
  all.set(name, sums)
  sums.count++
  sums.duration += ms
  sums.minDuration = Math.min(sums.minDuration, ms)
  sums.maxDuration = Math.max(sums.maxDuration, ms)
  for (const [key, value] of Object.entries(metadata)) {
    // Counts of 3 and 4 under one key become 7, while a second string replaces the first.
    sums.metadata[key] = typeof value === 'number' ? Number(sums.metadata[key] ?? 0) + value : value
  }
}

/**
 * The name column is 35 wide and longer names are cut to 31 characters plus three dots, so a space
 * always remains before the next cell. The last column needs no padding.
 */
const COLUMN_WIDTHS = [35, 12, 8, 12, 12, 12, 0]

function reportLines({ sessionName, totalDuration, timings }: ProfilerReport): string[] {
  const [double, single] = ['='.repeat(80), '-'.repeat(80)]
  const row = (...cells: string[]) => cells.map((cell, index) => cell.padEnd(COLUMN_WIDTHS[index]!)).join('')
  const rows = timings.flatMap(timing => {
    const line = row(
      timing.name.length > 34 ? `${timing.name.slice(0, 31)}...` : timing.name,
      formatDuration(timing.duration),
      String(timing.count),
      ...[timing.avgDuration, timing.minDuration, timing.maxDuration].map(formatDuration),
      `${timing.percentage.toFixed(1)}%`,
    )
    const facts = Object.entries(timing.metadata ?? {}).map(
      ([key, value]) => `${key}=${value.toLocaleString()}`,
    )
    return facts.length > 0 ? [line, `    └─ ${facts.join(', ')}`] : [line]
  })
  return [
    `\n${double}`,
    `SYNC PROFILER REPORT: ${sessionName}`,
    double,
    `Total Duration: ${formatDuration(totalDuration)}`,
    single,
    row('Operation', 'Total', 'Count', 'Avg', 'Min', 'Max', '%'),
    single,
    ...rows,
    `${double}\n`,
  ]
}

/**
 * Picks the unit by size: 0.25 gives 250μs, 12.34 gives 12.3ms, 1500 gives 1.50s and 90500 gives
 * 1m 30.5s.
 */
function formatDuration(ms: number): string {
  if (ms < 1) return `${(ms * 1000).toFixed(0)}μs`
  if (ms < 1000) return `${ms.toFixed(1)}ms`
  if (ms < 60_000) return `${(ms / 1000).toFixed(2)}s`
  return `${Math.floor(ms / 60_000)}m ${((ms % 60_000) / 1000).toFixed(1)}s`
}
