import { setTimeout as sleep } from 'node:timers/promises'
import { isEmailSyncActive, isShuttingDown, markAccountHasNewMails } from '#main/connections/SyncState.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInBackground } from '#main/database/writeInPortions.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { settings } from '#main/foundation/settings.ts'
import { repairMissingReferences } from '#main/intake/repairs/referencesRepair.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { buildThreadsForAccount } from '#main/threads/build/accountBuild.ts'
import type { ThreadRebuildStart, ThreadRebuildStatus } from './channels.ts'

/** When the threads of every account are built again, and not only of those that got mail. */

/** Raise it when the threading changes: every account is built once with its next sync. */
const REFRESH = { key: 'threadBuildRefreshVersion', version: 8 }
/** Raise it when the stored References need a repair as well. */
const REBUILD = { key: 'threadRebuildSchemaVersion', version: 2 }

const SYNC_WAIT_LIMIT_MS = 300_000
const SYNC_LOOK_EVERY_MS = 1_000

const IS_EMPTY = 'NOT EXISTS (SELECT 1 FROM mails WHERE mails.thread_id = threads.thread_id)'
const isLostIn = (table: string) =>
  `NOT EXISTS (SELECT 1 FROM threads WHERE threads.thread_id = ${table}.thread_id)`

type ProgressHook = (status: ThreadRebuildStatus) => void

let status = idleStatus()

function idleStatus(): ThreadRebuildStatus {
  const counts = { processedAccounts: 0, totalAccounts: 0, referencesProcessed: 0, referencesTotal: 0 }
  return { isRunning: false, phase: 'threads', ...counts, errors: [] }
}

function isDone({ key, version }: typeof REFRESH): boolean {
  return Number(settings().get(key)) >= version
}

function markDone({ key, version }: typeof REFRESH): void {
  settings().set(key, version)
}

/** Call it before the first sync, and what it returns after that sync. */
export function markAccountsForThreadBuildRefresh(): (() => Promise<void>) | null {
  if (isDone(REFRESH)) return null
  const label = `[ThreadBuilder] Thread build refresh v${REFRESH.version}`
  const { local = [], synced = [] } = Object.groupBy(findAll(), ({ isLocal }) =>
    isLocal ? 'local' : 'synced',
  )
  for (const { id } of synced) markAccountHasNewMails(id)
  if (synced.length > 0)
    console.info(`${label}: ${synced.length} account(s) get one build after the next sync`)
  // No sync ever builds the Local Folders.
  return async () => {
    let allBuilt = true
    for (const { id } of local) {
      await buildThreadsForAccount(id).catch(error => {
        console.error(`${label} failed for local account ${id}, retried on the next launch:`, error)
        allBuilt = false
      })
    }
    if (allBuilt) markDone(REFRESH)
  }
}

/** A database without mails gets correct threads from its first sync, and counts as rebuilt. */
export function shouldRunStartupThreadRebuild(): boolean {
  if (isDone(REBUILD)) return false
  if (db.prepare('SELECT 1 FROM mails LIMIT 1').get()) return true
  markDone(REBUILD)
  return false
}

/** Does nothing during a sync or another rebuild; it is then due again at the next start. */
export async function runStartupThreadMaintenance(onProgress: ProgressHook): Promise<void> {
  if (!status.isRunning && !isEmailSyncActive()) await rebuildAllThreads(onProgress)
}

export function startFullThreadRebuild(): ThreadRebuildStart {
  if (status.isRunning) return { started: false, reason: 'already-running' }
  void rebuildAllThreads()
  return { started: true }
}

export function getThreadRebuildStatus(): ThreadRebuildStatus {
  return structuredClone(status)
}

/**
 * Never rejects: what fails is listed in the status, and the rest goes on. No account waits for the server or the sync
 * of another one.
 */
async function rebuildAllThreads(onProgress?: ProgressHook): Promise<void> {
  const report = (change: Partial<ThreadRebuildStatus>) => {
    Object.assign(status, change)
    broadcast('thread-rebuild-progress', getThreadRebuildStatus())
    guarded('[ThreadRebuild] Showing the progress failed:', () => onProgress?.(getThreadRebuildStatus()))
  }
  const step = async (name: string, work: () => unknown) => {
    try {
      await work()
    } catch (error) {
      console.error(`[ThreadRebuild] ${name} failed:`, error)
      status.errors.push(`${name}: ${errorMessage(error)}`)
    }
  }

  const references = new Map<number, { done: number; total: number }>()
  const repair = (id: number) =>
    repairMissingReferences(id, (done, total) => {
      references.set(id, { done, total })
      const all = [...references.values()]
      report({
        referencesProcessed: all.reduce((sum, own) => sum + own.done, 0),
        referencesTotal: all.reduce((sum, own) => sum + own.total, 0),
      })
    })
  const rebuild = async (id: number) => {
    await step('References repair', () => repair(id))
    await waitForSyncToEnd(id)
    if (isShuttingDown()) throw new Error('The app is closing')
    report({ phase: 'threads' })
    await step(`Account ${id}`, () => buildThreadsForAccount(id))
    report({ processedAccounts: status.processedAccounts + 1 })
    broadcast('refresh-all-mail-data-from-db')
  }

  status = idleStatus()
  report({ isRunning: true, phase: 'references' })
  await step('Rebuild', async () => {
    const accounts = findAll()
    report({ totalAccounts: accounts.length })
    await Promise.all(accounts.map(({ id }) => rebuild(id)))
    await step('Cleanup', deleteEmptyThreads)
    if (status.errors.length === 0) markDone(REBUILD)
  })
  broadcast('refresh-all-mail-data-from-db')
  const { processedAccounts, totalAccounts, errors } = status
  console.info(
    `[ThreadRebuild] Completed: ${processedAccounts}/${totalAccounts} accounts, ${errors.length} error(s)`,
  )
  report({ isRunning: false, phase: 'threads' })
}

/** With what hangs off threads that are gone. */
async function deleteEmptyThreads(): Promise<void> {
  const dependents = ['thread_messages', 'thread_events']
  const left = await dbAsync.all<{ id: string }>(
    [
      `SELECT thread_id AS id FROM threads WHERE ${IS_EMPTY}`,
      ...dependents.map(table => `SELECT thread_id FROM ${table} WHERE ${isLostIn(table)}`),
    ].join(' UNION '),
  )
  const among = 'thread_id IN (SELECT value FROM json_each(?))'
  const deletes = [
    `DELETE FROM threads WHERE ${among} AND ${IS_EMPTY}`,
    ...dependents.map(table => `DELETE FROM ${table} WHERE ${among} AND ${isLostIn(table)}`),
  ]
  await writeInBackground(left, portion => {
    const params = [JSON.stringify(portion.map(({ id }) => id))]
    return dbAsync.batch(deletes.map(sql => ({ sql, params })))
  })
}

async function waitForSyncToEnd(accountId: number): Promise<void> {
  const deadline = performance.now() + SYNC_WAIT_LIMIT_MS
  while (isEmailSyncActive(accountId) && performance.now() < deadline) await sleep(SYNC_LOOK_EVERY_MS)
}
