import type { ComposePayload } from '#main/compose/channels.ts'
import type { KeyPress } from '#platform/types.ts'
import { isSecondOnButton, openingClick } from './doubleClicks.ts'
import { framesStarted } from './reading/frame/keepFocus.ts'

/**
 * A window for writing takes a moment to open. Whoever types on meanwhile would lose the first words, or press the
 * keys of the mail list with them. So the window that asked for it holds the keys until the new one is in front, and
 * that one holds its own until its fields are there. Then all of them are pressed again, in their order.
 *
 * While the windows change places, a key can go down in neither of them. It still comes up in the new one.
 */

const OPENS_WITHIN_MS = 30_000
const FOCUSED_WITHIN_MS = 2_000
const FOCUS_CHECK_MS = 10
const PAUSE_MS = 700
const ANSWERS_WITHIN_MS = 5_000
const ASKS_AGAIN_MS = 500

/** They only change other keys, or begin a letter that the next key ends. */
const NOT_ALONE = /^(Shift|Control|Alt|AltGraph|Meta|\w+Lock|Dead|Compose|Process|Unidentified)$/
/** Whoever presses these while no window comes has gone on in the list. */
const MOVES = /^(Arrow\w+|Page\w+|Home|End|Escape)$/

const delay = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

interface HeldKeys {
  keys: KeyPress[]
  /** The codes of those that were not let go there. */
  down: string[]
}

let lastCode = ''
/** The codes of the keys that went down in this window and have not come up in it. */
const down = new Set<string>()
/** What a window does with a key while another one opens. */
let holdForOther: (event: KeyboardEvent) => void = () => {}

window.addEventListener('keydown', ({ code }) => down.add(code), true)
window.addEventListener('keyup', comeUp, true)

/** For a frame's `keydown` and `keyup`, before anything else: its keys don't come by the window, unless it passes them on. */
export function takeFrameKey(event: KeyboardEvent): void {
  if (event.type === 'keyup') return comeUp(event)
  down.add(event.code)
  holdForOther(event)
  collect(event)
}

function comeUp(event: KeyboardEvent): void {
  if (!down.delete(event.code) && isCollecting) hold(event, unseen)
}

/** Takes the key from the page. */
function hold(event: KeyboardEvent, keys: KeyPress[]): void {
  const isPressed = event.isTrusted || event.target instanceof HTMLIFrameElement
  if (!isPressed || event.isComposing || NOT_ALONE.test(event.key)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  // The key that opened the window may still be held.
  if (event.repeat && event.code !== lastCode) return
  lastCode = event.code
  const { key, code, keyCode, ctrlKey, metaKey, shiftKey, altKey } = event
  const isLetter = [...key].length === 1
  // AltGr is Ctrl and Alt on some systems, and Alt alone types letters on a Mac.
  const isTyped =
    isLetter &&
    (event.getModifierState('AltGraph') || !(ctrlKey || metaKey || (altKey && /^[ -~]$/.test(key))))
  keys.push({
    type: 'keyDown',
    key,
    code,
    keyCode,
    text: key === 'Enter' ? '\r' : isTyped ? key : '',
    control: ctrlKey && !isTyped,
    meta: metaKey,
    shift: shiftKey,
    alt: altKey && !isTyped,
  })
}

// ── In the window where the user asks for another one to write in ──

/** Ends what goes on there, such as when the app is locked: then the keys are a password. */
export let releaseKeys = () => {}

export async function openComposeWindow(payload: ComposePayload): Promise<void> {
  // A draft may have to be fetched first.
  const { name, drop } = holdKeys({ mayWait: payload.type === 'editdraft' })
  let opens = false
  try {
    const clickedAt = openingClick()
    opens = await window.windowAPI.openComposeMailWindow({ ...payload, keysHeldAs: name, clickedAt })
  } finally {
    if (!opens) void drop()
  }
}

/** One in another process acts on a key before this window hears of it. What is around it scrolls as well. */
function leaveDistantFrame(): Element | null {
  const frame = document.activeElement
  if (!(frame instanceof HTMLIFrameElement) || frame.contentDocument) return null
  frame.blur()
  frame.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true })
  return frame
}

/** Such a frame passes on its keys a moment later. Those that it had got before it was left are for the other window, too. */
export let holdsKeysOf = (_frame: Element): boolean => false

/** The new window asks for the keys by their name. */
function holdKeys({ mayWait }: { mayWait: boolean }): { name: string; drop(): Promise<void> } {
  releaseKeys()
  const left = leaveDistantFrame()
  lastCode = ''
  const keys: KeyPress[] = []
  /** Those of the frame that was left. They were pressed before the others, whenever they come. */
  const first: KeyPress[] = []
  let isDropped = false
  const holding = new AbortController()
  const release = () => holding.abort()
  const listening = { capture: true, signal: holding.signal }
  const take = (event: KeyboardEvent) => {
    if (holding.signal.aborted) return
    const noneComes = isDropped || (mayWait && keys.length === 0)
    if (noneComes && MOVES.test(event.key)) release()
    else hold(event, event.target === left ? first : keys)
  }
  releaseKeys = release
  holdForOther = take
  holdsKeysOf = frame => frame === left && !holding.signal.aborted
  window.addEventListener('keydown', take, listening)
  window.addEventListener('blur', release, listening)
  window.addEventListener('pointerdown', event => isSecondOnButton(event) || release(), listening)

  /** Whoever types for a window that does not come must not do anything in the list. */
  async function drop(): Promise<void> {
    isDropped = true
    let before: number
    do {
      before = keys.length
      await delay(PAUSE_MS)
    } while (keys.length > before)
    release()
  }

  const name = crypto.randomUUID()
  const channel = new BroadcastChannel(name)
  channel.onmessage = async () => {
    // What was pressed before the other window came to the front may still be on its way to this one.
    const end = performance.now() + FOCUSED_WITHIN_MS
    while (document.hasFocus() && performance.now() < end) await delay(FOCUS_CHECK_MS)
    release()
    channel.postMessage({ keys: [...first, ...keys], down: [...down] } satisfies HeldKeys)
    down.clear()
    channel.close()
  }
  setTimeout(() => {
    void drop()
    channel.close()
  }, OPENS_WITHIN_MS)
  return { name, drop }
}

// ── In the new window ──

const collected: KeyPress[] = []
/** Came up here without having gone down here. */
const unseen: KeyPress[] = []
let isCollecting = false

/** Before anything else of the window has loaded. */
export function collectKeys(): void {
  isCollecting = true
  window.addEventListener('keydown', collect, true)
}

function collect(event: KeyboardEvent): void {
  // Only keys that are pressed again say that they lie on the left, which else just Shift and its like do.
  if (isCollecting && event.location !== KeyboardEvent.DOM_KEY_LOCATION_LEFT) hold(event, collected)
}

export function stopCollecting(): void {
  isCollecting = false
  window.removeEventListener('keydown', collect, true)
}

/**
 * Presses what was collected where `focus` leads, after what another window holds. From then on an input method takes
 * the keys, so all earlier ones must be there before.
 */
export async function pressCollectedKeys(
  heldAs: string | undefined,
  focus: () => Promise<void>,
): Promise<void> {
  if (heldAs) {
    const held = await askForKeys(heldAs)
    await framesStarted
    collected.unshift(...held.keys, ...unseen.filter(({ code }) => !held.down.includes(code)))
  }
  await focus()
  while (collected.length > 0) await press(collected.splice(0))
  stopCollecting()
}

async function askForKeys(name: string): Promise<HeldKeys> {
  const channel = new BroadcastChannel(name)
  const answer = new Promise<HeldKeys>(resolve => {
    channel.onmessage = ({ data }: MessageEvent<HeldKeys>) => {
      channel.close()
      resolve(data)
    }
  })
  channel.postMessage(null)
  const inTime = await Promise.race([answer, delay(ANSWERS_WITHIN_MS)])
  if (inTime) return inTime
  // At the wrong place rather than not at all.
  void answer.then(({ keys }) => press(keys))
  return { keys: [], down: unseen.map(({ code }) => code) }
}

/** Refused while the app is locked. */
async function press(keys: KeyPress[]): Promise<void> {
  for (;;) {
    try {
      return await window.windowAPI.pressKeys(keys)
    } catch {
      await delay(ASKS_AGAIN_MS)
    }
  }
}
