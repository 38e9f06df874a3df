import { withTimeout } from '#main/foundation/withTimeout.ts'
import { keepFocusDuringStart } from '#pages/betweenWindows/keepFocus.ts'
import cleanerFile from './cleaner.ts?worker&url'
import { type CleanMail, checkedFindings, cleanMail, type Findings } from './cleanMail.ts'
import { mailAsText } from './mailAsText.ts'
import { type NodeRecord, nodeBuilder } from './nodeRecords.ts'

/**
 * Cleaning a long mail takes longer than a key should wait. A frame that has no share in the app's origin lives in a
 * process of its own, so a long mail is cleaned there, and comes back in portions. The frame can reach nothing, and
 * what it answers is checked: it has had a stranger's HTML in its hands.
 */

/** What the window cleans itself without a noticeable wait. */
const SHORT = 20_000
/** Short ones can stand close together. */
const FEW_TAGS = 1_500
const MAX_MS = 30_000
/** After the last input: its process takes some 25 MB, and whoever comes back moves the mouse before they open a mail. */
const KEPT_MS = 60_000
const INPUT = ['keydown', 'pointermove', 'wheel'] as const
const SIGHT_MS = 2_000

/** A frame whose process ends while it starts is silent, and nobody tells. Each further one gets twice as long. */
export const START_MS = 4_000
export const MAX_FRAMES = 3

/** What its frame is sent. */
export interface Cleaning {
  html: string
  isOwn: boolean
}

class EndedError extends Error {}

let frame: ReturnType<typeof openFrame> | null = null
let removal = 0
let last: Promise<unknown> = Promise.resolve()
let followsInput = false

export const isLongToClean = (html: string): boolean =>
  html.length > SHORT || html.split('<').length > FEW_TAGS

/**
 * As `cleanMail`, while the window goes on answering. One mail comes after the other. What takes too long comes as text,
 * unless it `isOwn`: the next save would put that over what the user wrote.
 */
export async function cleanAway(html: string, { isOwn = false } = {}): Promise<CleanMail> {
  if (!isLongToClean(html)) return cleanMail(html, { isOwn })
  const cleaned = last.then(async () => {
    if (isOutOfSight()) await withTimeout(comesIntoSight(), SIGHT_MS, () => {})
    if (isOutOfSight()) return cleanMail(html, { isOwn })
    try {
      return await cleanInFrame({ html, isOwn })
    } catch (error) {
      console.error(`A long mail is ${isOwn ? 'cleaned in its window' : 'shown as text'}:`, error)
      return cleanMail(isOwn ? html : mailAsText(html), { isOwn })
    }
  })
  last = cleaned.catch(() => {})
  return cleaned
}

/** Who reads one mail will read others, and a long one should not wait until its process has started. */
export function prepareCleaning(): void {
  if (isOutOfSight()) return
  frame ??= openFrame()
  keepForNow()
  if (followsInput) return
  followsInput = true
  const stay = () => (frame ? keepForNow() : requestIdleCallback(prepareCleaning))
  for (const type of INPUT) addEventListener(type, stay, { capture: true, passive: true })
}

async function cleanInFrame(cleaning: Cleaning, earlier = 0): Promise<CleanMail> {
  clearTimeout(removal)
  frame ??= openFrame()
  const { element, isLoaded, hasEnded } = frame
  const { port1: port, port2 } = new MessageChannel()
  const isStarted = withTimeout(isLoaded, START_MS * 2 ** earlier, () => {
    // What holds the process of all such frames may be a mail that was shown.
    dispatchEvent(new Event('end-frames'))
    throw new EndedError('It has not started')
  })
  const answer = isStarted.then(() => {
    element.contentWindow!.postMessage(cleaning, '*', [port2])
    return mailFrom(port)
  })
  try {
    return await withTimeout(Promise.race([answer, hasEnded]), MAX_MS, () => {
      throw new Error('Cleaning it takes too long')
    })
  } catch (error) {
    removeFrame()
    if (!(error instanceof EndedError) || earlier + 1 === MAX_FRAMES) throw error
  } finally {
    port.close()
    keepForNow()
  }
  return cleanInFrame(cleaning, earlier + 1)
}

/** Builds the mail out of the portions that come. Fails on what can't be one. */
const mailFrom = (port: MessagePort) =>
  new Promise<CleanMail>((resolve, reject) => {
    const builder = nodeBuilder()
    port.onmessage = ({ data }: MessageEvent<NodeRecord[] | Findings>) => {
      try {
        if (!Array.isArray(data)) return resolve({ root: builder.root(), ...checkedFindings(data) })
        builder.add(data)
        port.postMessage(null)
      } catch (error) {
        reject(error)
      }
    }
  })

/** A page that was loaded ahead gets no frames yet. Once it has a mail, its window is about to open. */
const isOutOfSight = () => (document as Document & { prerendering?: boolean }).prerendering === true

const comesIntoSight = () =>
  new Promise(resolve => document.addEventListener('prerenderingchange', resolve, { once: true }))

function openFrame() {
  const script = new URL(cleanerFile, location.href).href
  const element = document.createElement('iframe')
  element.sandbox.add('allow-scripts')
  element.srcdoc = `<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src ${script}"><script src="${script}"></script>`
  element.tabIndex = -1
  element.ariaHidden = 'true'
  // The browser gives less of the processor to what it does not draw.
  element.style.cssText =
    'position: fixed; top: 0; width: 1px; height: 1px; border: 0; opacity: 0; pointer-events: none'
  const isLoaded = new Promise(resolve => element.addEventListener('load', resolve, { once: true }))
  keepFocusDuringStart(element)
  document.body.append(element)
  // Told by the shell.
  const hasEnded = new Promise<never>((_, reject) =>
    addEventListener('frame-ended', () => reject(new EndedError('Its process has ended')), { once: true }),
  )
  hasEnded.catch(() => frame?.element === element && removeFrame())
  return { element, isLoaded, hasEnded }
}

function keepForNow(): void {
  clearTimeout(removal)
  removal = window.setTimeout(removeFrame, KEPT_MS)
}

function removeFrame(): void {
  frame?.element.remove()
  frame = null
}
