/** The element that had the focus last, and what it stands in, from the inside out. Behind a dialog, also what was there. */
let path: HTMLElement[] = []
let behindDialog: HTMLElement[] = []

/** What the user moves in with keys. */
const AREA = '[tabindex="0"]:not(button, [role=separator])'
const CONTROL = 'button:enabled:not([tabindex="-1"], [role=tab]), input:enabled, select, textarea, summary'
/** What takes letters. */
const FIELD = 'input:not([type=checkbox], [type=radio]), select, textarea'
const wasInField = () => path[0]?.isConnected === false && path[0].matches(FIELD)

/** A key that comes sooner after a letter belongs to the same words. */
const TYPING_PAUSE_MS = 1000
let typedAt = -TYPING_PAUSE_MS
let typedInto: Element | null = null

/** Many people type without looking: where a field is gone, or never was, their blanks and Enter press no button. */
function ignoreTypingOn(event: KeyboardEvent): void {
  const { key, timeStamp } = event
  const target = event.target as Element
  const isPress = (key === ' ' || key === 'Enter') && target.matches('.button')
  const goesOn =
    timeStamp - typedAt < TYPING_PAUSE_MS && (typedInto === target || typedInto?.isConnected === false)
  if (isPress && goesOn) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  if (key === 'Enter') typedAt = -TYPING_PAUSE_MS
  if (key.length > 1 || event.ctrlKey || event.metaKey || (isPress && !goesOn)) return
  typedAt = timeStamp
  typedInto = target
}

/** The focus falls out of the page when the element that has it is removed, such as a button that goes with its use. */
export function keepFocusInPage(): void {
  window.addEventListener('keydown', ignoreTypingOn, true)
  document.addEventListener('focusin', ({ target }) => {
    const dialog = (target as Element).closest('dialog')
    if (!dialog) behindDialog = []
    else if (!path.includes(dialog)) behindDialog = path
    path = []
    for (let at = target as HTMLElement | null; at && at !== document.body; at = at.parentElement)
      path.push(at)
    path.push(...behindDialog)
  })
  new MutationObserver(() => {
    if (path[0]?.isConnected === false && !returnLostFocus()) path = []
  }).observe(document, { childList: true, subtree: true })
}

/** Gives it to what the user moves in around that element, or to what is next to its place; false when nothing is left there. */
export function returnLostFocus(): boolean {
  // The frame that had it may have it again.
  if (document.activeElement !== document.body) return true
  const around = path.filter(element => element.isConnected)
  // The rest of a password could be read in another field.
  const mayTakeIt = (one: HTMLElement) => one.checkVisibility() && !(wasInField() && one.matches(FIELD))
  const inside = (selector: string) => (element: HTMLElement) =>
    [...element.querySelectorAll<HTMLElement>(selector)].find(mayTakeIt)
  for (const place of [
    around.find(element => element.matches(AREA) && element.checkVisibility()),
    ...around.map(element => inside(AREA)(element) ?? inside(CONTROL)(element)),
  ]) {
    place?.focus({ preventScroll: true })
    if (document.activeElement !== document.body) return true
  }
  return false
}

/** The browser tells a screen reader only where the focus is after this time. */
const TOLD_AFTER_MS = 100

/**
 * Gives the focus to the area first, and then to the element in it: a screen reader passes over the first focus outside of a
 * mail's text, and is silent about a question whose button has the focus at once. A key that comes before is the element's.
 */
export function focusThrough(area: HTMLElement, element: HTMLElement): void {
  area.focus()
  if (document.activeElement !== area) return element.focus()
  const goOn = (event?: KeyboardEvent) => {
    area.removeEventListener('keydown', goOn, true)
    if (document.activeElement !== area) return
    element.focus()
    event?.stopPropagation()
    if (event) passOn(event)
  }
  area.addEventListener('keydown', goOn, true)
  setTimeout(goOn, TOLD_AFTER_MS)
}

/** To the element that has the focus by now. What it scrolls, the browser finds by itself. */
export function passOn(event: KeyboardEvent): void {
  if (!document.activeElement!.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
}
