import { onScopeDispose } from 'vue'

/** Runs the work at once, and for all further calls within the gap once more at its end. */
export function paced(work: () => void, gapMs: number): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDue = false
  const run = () => {
    isDue = timer !== undefined
    if (isDue) return
    timer = setTimeout(() => {
      timer = undefined
      if (isDue) run()
    }, gapMs)
    work()
  }
  onScopeDispose(() => clearTimeout(timer))
  return run
}
