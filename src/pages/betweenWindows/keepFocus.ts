const STARTS_WITHIN_MS = 5_000

/** While one starts, a key can be lost in the moment in which the focus is away. */
export let framesStarted: Promise<unknown> = Promise.resolve()

/**
 * For a frame that starts in a process of its own. The browser then gives the focus to the page, and takes it away from
 * a frame that has got it only a moment before, such as that of the text to write. So that one gets it again.
 */
export function keepFocusDuringStart(frame: HTMLIFrameElement): void {
  const signal = AbortSignal.timeout(STARTS_WITHIN_MS)
  let focused: Element | null = null
  const note = () => (focused = document.activeElement)
  const giveBack = () => document.activeElement === document.body && (focused as HTMLElement | null)?.focus()
  addEventListener('blur', note, { signal })
  addEventListener('focusin', note, { signal })
  // A click beside everything takes it away as well.
  addEventListener('pointerdown', () => (focused = null), { signal, capture: true })
  // Not at once: the browser is still telling everybody. But a key may come first.
  addEventListener('focus', () => setTimeout(giveBack), { signal })
  addEventListener('keydown', giveBack, { signal, capture: true })

  const started = new Promise<void>(resolve => {
    frame.addEventListener('load', () => setTimeout(resolve), { once: true })
    signal.addEventListener('abort', () => resolve())
  })
  framesStarted = Promise.all([framesStarted, started])
}
