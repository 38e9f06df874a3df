import { onScopeDispose, type Ref, readonly, ref, type ShallowRef, shallowRef, watch } from 'vue'
import type { EventName } from '#bridge/channels.ts'

interface Query<T> {
  /** The latest answer; it stays while a newer one is on its way, and after a failure. */
  data: ShallowRef<T>
  /** What the latest load threw; null after one that succeeded. */
  error: Readonly<Ref<unknown>>
  isLoading: Readonly<Ref<boolean>>
  /** Never rejects. */
  reload(): Promise<void>
}

export interface QueryOptions {
  /** Events of the main process after which the answer is asked for again. */
  staleOn?: readonly EventName[]
}

/**
 * Loads data for as long as the calling component or scope lives: at once, whenever a reactive
 * value changes that `load` reads before its first `await`, and after each of the events.
 * An answer is dropped when a later load has begun.
 */
export function useQuery<T>(load: () => Promise<T>, options: QueryOptions & { initial: NoInfer<T> }): Query<T>
export function useQuery<T>(load: () => Promise<T>, options?: QueryOptions): Query<T | undefined>
export function useQuery<T>(
  load: () => Promise<T>,
  { staleOn = [], initial }: QueryOptions & { initial?: T } = {},
): Query<T | undefined> {
  const data = shallowRef(initial) as ShallowRef<T | undefined>
  const error = shallowRef<unknown>(null)
  const isLoading = ref(true)
  let latest: Promise<T> | null = null

  async function take(answer: Promise<T>): Promise<void> {
    latest = answer
    isLoading.value = true
    const [outcome] = await Promise.allSettled([answer])
    if (latest !== answer) return
    isLoading.value = false
    error.value = outcome.status === 'rejected' ? outcome.reason : null
    if (outcome.status === 'fulfilled') data.value = outcome.value
    else console.error('A query failed:', outcome.reason)
  }

  const ask = async () => load()
  const reload = () => take(ask())
  watch(ask, answer => void take(answer), { immediate: true })
  for (const event of staleOn) onScopeDispose(window.channelAPI.on(event, () => void reload()))
  onScopeDispose(() => {
    latest = null
  })
  return { data, error, isLoading: readonly(isLoading), reload }
}
