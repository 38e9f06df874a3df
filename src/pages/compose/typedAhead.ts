/**
 * A window for writing takes a moment to open. Whoever types on meanwhile would lose the first words, or press the
 * keys of the mail list with them. So the window that asked for it holds the keys until it loses the focus, and the
 * new one collects what comes before its fields are there.
 */
const CHANNEL = 'typed-ahead'
/** Tells a new window whether another one holds keys for it. */
const HELD_SINCE = 'typed-ahead-since'
const OPENS_WITHIN_MS = 5_000

const FOCUSED_WITHIN_MS = 2_000
const ASKED_TIMES = 4
const ASKED_EVERY_MS = 40

const TEXT_KEYS = ['Enter', 'Tab', 'Backspace']

const delay = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

const isText = ({ key, ctrlKey, metaKey, altKey, isComposing }: KeyboardEvent) =>
  !ctrlKey && !metaKey && !altKey && !isComposing && (key.length === 1 || TEXT_KEYS.includes(key))

/** Keeps the keys of text from the page and hands them to `take`. Returns how to end that. */
function catchKeys(take: (key: string) => void): () => void {
  const caught = (event: KeyboardEvent) => {
    if (!event.isTrusted || !isText(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // The key that opened the window may still be held.
    if (!event.repeat) take(event.key)
  }
  window.addEventListener('keydown', caught, true)
  return () => window.removeEventListener('keydown', caught, true)
}

let isHolding = false

/** For the window in which the user asked for another one to write in. Returns how to end it when none comes. */
export function holdKeysForNextWindow(): () => void {
  if (isHolding) return () => {}
  isHolding = true
  localStorage.setItem(HELD_SINCE, String(Date.now()))
  const keys: string[] = []
  const release = catchKeys(key => keys.push(key))
  const end = () => {
    clearTimeout(timer)
    window.removeEventListener('blur', left)
    release()
    isHolding = false
  }
  const left = () => {
    end()
    // The new window asks for them once it listens.
    const channel = new BroadcastChannel(CHANNEL)
    channel.onmessage = () => {
      channel.postMessage(keys)
      channel.close()
    }
    setTimeout(() => channel.close(), OPENS_WITHIN_MS)
  }
  window.addEventListener('blur', left)
  const timer = setTimeout(end, OPENS_WITHIN_MS)
  return end
}

const collected: string[] = []
/** Gives the keys back to the page. */
export let stopCollecting = () => {}
let focused: Promise<void> | undefined

/** For the new window, before anything else of it has loaded. */
export function collectKeys(): void {
  stopCollecting = catchKeys(key => collected.push(key))
  focused = document.hasFocus()
    ? Promise.resolve()
    : new Promise(resolve => window.addEventListener('focus', () => resolve(), { once: true }))
}

/** Types what was collected where the focus is by now. `leaveField` does what the browser does with a Tab. */
export async function typeCollectedKeys(leaveField: () => void): Promise<void> {
  try {
    if (Date.now() - Number(localStorage.getItem(HELD_SINCE)) < OPENS_WITHIN_MS) {
      // The page may be ready before its window is in front. Only then does the other window let go of its keys.
      await Promise.race([focused, delay(FOCUSED_WITHIN_MS)])
      collected.unshift(...(await askForKeys()))
    }
    while (collected.length > 0) {
      typeKey(collected.shift()!, leaveField)
      // The fields take it over, and the focus moves on.
      await delay(0)
    }
  } finally {
    stopCollecting()
  }
}

async function askForKeys(): Promise<string[]> {
  const channel = new BroadcastChannel(CHANNEL)
  let keys: string[] | undefined
  channel.onmessage = ({ data }: MessageEvent<string[] | null>) => {
    keys ??= data ?? undefined
  }
  for (let attempt = 0; !keys && attempt < ASKED_TIMES; attempt++) {
    channel.postMessage(null)
    await delay(ASKED_EVERY_MS)
  }
  channel.close()
  return keys ?? []
}

function typeKey(key: string, leaveField: () => void): void {
  const at = document.activeElement
  if (!(at instanceof HTMLIFrameElement)) {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
    if (!at?.dispatchEvent(event)) return
  }
  const inside = at instanceof HTMLIFrameElement ? at.contentDocument! : document
  if (key === 'Backspace') inside.execCommand('delete')
  else if (key === 'Enter') inside.execCommand('insertParagraph')
  else if (key === 'Tab') leaveField()
  else inside.execCommand('insertText', false, key)
}
