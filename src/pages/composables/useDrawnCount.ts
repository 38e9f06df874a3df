import { type Ref, ref, watch } from 'vue'
import { turn } from './turns.ts'

/** How many of a long list to draw once it is shown: a few at once, and more with each turn, so that keys and clicks get in between. */
export function useDrawnCount(isShown: () => boolean, length: () => number, atOnce: number): Ref<number> {
  const count = ref(0)
  watch(isShown, async () => {
    count.value = atOnce
    while (isShown() && count.value < length()) {
      await turn()
      count.value += atOnce
    }
    // Of whatever it may get later.
    if (isShown()) count.value = Number.POSITIVE_INFINITY
  })
  return count
}
