import {
  collectKeys,
  delay,
  down,
  type HeldKeys,
  hold,
  holdWith,
  isCollecting,
  openedAs,
  openedHere,
  pressCollectedHere,
  steadily,
} from './typedAhead.ts'

/** Whoever goes on typing right behind "Send" means the window behind, which gets these keys once it is in front. */

const CLOSES_WITHIN_MS = 10_000
const LAST_WORD_WITHIN_MS = 2_000
const GIVES_WITHIN_MS = 300

type ClosingWindow = HeldKeys & { openedAs: string; isLastWord: boolean }

/** Such a window tells all others that it closes, and once more what was pressed in it when it is left. */
const closing = new BroadcastChannel('closing-window')

/** `staysHere` keeps a key all the same. */
export function holdKeysBehindSend(staysHere: (event: KeyboardEvent, isFirst: boolean) => boolean) {
  const keys: HeldKeys['keys'] = []
  let isOver = false
  holdWith(event => {
    if (isOver) return
    // Who has been asked something starts anew.
    if (document.querySelector('dialog[open]')) keys.length = 0
    else if (!staysHere(event, keys.length === 0)) hold(event, keys)
  })
  return {
    /** For when the mail has left and nothing can keep the window open any more. */
    async handOver(): Promise<void> {
      // The user has gone elsewhere already.
      if (isOver || !document.hasFocus()) return
      const tell = (isLastWord: boolean) =>
        closing.postMessage({ openedAs, isLastWord, keys, down: [...down] } satisfies ClosingWindow)
      tell(false)
      const give = () => {
        if (!isOver) tell(true)
        isOver = true
      }
      window.addEventListener('pagehide', give)
      const given = steadily(() => !document.hasFocus()).then(give)
      // What a page says while it ends may get lost. So it gives its keys before, once the window that has opened it is in front.
      if (openedAs) await Promise.race([given, delay(GIVES_WITHIN_MS)])
    },
    drop(): void {
      isOver = true
    },
  }
}

/** The window whose last word is still to come. */
let closes: ClosingWindow | null = null

/** For a window that may lie behind another one. */
export function takeKeysBehindSend(): void {
  closing.onmessage = ({ data }: MessageEvent<ClosingWindow>) => hear(data)
}

async function hear(data: ClosingWindow): Promise<void> {
  if (data.isLastWord) return goOn(data)
  // One that is about to open has its own keys to wait for.
  if (isCollecting) return
  closes = data
  collectKeys()
  const isNext = openedHere.delete(data.openedAs)
  // Between a window that is gone and the next one that the system chooses, keys are lost.
  if (isNext) await window.windowAPI.raiseWindow('own')
  // On a busy computer, the browser may end that window before its last word.
  await delay(isNext ? LAST_WORD_WITHIN_MS : CLOSES_WITHIN_MS)
  if (closes === data) await goOn(isNext ? data : { keys: [], down: [] })
}

async function goOn(held: HeldKeys): Promise<void> {
  if (!closes) return
  closes = null
  await pressCollectedHere(held)
}
