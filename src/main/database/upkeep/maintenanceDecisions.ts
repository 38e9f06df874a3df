/** Whether costly maintenance is worth it, from numbers that cost nothing to read. */

const MIB = 1024 * 1024
const COOLDOWN_MS = 7 * 24 * 60 * 60_000

const MIN_FREE_LIST_BYTES = 500 * MIB
const MIN_FREE_LIST_RATIO = 0.25
/** Beyond two copies of the live data. */
const VACUUM_HEADROOM_BYTES = 1024 * MIB

const MIN_INDEX_BYTES = 64 * MIB
/** A compact index takes 2.5 to 4 bytes; years of deletions and new entries push it to hundreds. */
const HEALTHY_BYTES_PER_TOKEN = 20
/** Beyond one copy of the index. */
const OPTIMIZE_HEADROOM_BYTES = 512 * MIB

export interface PageStats {
  pageCount: number
  freelistCount: number
  pageSize: number
}

interface VacuumInput extends PageStats {
  freeDiskBytes: number
  /** Epoch milliseconds; 0 when there was none. */
  lastAttemptAtMs: number
  nowMs: number
  /** For free pages that hold what must not stay on the disk; only the room for it still counts. */
  force: boolean
}

interface VacuumDecision {
  run: boolean
  reason: 'invalid-stats' | 'below-absolute' | 'below-ratio' | 'cooldown' | 'insufficient-disk' | 'run'
  liveBytes: number
  freelistBytes: number
  requiredDiskBytes: number
}

export function evaluateVacuumMaintenance(input: VacuumInput): VacuumDecision {
  const { pageCount, freelistCount, pageSize } = input
  if (
    !(
      isAtLeast(pageCount, 1) &&
      isAtLeast(pageSize, 1) &&
      isAtLeast(freelistCount, 0) &&
      freelistCount <= pageCount
    )
  ) {
    return { run: false, reason: 'invalid-stats', liveBytes: 0, freelistBytes: 0, requiredDiskBytes: 0 }
  }
  const freelistBytes = freelistCount * pageSize
  const liveBytes = (pageCount - freelistCount) * pageSize
  const requiredDiskBytes = 2 * liveBytes + VACUUM_HEADROOM_BYTES

  function reason(): VacuumDecision['reason'] {
    if (!input.force) {
      if (freelistBytes < MIN_FREE_LIST_BYTES) return 'below-absolute'
      if (freelistCount / pageCount < MIN_FREE_LIST_RATIO) return 'below-ratio'
      if (isCoolingDown(input)) return 'cooldown'
    }
    return isAtLeast(input.freeDiskBytes, requiredDiskBytes) ? 'run' : 'insufficient-disk'
  }
  const why = reason()
  return { run: why === 'run', reason: why, liveBytes, freelistBytes, requiredDiskBytes }
}

interface FtsOptimizeInput {
  leafPages: number
  pageSize: number
  segments: number
  tokens: number
  freeDiskBytes: number
  lastAttemptAtMs: number
  nowMs: number
}

interface FtsOptimizeDecision {
  run: boolean
  reason: 'invalid-stats' | 'below-absolute' | 'healthy' | 'cooldown' | 'insufficient-disk' | 'run'
  indexBytes: number
  bytesPerToken: number
}

export function evaluateFtsOptimize(input: FtsOptimizeInput): FtsOptimizeDecision {
  const { leafPages, pageSize, segments, tokens } = input
  if (!(isAtLeast(pageSize, 1) && [leafPages, segments, tokens].every(count => isAtLeast(count, 0)))) {
    return { run: false, reason: 'invalid-stats', indexBytes: 0, bytesPerToken: 0 }
  }
  const indexBytes = leafPages * pageSize
  const bytesPerToken = tokens === 0 ? Number.POSITIVE_INFINITY : indexBytes / tokens

  function reason(): FtsOptimizeDecision['reason'] {
    if (indexBytes < MIN_INDEX_BYTES) return 'below-absolute'
    if (segments <= 1 || bytesPerToken <= HEALTHY_BYTES_PER_TOKEN) return 'healthy'
    if (isCoolingDown(input)) return 'cooldown'
    return isAtLeast(input.freeDiskBytes, indexBytes + OPTIMIZE_HEADROOM_BYTES) ? 'run' : 'insufficient-disk'
  }
  const why = reason()
  return { run: why === 'run', reason: why, indexBytes, bytesPerToken }
}

function isAtLeast(value: number, minimum: number): boolean {
  return Number.isFinite(value) && value >= minimum
}

/** An attempt in the future was stamped before the clock was set back: it counts as long ago. */
function isCoolingDown({ lastAttemptAtMs, nowMs }: { lastAttemptAtMs: number; nowMs: number }): boolean {
  const age = nowMs - lastAttemptAtMs
  return age >= 0 && age < COOLDOWN_MS
}
