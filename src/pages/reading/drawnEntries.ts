import { computed, onMounted, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import type { Entry } from './conversation.ts'

/** Drawn beyond each edge, so that scrolling shows no gap. */
const PIXELS_AHEAD = 600
const DRAWN_AT_FIRST = 40
/** About as high as they are drawn, for those that are not. */
const MAIL_HEIGHT = 53
const EVENT_HEIGHT = 28

/** One entry, or the gap that stands for several ones from `at` on. */
interface Piece {
  key: string
  at: number
  count: number
  entry?: Entry
  height: number
}

/**
 * Of a long list only the entries near the visible part are drawn, and those that `stays` names: an open message must
 * not be loaded again whenever it comes into sight. The children of `list` are to be the pieces.
 */
export function useDrawnEntries(
  scroller: Readonly<Ref<HTMLElement | null>>,
  list: Readonly<Ref<HTMLElement | null>>,
  entries: () => readonly Entry[],
  { stays, first }: { stays: (entry: Entry) => boolean; first: Entry | undefined },
) {
  const middle = first ? entries().indexOf(first) : 0
  const near = shallowRef({ from: middle - DRAWN_AT_FIRST / 2, to: middle + DRAWN_AT_FIRST / 2 })

  /** Asked once for all, since scrolling draws the pieces again and again. */
  const isKept = computed(() => entries().map(stays))
  const pieces = computed(() => {
    const drawn: Piece[] = []
    const { from, to } = near.value
    const kept = isKept.value
    entries().forEach((entry, at) => {
      const height = entry.mail ? MAIL_HEIGHT : EVENT_HEIGHT
      const last = drawn.at(-1)
      if ((at >= from && at < to) || kept[at]) {
        drawn.push({ key: entry.key, at, count: 1, entry, height })
      } else if (!last || last.entry) {
        drawn.push({ key: `before ${entry.key}`, at, count: 1, height })
      } else {
        last.count++
        last.height += height
      }
    })
    return drawn
  })

  function placesWithin(pixels: number): { from: number; to: number } {
    const view = scroller.value!.getBoundingClientRect()
    const places = pieces.value.flatMap(({ at, count }, index) => {
      const { top, height } = list.value!.children[index]!.getBoundingClientRect()
      const [start, end] = [view.top - pixels - top, view.bottom + pixels - top]
      if (end < 0 || start > height) return []
      const each = Math.max(height / count, 1)
      return [at + Math.floor(Math.max(start, 0) / each), at + Math.ceil(Math.min(end, height) / each)]
    })
    return { from: Math.min(...places), to: Math.max(...places) }
  }

  /** To be called after scrolling. */
  function measure(): void {
    // Behind the lock screen nothing has a size.
    if (!scroller.value?.clientHeight || pieces.value.length === 0) return
    const { from, to } = placesWithin(PIXELS_AHEAD / 2)
    if (from < near.value.from || to > near.value.to) near.value = placesWithin(PIXELS_AHEAD)
  }

  /** Entries that come or go above the drawn ones leave those drawn. */
  watch(entries, (now, before) => {
    const first = Math.max(near.value.from, 0)
    const place = now.findIndex(({ key }) => key === before[first]?.key)
    const shift = place < 0 ? 0 : place - first
    if (shift !== 0) near.value = { from: near.value.from + shift, to: near.value.to + shift }
  })

  // Not at once: what is drawn then would have another size in the same round.
  const observer = new ResizeObserver(() => requestAnimationFrame(measure))
  onMounted(() => {
    observer.observe(scroller.value!)
    observer.observe(list.value!)
  })
  onScopeDispose(() => observer.disconnect())

  return { pieces, measure }
}
