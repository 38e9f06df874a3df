import { onScopeDispose } from 'vue'

/** Work that takes long may take up this share of the time at most, so that a burst of calls leaves room for clicks. */
const LARGEST_SHARE = 1 / 10
const LONGEST_GAP_MS = 1500

/** Runs the work at once, and for all further calls before the gap behind it is over once more at the gap's end. */
export function paced(work: () => unknown, gapMs: number): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isResting = false
  let isDue = false
  let isOver = false
  async function run(): Promise<void> {
    isDue = isResting
    if (isDue) return
    isResting = true
    const began = performance.now()
    try {
      await work()
    } finally {
      const tookMs = performance.now() - began
      const restMs = Math.max(gapMs, Math.min(tookMs / LARGEST_SHARE, LONGEST_GAP_MS))
      if (!isOver) timer = setTimeout(rested, restMs)
    }
  }
  function rested(): void {
    isResting = false
    if (isDue) void run()
  }
  onScopeDispose(() => {
    isOver = true
    clearTimeout(timer)
  })
  return () => void run()
}
