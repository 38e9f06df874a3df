import type { ComposePayload } from '#main/compose/channels.ts'
import type { KeyPress } from '#platform/types.ts'
import { isDead, isForAccents, isTypedAtOnce, readLayout, typeAtOnce, withAccents } from './accents.ts'
import { framesStarted } from './keepFocus.ts'
import { isSecondOnButton, openingClick } from './secondClicks.ts'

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
const STEADY_CHECKS = 5
const FOCUSED_BEHIND_WITHIN_MS = 3_000
const LEFT_CHECK_MS = 100
const ACCENTS_LATE_MS = 2_000

/** They only change other keys, or an input method has them. */
const NOT_ALONE = /^(Shift|Control|Alt|AltGraph|Meta|\w+Lock|Compose|Process|Unidentified)$/
/** Whoever presses these while no window comes has gone on in the list. */
const MOVES = /^(Arrow\w+|Page\w+|Home|End|Escape)$/

export const delay = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

export interface HeldKeys {
  keys: KeyPress[]
  /** The codes of those that were not let go there. */
  down: string[]
}

let lastCode = ''
/** The codes of the keys that went down in this window and have not come up in it. */
export const down = new Set<string>()
/** What a window does with a key that is for another one. */
let holdForOther: (event: KeyboardEvent) => void = () => {}
let takeLateAccent: (event: KeyboardEvent) => void = () => {}

/** How many keys came that this window was told to press. */
let pressedHere = 0

window.addEventListener('keydown', noteDown, true)
window.addEventListener('keyup', comeUp, true)

/** Keys that are pressed again say that they lie on the left. Of real ones, only Shift and its like do. */
const isPressedAgain = ({ key, location }: KeyboardEvent) =>
  location === KeyboardEvent.DOM_KEY_LOCATION_LEFT && !NOT_ALONE.test(key)

function noteDown(event: KeyboardEvent): void {
  if (isPressedAgain(event)) pressedHere++
  else {
    down.add(event.code)
    // Kept for now. Once it is pressed again, it comes by here as any other key.
    if (isCollecting) hold(event, collected)
  }
  if (!event.defaultPrevented) holdForOther(event)
}

/** For a frame's `keydown` and `keyup`, before anything else: its keys don't come by the window, unless it passes them on. */
export function takeFrameKey(event: KeyboardEvent): void {
  if (event.type === 'keyup') return comeUp(event)
  noteDown(event)
  if (!event.defaultPrevented) takeLateAccent(event)
}

function comeUp(event: KeyboardEvent): void {
  if (!isPressedAgain(event) && !down.delete(event.code) && isCollecting) hold(event, unseen)
}

export function holdWith(take: (event: KeyboardEvent) => void): void {
  lastCode = ''
  holdForOther = take
}

/** Takes the key from the page. */
export function hold(event: KeyboardEvent, keys: KeyPress[]): void {
  const isPressed = event.isTrusted || isPressedAgain(event) || event.target instanceof HTMLIFrameElement
  if (!isPressed || event.isComposing || NOT_ALONE.test(event.key)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  // The key that opened the window may still be held.
  if (event.repeat && event.code !== lastCode) return
  lastCode = event.code
  keys.push(pressOf(event))
}

function pressOf(event: KeyboardEvent): KeyPress {
  const { key, code, keyCode, ctrlKey, metaKey, shiftKey, altKey } = event
  const isLetter = [...key].length === 1
  // AltGr is Ctrl and Alt on some systems, and Alt alone types letters on a Mac.
  const isAltGr = event.getModifierState('AltGraph')
  const isTyped = isLetter && (isAltGr || !(ctrlKey || metaKey || (altKey && /^[ -~]$/.test(key))))
  return {
    type: 'keyDown',
    key,
    code,
    keyCode,
    text: key === 'Enter' ? '\r' : isTyped ? key : '',
    control: ctrlKey && !isTyped,
    meta: metaKey,
    shift: shiftKey,
    alt: (altKey && !isTyped) || (isAltGr && key === 'Dead'),
  }
}

// ── In the window where the user asks for another one to write in ──

/** Ends what goes on there, such as when the app is locked: then the keys are a password. */
export let releaseKeys = () => {}
/** The names of the windows that were opened here. */
export const openedHere = new Set<string>()
/** What is kept for the window that is opening. */
let keysToGive: KeyPress[] | undefined

export async function openComposeWindow(payload: ComposePayload): Promise<void> {
  // A draft may have to be fetched first.
  const { name, drop } = holdKeys({ mayWait: payload.type === 'editdraft' })
  let opens = false
  try {
    const clickedAt = openingClick()
    opens = await window.windowAPI.openComposeMailWindow({ ...payload, keysHeldAs: name, clickedAt })
  } finally {
    if (opens) openedHere.add(name)
    else void drop()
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

/** Such a frame tells of its keys late. Those from before it lost the focus are for the new window, too. */
export let holdsKeysOf = (_frame: Element): boolean => false

/** The new window asks for the keys by their name. */
function holdKeys({ mayWait }: { mayWait: boolean }): { name: string; drop(): Promise<void> } {
  releaseKeys()
  const left = leaveDistantFrame()
  const keys: KeyPress[] = []
  /** Those of the frame that was left. They were pressed before the others, whenever they come. */
  const first: KeyPress[] = []
  keysToGive = keys
  let isDropped = false
  const holding = new AbortController()
  const release = () => holding.abort()
  const finish = () => {
    release()
    if (keysToGive === keys) keysToGive = undefined
  }
  holdWith(event => {
    if (holding.signal.aborted) return
    const noneComes = isDropped || (mayWait && keys.length === 0)
    if (noneComes && MOVES.test(event.key)) release()
    else hold(event, event.target === left ? first : keys)
  })
  releaseKeys = finish
  holdsKeysOf = frame => frame === left && !holding.signal.aborted
  const { signal } = holding
  // Not with `capture`: at a click, the focus also goes from one element to another.
  window.addEventListener('blur', release, { signal })
  const pressed = (event: MouseEvent) => isSecondOnButton(event) || release()
  window.addEventListener('pointerdown', pressed, { capture: true, signal })

  /** Whoever types for a window that does not come must not do anything in the list. */
  async function drop(): Promise<void> {
    isDropped = true
    let before: number
    do {
      before = keys.length
      await delay(PAUSE_MS)
    } while (keys.length > before)
    finish()
  }

  const name = crypto.randomUUID()
  const channel = new BroadcastChannel(name)
  channel.onmessage = async () => {
    // What was pressed before the other window came to the front may still be on its way to this one.
    const end = performance.now() + FOCUSED_WITHIN_MS
    while ((document.hasFocus() || isCollecting) && performance.now() < end) await delay(FOCUS_CHECK_MS)
    finish()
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

/** Empty once the user has been elsewhere. Until then, the window that has opened this one is the next. */
export let openedAs = ''

const collected: KeyPress[] = []
/** Came up here without having gone down here. */
const unseen: KeyPress[] = []
export let isCollecting = false

/** Before anything else of the window has loaded. */
export function collectKeys(): void {
  isCollecting = true
  isTaken = false
}

export function stopCollecting(): void {
  isCollecting = false
  unseen.length = 0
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
    takeOver(held)
    openedAs = heldAs
    noteWhenLeft()
  }
  const known = collected.length > 0 ? await readLayout() : undefined
  const layout = known && (collected.some(isDead) || isForAccents(known)) ? known : undefined
  // From the focus on, an accent goes into the text at once. What was pressed before has to be there first.
  const first = layout ? await takeCollected(layout) : []
  await focus()
  collected.unshift(...first)
  const text = layout && innerDocument()
  while (collected.length > 0) {
    const keys = await takeCollected(layout)
    if (text) {
      await typeAtOnce(keys, text)
      const next = keys.findIndex(isTypedAtOnce)
      if (next > 0) collected.unshift(...keys.splice(next))
    }
    if (keys.length > 0) await press(keys)
  }
  stopCollecting()
  takeLateAccents()
}

/** An accent waits for its letter. */
async function takeCollected(layout?: ReadonlyMap<string, string>): Promise<KeyPress[]> {
  // Before the wait: the next accent may come meanwhile.
  const known = layout ?? (collected.some(isDead) ? await readLayout() : new Map())
  const end = performance.now() + PAUSE_MS
  while (isDead(collected.at(-1)) && performance.now() < end) await delay(FOCUS_CHECK_MS)
  return withAccents(collected.splice(0), known)
}

function innerDocument(): Document | null {
  const { activeElement } = document
  return activeElement instanceof HTMLIFrameElement ? activeElement.contentDocument : null
}

/** The system hears a moment later that there is a text now. Until then it leaves accents to the page. */
function takeLateAccents(): void {
  const text = innerDocument()
  // Windows leaves none.
  if (!text || window.channelAPI.platform === 'win32') return
  let layout: ReadonlyMap<string, string> = new Map()
  void readLayout().then(known => (layout = known))
  const end = performance.now() + ACCENTS_LATE_MS
  let accent: KeyPress | undefined
  takeLateAccent = event => {
    if (event.key === 'Dead' && performance.now() < end) accent = pressOf(event)
    else if (event.isComposing || event.key === 'Process') accent = undefined
    if (!accent || event.key === 'Dead') return
    const keys: KeyPress[] = []
    hold(event, keys)
    if (keys.length === 0) return
    const made = withAccents([accent, ...keys], layout)
    accent = undefined
    void typeAtOnce(made, text).then(() => press(made))
  }
}

/** They were pressed before all that this window has got. */
function takeOver(held: HeldKeys): void {
  collected.unshift(...held.keys, ...unseen.splice(0).filter(({ code }) => !held.down.includes(code)))
}

async function askForKeys(name: string): Promise<HeldKeys> {
  const channel = new BroadcastChannel(name)
  const answer = new Promise<HeldKeys>(resolve => (channel.onmessage = ({ data }) => resolve(data)))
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

/** Events of the text's own frame say that the window has lost the focus, too. */
function noteWhenLeft(): void {
  let hasCome = false
  const check = setInterval(() => {
    hasCome ||= document.hasFocus()
    if (document.hasFocus() || !hasCome) return
    openedAs = ''
    clearInterval(check)
  }, LEFT_CHECK_MS)
}

/** While windows change places, the focus may come and go once more. */
export async function steadily(isSo: () => boolean, withinMs = Number.POSITIVE_INFINITY): Promise<void> {
  const end = performance.now() + withinMs
  for (let times = 0; times < STEADY_CHECKS && performance.now() < end; times = isSo() ? times + 1 : 0)
    await delay(FOCUS_CHECK_MS)
}

/** The first window in front behind a closed one has its keys. The others must not press them if it closes, too. */
const taking = new BroadcastChannel('taken-keys')
let isTaken = false
taking.onmessage = () => (isTaken = true)

/** In this window, after what another one has held for it. */
export async function pressCollectedHere(held: HeldKeys): Promise<void> {
  const end = performance.now() + FOCUSED_BEHIND_WITHIN_MS
  await steadily(() => document.hasFocus() || isTaken, FOCUSED_BEHIND_WITHIN_MS)
  if (!isTaken) takeOver(held)
  if (document.hasFocus()) taking.postMessage(null)
  if (collected.length > 0 && document.hasFocus()) leaveDistantFrame()
  try {
    // When the next window was another one, maybe that of another program, they are lost.
    // Once one of them opens a window, the others are for that.
    while (collected.length > 0 && document.hasFocus() && !keysToGive) {
      const keys = await takeCollected()
      const before = pressedHere
      await window.windowAPI.pressKeys(keys)
      // The browser drops them while it is still about to give this window the focus.
      if (pressedHere > before || performance.now() > end) continue
      collected.unshift(...keys)
      await delay(FOCUS_CHECK_MS)
    }
  } finally {
    keysToGive?.push(...collected)
    // The app may have been locked, and what comes now is the password.
    collected.length = 0
    stopCollecting()
  }
}
