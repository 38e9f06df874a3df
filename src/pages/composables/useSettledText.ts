import { onWatcherCleanup, type Ref, ref, watch } from 'vue'

const PAUSE_MS = 200

/** The trimmed text of a field, once its user has paused typing. */
export function useSettledText(typed: Ref<string>): Readonly<Ref<string>> {
  const settled = ref(typed.value.trim())
  watch(typed, text => {
    const timer = setTimeout(() => {
      settled.value = text.trim()
    }, PAUSE_MS)
    onWatcherCleanup(() => clearTimeout(timer))
  })
  return settled
}
