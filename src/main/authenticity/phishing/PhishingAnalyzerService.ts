import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { isBackgroundHydrationRunning } from '#main/connections/SyncState.ts'
import { getDatabasePath } from '#main/database/databaseFile.ts'
import { keyOfDatabaseFile } from '#main/database/encryption/databaseKey.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { getAllOwnAddresses } from '#main/localCopy/accounts/OwnAddresses.ts'
import { THREAD_LIMITS } from '#main/mime/parser/nativeParserPool.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { workerEntry } from '#platform/workerEntry.ts'
import type { PhishingAnalysisResult } from '../channels.ts'
import { authenticitySettings, type CheckId, phishingChecks } from '../settings.ts'
import type { AnalysisTask } from './analyzeMail.ts'
import type { WorkerAnswer } from './phishingAnalyzerWorker.ts'

/** Raising it makes every stored analysis stale. */
const ANALYSIS_VERSION = 24
const TASK_TIMEOUT_MS = 30_000
const SHUTDOWN_MS = 2_000
/** The thread holds tens of megabytes, and is quickly started again. */
const IDLE_MS = 60_000

type Asked = Omit<AnalysisTask, 'userAccountEmails'>

/** Starts with the first analysis, and again after it ended. */
let worker: Worker | null = null
/** The worker takes one mail at a time, the one asked for last first: that one is on the screen. */
const waiting: { task: Asked; settle(result: PhishingAnalysisResult): void }[] = []
let isWorking = false
let whenIdle: NodeJS.Timeout | undefined

const emptyResult = (): PhishingAnalysisResult => ({
  signals: [],
  riskScore: 0,
  riskLevel: 'safe',
  checkedAt: Date.now(),
  checksRun: [],
})

/** Never rejects: whatever fails gives a result for which no check ran. */
export async function analyzePhishing(mailPid: number | undefined): Promise<PhishingAnalysisResult> {
  if (!mailPid || !readSetting(authenticitySettings.phishingEnabled)) return emptyResult()
  if (isBackgroundHydrationRunning()) return { ...emptyResult(), deferred: true }
  const enabledChecks = (Object.keys(phishingChecks) as CheckId[]).filter(id =>
    readSetting(phishingChecks[id]),
  )
  const settingsHash = JSON.stringify({ v: ANALYSIS_VERSION, checks: enabledChecks })
  return new Promise(settle => {
    waiting.push({ task: { mailPid, enabledChecks, settingsHash }, settle })
    if (!isWorking) void workOff()
  })
}

async function workOff(): Promise<void> {
  isWorking = true
  clearTimeout(whenIdle)
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { task, settle } = next
    settle(
      isLeaving()
        ? emptyResult()
        : await guarded(
            '[PhishingWorker] analyzeInWorker failed:',
            () => analyzeInWorker(task),
            emptyResult(),
          ),
    )
  }
  isWorking = false
  whenIdle = setTimeout(shutdownPhishingWorker, IDLE_MS).unref()
}

async function analyzeInWorker(asked: Asked): Promise<PhishingAnalysisResult> {
  const task: AnalysisTask = { ...asked, userAccountEmails: [...getAllOwnAddresses()] }
  worker ??= startWorker()
  const thread = worker
  const ended = new AbortController()
  const giveUp = () => ended.abort()
  thread.once('exit', giveUp).postMessage(task)
  const answered = once(thread, 'message', { signal: ended.signal }).finally(() => thread.off('exit', giveUp))
  const [answer] = (await withTimeout(answered, TASK_TIMEOUT_MS, () => {
    // A thread that is stuck on one mail would hold up all others.
    if (worker === thread) worker = null
    void thread.terminate()
    throw new Error('[PhishingWorker] Task timeout')
  })) as [WorkerAnswer]
  if ('error' in answer) throw new Error(answer.error)
  return answer.result
}

function startWorker(): Worker {
  const thread = new Worker(workerEntry('./phishingAnalyzerWorker.ts', import.meta.url), {
    workerData: { dbPath: getDatabasePath(), encryptionKey: keyOfDatabaseFile() },
    resourceLimits: THREAD_LIMITS,
  })
  const forget = () => {
    if (worker === thread) worker = null
  }
  thread.on('exit', forget).on('error', error => {
    console.error('[PhishingWorker] Worker error:', error)
    forget()
  })
  thread.unref()
  return thread
}

/** Closes the worker's connection, before the database is closed or its file replaced. */
export async function shutdownPhishingWorker(): Promise<void> {
  for (const { settle } of waiting.splice(0)) settle(emptyResult())
  const thread = worker
  worker = null
  if (!thread) return
  thread.postMessage('shutdown')
  await withTimeout(new Promise(resolve => thread.once('exit', resolve)), SHUTDOWN_MS, () =>
    thread.terminate(),
  )
}
