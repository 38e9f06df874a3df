import { computed, shallowRef, watch } from 'vue'
import type { QueueCounts, QueueItem } from '#main/queue/channels.ts'
import { useQuery } from '#pages/composables/useQuery.ts'

const NOTHING: QueueCounts & { items: QueueItem[] } = { pendingCount: 0, failedCount: 0, items: [] }

export const queueStatus = shallowRef(NOTHING)

/** Everything that the outbox lists. */
export const waitingCount = computed(() => queueStatus.value.pendingCount + queueStatus.value.failedCount)

/** Keeps the outbox's lists as the main process has them, for as long as the main window lives. */
export function followWaitingWork(): void {
  const { data } = useQuery(() => window.channelAPI.invoke('offline-queue:status'), {
    staleOn: ['offline-queue:changed'],
    initial: NOTHING,
  })
  watch(data, status => (queueStatus.value = status))
}
