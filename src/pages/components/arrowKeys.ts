import { foldCase } from '#main/foundation/foldCase.ts'
import { createTypeAhead } from '#platform/shared/typeAhead.ts'

const STEPS: Record<string, number> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }
const findByName = createTypeAhead(foldCase)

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
  return findByName(event, at, items.length, place => items[place]!.textContent.trim())
}
