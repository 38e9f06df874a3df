/*
 * Checks both maintenance decisions at the edges of their limits. Each test starts from an input
 * that only just qualifies, then applies one change per case, so that a limit moved by a single
 * unit shows up. As the first limit missed gives the reason, the cases also fix the order of the
 * checks.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { evaluateFtsOptimize, evaluateVacuumMaintenance } from './maintenanceDecisions.ts'

const WEEK_MS = 604_800_000
const NOW = 2 * WEEK_MS
const MIB = 1024 * 1024

test('a VACUUM runs when it gives back enough and the disk has room for it', () => {
  // 2000 MiB, a quarter of them free.
  const due = {
    pageCount: 512_000,
    freelistCount: 128_000,
    pageSize: 4096,
    freeDiskBytes: 4024 * MIB,
    lastAttemptAtMs: NOW - WEEK_MS,
    nowMs: NOW,
    force: false,
  }
  // The base meets each limit exactly: 128,000 pages of 4096 bytes are 500 MiB, a quarter of the
  // file, and the room needed is 2 × 1500 + 1024 = 4024 MiB. Forced with no free pages, all 2000
  // MiB are live, which takes 5024 MiB.
  const cases: [Partial<typeof due>, string][] = [
    [{}, 'run'],
    [{ pageCount: 0 }, 'invalid-stats'],
    [{ freelistCount: 512_001 }, 'invalid-stats'],
    [{ freelistCount: 127_999 }, 'below-absolute'],
    [{ pageCount: 512_001 }, 'below-ratio'],
    [{ lastAttemptAtMs: NOW - WEEK_MS + 1 }, 'cooldown'],
    [{ lastAttemptAtMs: NOW + 1 }, 'run'],
    [{ freeDiskBytes: 4024 * MIB - 1 }, 'insufficient-disk'],
    [{ freeDiskBytes: Number.NaN }, 'insufficient-disk'],
    [{ force: true, freelistCount: 0, lastAttemptAtMs: NOW, freeDiskBytes: 5024 * MIB }, 'run'],
    [{ force: true, freeDiskBytes: 0 }, 'insufficient-disk'],
  ]
  for (const [change, reason] of cases) {
    const decision = evaluateVacuumMaintenance({ ...due, ...change })
    assert.deepEqual([decision.reason, decision.run], [reason, reason === 'run'], JSON.stringify(change))
  }
  const { liveBytes, freelistBytes, requiredDiskBytes } = evaluateVacuumMaintenance(due)
  assert.deepEqual([liveBytes, freelistBytes, requiredDiskBytes], [1500 * MIB, 500 * MIB, 4024 * MIB])
})

test('the full-text index is merged when it is large and full of dead entries', () => {
  const due = {
    leafPages: 16_384,
    pageSize: 4096,
    segments: 2,
    tokens: 3_000_000,
    freeDiskBytes: 576 * MIB,
    lastAttemptAtMs: NOW - WEEK_MS,
    nowMs: NOW,
  }
  // 16,384 pages are exactly 64 MiB, or about 22 bytes for each of 3,000,000 tokens, above the
  // healthy 20. Without tokens the ratio is infinite, so only dead entries are left to merge. The
  // room needed is 64 + 512 = 576 MiB.
  const cases: [Partial<typeof due>, string][] = [
    [{}, 'run'],
    [{ tokens: 0 }, 'run'],
    [{ segments: Number.NaN }, 'invalid-stats'],
    [{ leafPages: 16_383 }, 'below-absolute'],
    [{ segments: 1 }, 'healthy'],
    [{ tokens: (64 * MIB) / 20 }, 'healthy'],
    [{ lastAttemptAtMs: NOW }, 'cooldown'],
    [{ freeDiskBytes: 576 * MIB - 1 }, 'insufficient-disk'],
  ]
  for (const [change, reason] of cases) {
    const decision = evaluateFtsOptimize({ ...due, ...change })
    assert.deepEqual([decision.reason, decision.run], [reason, reason === 'run'], JSON.stringify(change))
  }
})
