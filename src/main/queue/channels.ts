import type { ActionType, QueuedAction } from '#main/localCopy/queue/actionTypes.ts'

/** Actions that are being sent right now are in neither count. */
export interface QueueCounts {
  pendingCount: number
  failedCount: number
}

export interface QueueItem extends QueuedAction {
  action_type: ActionType
  status: 'pending' | 'failed'
}

/** `busy`: the action is being sent or checked right now; the user may ask again. */
export type QueueAnswer = { ok: true } | { ok: false; busy?: true }

export interface QueueRequests {
  /** With the first of the items: those that failed, then the oldest. */
  'offline-queue:status': () => QueueCounts & { items: QueueItem[] }
  'offline-queue:retry': (id: number) => QueueAnswer
  /** Every failed action that can still run. */
  'offline-queue:retry-all': () => QueueAnswer
  'offline-queue:discard': (id: number) => QueueAnswer
  /**
   * For mails that stay after all: a move that the server refused for now is not tried again. Returns those for which
   * nobody knows, as a try is still being sent.
   */
  'offline-queue:withdraw-moves': (pids: number[]) => number[]
}

export interface QueueEvents {
  'offline-queue:changed': (counts: QueueCounts) => void
}
