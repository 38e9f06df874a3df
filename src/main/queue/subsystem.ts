/*
 * Maps the offline-queue requests to the functions that read, retry, discard or withdraw queued
 * actions. Joining the runtime also hands processQueue to the user-flag writes, which thus get
 * their runner by registration.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { getQueueCounts } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { setUserFlagWriteQueueRunner } from '#main/localCopy/queue/UserFlagWrites.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { QueueItem, QueueRequests } from './channels.ts'
import { discardAction, retryAction, retryAllActions } from './endings/retryAndDiscard.ts'
import { withdrawMoves } from './endings/withdrawMoves.ts'
import { processQueue } from './run/processQueue.ts'

/** The list changes with every action that is done, so a long one is never sent whole. */
const ITEMS_SHOWN = 500

function firstItems(): QueueItem[] {
  // In SQLite the comparison yields 1 or 0, so DESC puts failed actions first and the limit cuts
  // them last; id settles equal created_at values. The subquery's order only decides which rows
  // make the cut, not the order readActions returns them in.
  const first = `id IN (
    SELECT id FROM pending_actions WHERE status <> 'processing'
    ORDER BY status = 'failed' DESC, created_at, id LIMIT ${ITEMS_SHOWN})`
  return readActions(db, first) as QueueItem[]
}

export const queueSubsystem: Subsystem<QueueRequests> = {
  requests: {
    'offline-queue:status': () => ({
      ...getQueueCounts(),
      items: firstItems(),
    }),
    'offline-queue:retry': (_event, id) => retryAction(id),
    'offline-queue:retry-all': retryAllActions,
    'offline-queue:discard': (_event, id) => discardAction(id),
    'offline-queue:withdraw-moves': (_event, pids) => withdrawMoves(pids.map(Number)),
  },
  join: () => setUserFlagWriteQueueRunner(processQueue),
}
