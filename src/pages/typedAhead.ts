import type { ComposePayload } from '#main/compose/channels.ts'
import type { KeyPress } from '#platform/types.ts'

/**
 * A window for writing takes a moment to open. Whoever types on meanwhile would lose the first words, or press the
 * keys of the mail list with them. So the window that asked for it holds the keys until the new one is in front, and
 * that one holds its own until its fields are there. Then all of them are pressed again, in their order.
 */

const OPENS_WITHIN_MS = 30_000
const FOCUSED_WITHIN_MS = 2_000
const ANSWERS_WITHIN_MS = 5_000
const ASKS_AGAIN_MS = 500

/** They only change other keys, or begin a letter that the next key ends. */
const NOT_ALONE = /^(Shift|Control|Alt|AltGraph|Meta|\w+Lock|Dead|Compose|Process|Unidentified)$/
/** Whoever begins with these has gone on in the list. */
const MOVES = /^(Arrow\w+|Page\w+|Home|End|Escape)$/

const delay = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

let lastCode = ''

/** Takes the key from the page. */
function hold(event: KeyboardEvent, keys: KeyPress[]): void {
  if (!event.isTrusted || event.isComposing || NOT_ALONE.test(event.key)) return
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

export async function openComposeWindow(payload: ComposePayload): Promise<void> {
  const { name, release } = holdKeys()
  let opens = false
  try {
    opens = await window.windowAPI.openComposeMailWindow({ ...payload, keysHeldAs: name })
  } finally {
    if (!opens) release()
  }
}

/** The new window asks for the keys by their name. */
function holdKeys(): { name: string; release(): void } {
  const keys: KeyPress[] = []
  const holding = new AbortController()
  const release = () => holding.abort()
  const listening = { capture: true, signal: holding.signal }
  window.addEventListener(
    'keydown',
    event => {
      if (keys.length === 0 && MOVES.test(event.key)) release()
      else hold(event, keys)
    },
    listening,
  )
  const left = new Promise(resolve => window.addEventListener('blur', resolve, { once: true }))
  window.addEventListener('blur', release, listening)
  window.addEventListener('pointerdown', release, listening)

  const name = crypto.randomUUID()
  const channel = new BroadcastChannel(name)
  channel.onmessage = async () => {
    // What was pressed before the other window came to the front may still be on its way to this one.
    if (document.hasFocus()) await Promise.race([left, delay(FOCUSED_WITHIN_MS)])
    release()
    channel.postMessage(keys)
    channel.close()
  }
  setTimeout(() => {
    release()
    channel.close()
  }, OPENS_WITHIN_MS)
  return { name, release }
}

// ── In the new window ──

const collected: KeyPress[] = []
let isCollecting = false

/** Before anything else of the window has loaded. */
export function collectKeys(): void {
  isCollecting = true
  window.addEventListener('keydown', collect, true)
}

/** The keys of a frame must be handed over by the frame: they don't come by this window. */
export function collect(event: KeyboardEvent): void {
  // Only keys that are pressed again say that they lie on the left, which else just Shift and its like do.
  if (isCollecting && event.location !== KeyboardEvent.DOM_KEY_LOCATION_LEFT) hold(event, collected)
}

export function stopCollecting(): void {
  isCollecting = false
  window.removeEventListener('keydown', collect, true)
}

/** Presses what was collected where the focus is by now, after what another window holds. */
export async function pressCollectedKeys(heldAs?: string): Promise<void> {
  if (heldAs) collected.unshift(...(await askForKeys(heldAs)))
  while (collected.length > 0) await press(collected.splice(0))
  stopCollecting()
}

async function askForKeys(name: string): Promise<KeyPress[]> {
  const channel = new BroadcastChannel(name)
  const answer = new Promise<KeyPress[]>(resolve => {
    channel.onmessage = ({ data }: MessageEvent<KeyPress[]>) => {
      channel.close()
      resolve(data)
    }
  })
  channel.postMessage(null)
  const inTime = await Promise.race([answer, delay(ANSWERS_WITHIN_MS)])
  if (inTime) return inTime
  // At the wrong place rather than not at all.
  void answer.then(press)
  return []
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
