import { onScopeDispose, ref } from 'vue'

const SECOND = 1_000

/** Whole seconds down to 0, by the clock: they are right again after the computer has slept. */
export function useCountdown() {
  const seconds = ref(0)
  let end = 0
  let timer: ReturnType<typeof setInterval> | undefined

  function tick(): void {
    seconds.value = Math.max(Math.ceil((end - Date.now()) / SECOND), 0)
    if (seconds.value === 0) clearInterval(timer)
  }

  function start(ms: number): void {
    clearInterval(timer)
    end = Date.now() + ms
    timer = setInterval(tick, SECOND / 4)
    tick()
  }

  onScopeDispose(() => clearInterval(timer))
  return { seconds, start }
}
