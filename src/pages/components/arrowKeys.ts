const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }
const TYPING_PAUSE_MS = 500

let typed = ''
let typedAt = 0

/**
 * Moves the focus inside a list that is one stop of the Tab key: arrows, Home, End and
 * typing the beginning of a name. For the `keydown` of the element around the items.
 */
export function moveInside(event: KeyboardEvent, itemSelector: string): void {
  const list = event.currentTarget as HTMLElement
  const items = [...list.querySelectorAll<HTMLElement>(itemSelector)]
  const at = items.indexOf(document.activeElement as HTMLElement)
  if (event.key === 'Tab') return leave(list, items)
  const target = items[targetOf(event, items, at)]
  if (!target) return
  event.preventDefault()
  target.focus()
}

/** The arrows may have left the item that Tab stops at; the key must still lead out of the list. */
function leave(list: HTMLElement, items: HTMLElement[]): void {
  const stops = items.filter(item => item.tabIndex === 0)
  for (const item of stops) item.tabIndex = -1
  const restore = () => {
    for (const item of stops) item.tabIndex = 0
  }
  list.addEventListener('focusout', restore, { once: true })
}

function targetOf(event: KeyboardEvent, items: HTMLElement[], at: number): number {
  if (event.ctrlKey || event.metaKey || event.altKey) return -1
  if (event.key === 'Home') return 0
  if (event.key === 'End') return items.length - 1
  const step = STEPS[event.key]
  if (step) return (at + step + items.length) % items.length
  if (event.key.length !== 1 || event.key === ' ') return -1

  typed = event.timeStamp - typedAt < TYPING_PAUSE_MS ? typed + event.key : event.key
  typedAt = event.timeStamp
  // The same letter again goes on to the next name that begins with it.
  const from = typed.length === 1 ? at + 1 : at
  const order = [...items.keys()].map(i => (i + Math.max(from, 0)) % items.length)
  return order.find(i => items[i]!.textContent.trim().toLowerCase().startsWith(typed.toLowerCase())) ?? -1
}
