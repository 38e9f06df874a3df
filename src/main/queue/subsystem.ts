import { db } from '#main/database/sqliteDatabase.ts'
import type { Subsystem } from '#main/runtime/requests.ts'
import type { QueueItem, QueueRequests } from './channels.ts'
import { discardAction, retryAction } from './endings/retryAndDiscard.ts'
import { getQueueCounts } from './OfflineQueueDAO.ts'
import { readActions } from './queueRows.ts'
import { processQueue } from './run/processQueue.ts'
import { setUserFlagWriteQueueRunner } from './UserFlagWrites.ts'

export const queueSubsystem: Subsystem<QueueRequests> = {
  requests: {
    'offline-queue:status': () => ({
      ...getQueueCounts(),
      items: readActions(db, `status <> 'processing'`) as QueueItem[],
    }),
    'offline-queue:retry': (_event, id) => retryAction(id),
    'offline-queue:discard': (_event, id) => discardAction(id),
  },
  join: () => setUserFlagWriteQueueRunner(processQueue),
}
