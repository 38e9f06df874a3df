/*
 * Gathers everything still waiting to leave the app into shared reactive values, with one total
 * for the outbox. followWaitingWork sets up a query for each source, and a watcher copies each
 * loaded result into its shallow ref, which waitingCount then adds up. The refs hold empty or zero
 * values until a first answer arrives, so readers need no null check. Each result replaces the
 * ref's whole value, because a shallow ref does not notice a change made inside it.
 */
import { computed, type Ref, shallowRef, watch } from 'vue'
import type { EventName } from '#bridge/channels.ts'
import type { QueueCounts, QueueItem } from '#main/queue/channels.ts'
import type { OutboxItem } from '#main/sending/channels.ts'
import { useQuery } from '#pages/composables/useQuery.ts'

/**
 * Serves as the starting value of both the shared ref and the query, so the shapes agree before
 * anything has loaded.
 */
const NOTHING: QueueCounts & { items: QueueItem[] } = { pendingCount: 0, failedCount: 0, items: [] }

export const queueStatus = shallowRef(NOTHING)
export const unsentMails = shallowRef<readonly OutboxItem[]>([])
const owedCopyCount = shallowRef(0)
export const owedDraftCount = shallowRef(0)

/** Their servers do not answer. */
export const silentAccounts = shallowRef<ReadonlySet<number>>(new Set())

/** Everything that the outbox lists. */
export const waitingCount = computed(
  () =>
    queueStatus.value.pendingCount +
    queueStatus.value.failedCount +
    unsentMails.value.length +
    owedCopyCount.value +
    owedDraftCount.value,
)

/** Keeps the outbox's lists as the main process has them, for as long as the main window lives. */
export function followWaitingWork(): void {
  // A 'offline-queue:changed' event makes the answer stale. The counts come ready-made from the
  // main process, beside the items.
  const { data } = useQuery(() => window.channelAPI.invoke('offline-queue:status'), {
    staleOn: ['offline-queue:changed'],
    initial: NOTHING,
  })
  watch(data, ({ items, pendingCount, failedCount }) => {
    // A discarded delete is nothing to wait for.
    const shown = items.filter(({ action_type, status }) => action_type !== 'undelete' || status === 'failed')
    // Hidden items are taken out of pendingCount, so that the number agrees with the list: 3
    // pending items, one of them an undelete, give 3 - (3 - 2) = 2. A failed undelete stays in the
    // list, so failedCount needs no correction.
    queueStatus.value = {
      items: shown,
      pendingCount: pendingCount - (items.length - shown.length),
      failedCount,
    }
  })

  const { invoke } = window.channelAPI
  const statuses = useQuery(() => invoke('live-sync:get-connection-statuses'), {
    staleOn: ['live-sync:connection-status'],
    initial: [],
  })
  watch(statuses.data, loaded => {
    // An error that has a sign-in cause is left out here: the account's server did answer, and
    // signing in is the cure.
    const silent = loaded.filter(({ status, signInCause }) => status === 'error' && !signInCause)
    silentAccounts.value = new Set(silent.map(({ accountId }) => accountId))
  })
  // Ties one count to one query. The watcher writes to the ref it was given, so a further count
  // needs just a ref, its events and a loader that resolves to a plain number.
  const follow = (count: Ref<number>, staleOn: EventName[], load: () => Promise<number>) =>
    watch(useQuery(load, { staleOn, initial: 0 }).data, loaded => (count.value = loaded))
  const mails = useQuery(() => invoke('outbox:list'), { staleOn: ['outbox:changed'], initial: [] })
  watch(mails.data, loaded => (unsentMails.value = loaded))
  // This channel answers with an object, so its number is unwrapped before follow sees it.
  follow(owedCopyCount, ['sent-sync:changed'], () =>
    invoke('sent-sync:unsynced-count').then(({ unsyncedCount }) => unsyncedCount),
  )
  // A mail in the outbox counts, and its draft does not.
  follow(owedDraftCount, ['draft-sync:changed', 'outbox:changed'], () => invoke('draft-sync:unsynced-count'))
}
