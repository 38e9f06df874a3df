/**
 * Many people double-click on everything, some of them slowly. A quick second click on a button never counts, which would
 * answer a mail twice. A slow one may be meant, as on "Delete" in a list; but it opens nothing once more, shuts nothing that
 * the first has opened, and presses nothing in a window that came between the two, nor a button behind a dialog or notice
 * that the first has closed. A third click is meant.
 */

const QUICK_MS = 300
export const SLOW_MS = 1_000
/** How far a hand moves the mouse between the two, in pixels. */
const STILL = 8
/** From here on, it is on its way to something else. */
export const AIMED_FROM = 20

/** A click on one of their buttons may close them. */
const ABOVE = 'dialog *, .toast *'

let latest = { button: null as Element | null, at: 0, x: 0, y: 0, opensWindow: false }

/** A button of another window was clicked. If that opened this window, or closed its own, the second click lands here. */
let awaitsSecondClickUntil = 0
/** Where the mouse was when it came to this window. */
let start: MouseEvent | undefined
const clicks = new BroadcastChannel('clicks')

/** Each click counts on a button with `data-step`, which moves something a step. */
export function ignoreSecondClicks(): void {
  window.addEventListener('pointermove', moved, true)
  clicks.onmessage = ({ data }: MessageEvent<number>) => {
    awaitsSecondClickUntil = data
    start = undefined
  }
  // The mouse button takes the focus as soon as it is down.
  window.addEventListener('mousedown', takeFromElsewhere, true)
  window.addEventListener('click', takeFromElsewhere, true)
  window.addEventListener('click', take, true)
}

function moved(event: MouseEvent): void {
  start ??= event
  const isAimed = Math.hypot(event.clientX - latest.x, event.clientY - latest.y) > AIMED_FROM
  // The next click is meant, also in another window. This one may be gone by then, and can't say so.
  if (isAimed && event.timeStamp - latest.at < SLOW_MS) clicks.postMessage(0)
}

/** It would send an empty mail, or open another one. Whoever has moved the mouse to a button means it. */
function takeFromElsewhere(event: MouseEvent): void {
  const isAimed =
    start && Math.hypot(event.screenX - start.screenX, event.screenY - start.screenY) > AIMED_FROM
  const isField = (event.target as Element).matches('input, textarea')
  const isLate = wallTime(event.timeStamp) >= awaitsSecondClickUntil
  if (isAimed || isField || isLate || event.detail === 0) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

function take(event: PointerEvent): void {
  const button = buttonOf(event)
  const before = latest
  const isQuick = event.detail === 2 && event.timeStamp - before.at < QUICK_MS
  const isSecond = event.detail > 0 && (isSecondOnButton(event) || isInPlaceOfButton(event))
  const isBehind = before.button?.matches(ABOVE) && !button?.matches(ABOVE)
  const isUnmeant = isSecond && (before.opensWindow || before.button?.ariaExpanded || isBehind)
  latest = { button, at: event.timeStamp, x: event.clientX, y: event.clientY, opensWindow: false }
  // A button that was pressed by a key has no second click.
  if (button && event.detail > 0) {
    // A finger has no way that tells what it is aimed at, but it taps twice quickly.
    const withinMs = event.pointerType === 'touch' ? QUICK_MS : SLOW_MS
    clicks.postMessage(wallTime(event.timeStamp) + withinMs)
  }
  if (!button || !(isQuick || isUnmeant)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  latest.button = null
  // The click has brought this window to the front again.
  if (before.opensWindow) void window.windowAPI.raiseWindow('writing')
}

const buttonOf = ({ target }: Event) =>
  (target as Element).closest('button:not([data-application-menu], [data-step])')

/** Also while the mouse button is still down. */
export function isSecondOnButton(event: MouseEvent): boolean {
  const button = buttonOf(event)
  return button !== null && button === latest.button && event.timeStamp - latest.at < SLOW_MS
}

/** The first click may have put another button in its place, as in the head of the next mail. */
const isInPlaceOfButton = ({ timeStamp, clientX, clientY }: MouseEvent): boolean =>
  latest.button?.isConnected === false &&
  timeStamp - latest.at < SLOW_MS &&
  Math.hypot(clientX - latest.x, clientY - latest.y) < STILL

/** For whoever opens a window to write in: when the click was that asked for it, for `expectSecondClickOf` there. */
export function openingClick(): number {
  latest.opensWindow = true
  return wallTime(latest.at)
}

export function expectSecondClickOf(clickedAt: number): void {
  awaitsSecondClickUntil = clickedAt + SLOW_MS
}

/** Windows that were loaded at different times agree on no other clock. */
const wallTime = (timeStamp: number): number => Date.now() - performance.now() + timeStamp
