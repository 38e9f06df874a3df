import { onScopeDispose, ref } from 'vue'

const SECOND = 1_000

/** Whole seconds down to 0. Like the pause that they show, they take no notice of how the clock is set. */
export function useCountdown() {
  const seconds = ref(0)
  let end = 0
  let timer: ReturnType<typeof setInterval> | undefined

  function tick(): void {
    seconds.value = Math.max(Math.ceil((end - performance.now()) / SECOND), 0)
    if (seconds.value === 0) clearInterval(timer)
  }

  function start(ms: number): void {
    clearInterval(timer)
    end = performance.now() + ms
    timer = setInterval(tick, SECOND / 4)
    tick()
  }

  onScopeDispose(() => clearInterval(timer))
  return { seconds, start }
}
