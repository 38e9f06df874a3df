import { type ComputedRef, computed, onMounted, onScopeDispose, type Ref, reactive } from 'vue'

/** Drawn beyond each edge, so that scrolling shows no gap. */
const OVERSCAN = 5

/**
 * Which of many equally high rows are in sight of a scrolling element. The probe is an
 * element as high as a row, so that the style sheet alone decides that height.
 */
export function useVirtualRows(
  scroller: Readonly<Ref<HTMLElement | null>>,
  probe: Readonly<Ref<HTMLElement | null>>,
  count: () => number,
) {
  const box = reactive({ top: 0, height: 0, rowHeight: 72 })

  function measure(): void {
    // Behind the lock screen nothing has a size.
    if (!probe.value?.offsetHeight) return
    const { scrollTop, clientHeight } = scroller.value!
    Object.assign(box, { top: scrollTop, height: clientHeight, rowHeight: probe.value.offsetHeight })
  }

  const observer = new ResizeObserver(measure)
  onMounted(() => {
    observer.observe(scroller.value!)
    observer.observe(probe.value!)
  })
  onScopeDispose(() => observer.disconnect())

  const rowsInSight = computed(() => Math.ceil(box.height / box.rowHeight))
  const firstInSight = computed(() => Math.floor(box.top / box.rowHeight))
  const start = computed(() =>
    Math.max(Math.min(firstInSight.value, count() - rowsInSight.value) - OVERSCAN, 0),
  )
  const end = computed(() => Math.min(firstInSight.value + rowsInSight.value + OVERSCAN, count()))

  function scrollTo(top: number): void {
    scroller.value!.scrollTop = top
    measure()
  }

  /** Scrolls no further than it takes. */
  function reveal(at: number): void {
    const { scrollTop, clientHeight } = scroller.value!
    const top = at * box.rowHeight
    scrollTo(Math.min(Math.max(scrollTop, top + box.rowHeight - clientHeight), top))
  }

  return { box, start, end, rowsInSight, measure, scrollTo, reveal }
}

/**
 * A `key` for each drawn row, by which a row that comes into sight takes over the elements of one that
 * has left. Making them again in every frame leaves so much garbage that collecting it stops the page.
 * The row of the keyboard hands on nothing: a screen reader speaks only when it gets to another element.
 */
export function useRowSlots(
  rowKeys: () => string[],
  cursorKey: Readonly<Ref<string | null>>,
): ComputedRef<ReadonlyMap<string, number>> {
  let slotsMade = 0
  let lastCursorKey: string | null = null
  return computed((before: ReadonlyMap<string, number> = new Map()) => {
    const keys = rowKeys()
    const free = [...before].flatMap(([key, slot]) =>
      keys.includes(key) || key === lastCursorKey ? [] : slot,
    )
    lastCursorKey = cursorKey.value
    return new Map(keys.map(key => [key, before.get(key) ?? free.shift() ?? slotsMade++]))
  })
}
