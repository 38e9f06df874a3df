import assert from 'node:assert/strict'
import { mock } from 'node:test'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { processQueue } from '#main/queue/run/processQueue.ts'
import { createTag } from '#main/tags/catalogue/tagEditing.ts'
import { TAGGED_MAILS_SQL } from '#main/tags/tagAssignments.ts'
import { until } from './syncedAccount.ts'

/** Returns its id. */
export function newTag(name: string): number {
  const created = createTag(name, '#AABBCC')
  assert.ok(created.success)
  return created.tag.id
}

/** The names of the tags that a stored mail shows. */
export function tagsOf(pid: number): string[] {
  const names = `SELECT t.name FROM ${TAGGED_MAILS_SQL} JOIN tags t ON t.id = tmd.tag_id WHERE m.pid = ? ORDER BY t.name`
  return db.prepare<[number], string>(names).pluck().all(pid)
}

/** Runs the work while the app takes the network for gone. */
export async function whileOffline<T>(work: () => Promise<T>): Promise<T> {
  const offline = mock.getter(networkMonitor, 'isOnline', () => false)
  try {
    return await work()
  } finally {
    offline.mock.restore()
  }
}

/** Runs the offline queue until nothing in it waits for its turn. */
export async function drainQueue(): Promise<void> {
  await until(async () => {
    await processQueue()
    return !db.prepare(`SELECT 1 FROM pending_actions WHERE status <> 'failed'`).get()
  })
}
