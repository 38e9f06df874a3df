import { isDebugLoggingEnabled } from '#main/foundation/log/Logger.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'

/** Measures where the time of a sync goes. Only while debug logging is on; otherwise it does nothing. */

/** Numbers add up over the steps of one name; of other values the latest stays. */
type TimingMetadata = Record<string, number | string | boolean>

/** One stack of nested steps. Work that runs side by side takes a scope each. */
export interface ProfilerScope {
  start(name: string, metadata?: TimingMetadata): void
  /** Also ends the steps opened inside it; returns its duration. */
  end(name?: string): number
  /** Counts a step that has just ended. */
  record(name: string, durationMs: number, metadata?: TimingMetadata): void
  time<T>(name: string, work: () => T | Promise<T>): Promise<T>
  timeSync<T>(name: string, work: () => T): T
  scope(): ProfilerScope
  close(): void
  isEnabled(): boolean
}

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
  startTime: number
  endTime: number
  totalDuration: number
  /** The longest first. */
  timings: Timing[]
}

type Count = ProfilerScope['record']
type Aggregate = Required<Omit<Timing, 'name' | 'percentage' | 'avgDuration'>>

const DISABLED_SCOPE: ProfilerScope = {
  start() {},
  end: () => 0,
  record() {},
  time: async (_name, work) => work(),
  timeSync: (_name, work) => work(),
  scope: () => DISABLED_SCOPE,
  close() {},
  isEnabled: () => false,
}

class TimingScope implements ProfilerScope {
  readonly #open: { name: string; startTime: number; metadata?: TimingMetadata }[] = []
  readonly #children: TimingScope[] = []
  readonly #count: Count
  readonly #enabled: boolean
  #closed = false

  constructor(count: Count, enabled: boolean) {
    this.#count = count
    this.#enabled = enabled
  }

  start(name: string, metadata?: TimingMetadata): void {
    if (this.#enabled && !this.#closed) this.#open.push({ name, startTime: performance.now(), metadata })
  }

  end(name?: string): number {
    for (let step = this.#open.pop(); step; step = this.#open.pop()) {
      const duration = performance.now() - step.startTime
      this.#count(step.name, duration, step.metadata)
      if (name === undefined || step.name === name) return duration
    }
    return 0
  }

  record(name: string, durationMs: number, metadata?: TimingMetadata): void {
    if (this.#enabled) this.#count(name, durationMs, metadata)
  }

  async time<T>(name: string, work: () => T | Promise<T>): Promise<T> {
    this.start(name)
    try {
      return await work()
    } finally {
      this.end(name)
    }
  }

  timeSync<T>(name: string, work: () => T): T {
    this.start(name)
    try {
      return work()
    } finally {
      this.end(name)
    }
  }

  scope(): ProfilerScope {
    if (!this.#enabled || this.#closed) return DISABLED_SCOPE
    const child = new TimingScope(this.#count, true)
    this.#children.push(child)
    return child
  }

  close(): void {
    this.#closed = true
    for (const child of this.#children.splice(0)) child.close()
    while (this.#open.length > 0) this.end()
  }

  isEnabled(): boolean {
    return this.#enabled
  }
}

/** The scope of a whole run, which adds up the steps of all its scopes by their names. */
export class SyncProfiler extends TimingScope {
  readonly sessionName: string
  readonly sessionId: string
  readonly #aggregates: Map<string, Aggregate>
  readonly #startTime = performance.now()
  #endTime: number | undefined

  constructor(sessionName: string) {
    const aggregates = new Map<string, Aggregate>()
    super((name, duration, metadata) => add(aggregates, name, duration, metadata), isDebugLoggingEnabled())
    this.#aggregates = aggregates
    this.sessionName = sessionName
    this.sessionId = `${sessionName}-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  }

  /** Ends every step that is still open. */
  finish(): ProfilerReport {
    this.#endTime = performance.now()
    this.close()
    return this.generateReport()
  }

  generateReport(): ProfilerReport {
    const endTime = this.#endTime ?? performance.now()
    const totalDuration = endTime - this.#startTime
    const timings = [...this.#aggregates].map(([name, { metadata, ...sums }]) => ({
      name,
      ...sums,
      percentage: (sums.duration / totalDuration) * 100,
      avgDuration: sums.duration / sums.count,
      ...(Object.keys(metadata).length > 0 && { metadata }),
    }))
    timings.sort((a, b) => b.duration - a.duration)
    const { sessionId, sessionName } = this
    return { sessionId, sessionName, startTime: this.#startTime, endTime, totalDuration, timings }
  }

  printReport(): void {
    if (this.isEnabled()) for (const line of reportLines(this.generateReport())) console.info(line)
  }

  broadcastReport(): void {
    if (this.isEnabled()) broadcast('sync-profiler-report', this.generateReport())
  }
}

function add(all: Map<string, Aggregate>, name: string, ms: number, metadata: TimingMetadata = {}): void {
  const sums = all.get(name) ?? { count: 0, duration: 0, minDuration: ms, maxDuration: ms, metadata: {} }
  all.set(name, sums)
  sums.count++
  sums.duration += ms
  sums.minDuration = Math.min(sums.minDuration, ms)
  sums.maxDuration = Math.max(sums.maxDuration, ms)
  for (const [key, value] of Object.entries(metadata)) {
    sums.metadata[key] = typeof value === 'number' ? Number(sums.metadata[key] ?? 0) + value : value
  }
}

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

function formatDuration(ms: number): string {
  if (ms < 1) return `${(ms * 1000).toFixed(0)}μs`
  if (ms < 1000) return `${ms.toFixed(1)}ms`
  if (ms < 60_000) return `${(ms / 1000).toFixed(2)}s`
  return `${Math.floor(ms / 60_000)}m ${((ms % 60_000) / 1000).toFixed(1)}s`
}

/** The runs of several accounts that overlap share one profiler; each gives it back, and the last one reports. */
class SharedProfiler {
  readonly #sessionName: string
  readonly #logTag: string
  #holders = 0
  current: SyncProfiler | null = null

  constructor(sessionName: string, logTag: string) {
    this.#sessionName = sessionName
    this.#logTag = logTag
  }

  acquire(): SyncProfiler {
    this.#holders++
    this.current ??= new SyncProfiler(this.#sessionName)
    return this.current
  }

  release(): void {
    if (!this.current || --this.#holders > 0) return
    const profiler = this.current
    this.current = null
    publishReport(profiler, this.#logTag)
  }
}

export const cycleProfiler = new SharedProfiler('syncEmails', '[Sync]')
export const hydrationProfiler = new SharedProfiler('backgroundHydration', '[Background Hydration]')

/** Ends the run and reports it to the log and the windows. Never throws. */
function publishReport(profiler: SyncProfiler, logTag: string): void {
  try {
    profiler.finish()
    profiler.printReport()
    profiler.broadcastReport()
  } catch (error) {
    console.error(`${logTag} profiler finalization failed:`, error)
  }
}

/** For steps whose caller hands them no profiler. */
export function activeSyncProfiler(): SyncProfiler | null {
  return cycleProfiler.current ?? hydrationProfiler.current
}
