import { withTimeout } from '#main/foundation/withTimeout.ts'
import cleanerFile from './cleaner.ts?worker&url'
import { type CleanMail, cleanMail } from './cleanMail.ts'
import { mailAsText } from './mailAsText.ts'
import { type NodeRecord, nodeBuilder } from './nodeRecords.ts'

/**
 * Cleaning a long mail takes longer than a key should wait. A frame that has no share in the app's origin lives in a
 * process of its own, so a long mail is cleaned there, and comes back in portions. The frame can reach nothing, and
 * what it answers is checked: it has had a stranger's HTML in its hands.
 */

/** What the window cleans itself without a noticeable wait. */
const SHORT = 20_000
const MAX_MS = 30_000
const KEPT_MS = 60_000
const SIGHT_MS = 2_000

let frame: { element: HTMLIFrameElement; isLoaded: Promise<unknown> } | null = null
let removal = 0
let last: Promise<unknown> = Promise.resolve()

export const isLongToClean = (html: string): boolean => html.length > SHORT

/**
 * As `cleanMail`, while the window goes on answering. One mail comes after the other; a `signal` takes back one that
 * nobody waits for any more. What takes too long comes as text.
 */
export async function cleanAway(html: string, signal?: AbortSignal): Promise<CleanMail> {
  if (!isLongToClean(html)) return cleanMail(html)
  const cleaned = last.then(async () => {
    signal?.throwIfAborted()
    if (isOutOfSight()) await withTimeout(comesIntoSight(), SIGHT_MS, () => {})
    if (isOutOfSight()) return cleanMail(html)
    try {
      return await cleanInFrame(html, signal)
    } catch (error) {
      signal?.throwIfAborted()
      console.error('A long mail is shown as text:', error)
      return cleanMail(mailAsText(html))
    }
  })
  last = cleaned.catch(() => {})
  return cleaned
}

async function cleanInFrame(html: string, signal?: AbortSignal): Promise<CleanMail> {
  clearTimeout(removal)
  frame ??= openFrame()
  const { element, isLoaded } = frame
  const { port1: port, port2 } = new MessageChannel()
  const builder = nodeBuilder()
  try {
    await soon(isLoaded)
    element.contentWindow!.postMessage(html, '*', [port2])
    while (true) {
      const answer = await soon(answerOf(port))
      signal?.throwIfAborted()
      if (!Array.isArray(answer)) return { root: builder.root(), ...answer }
      builder.add(answer)
      port.postMessage(null)
    }
  } catch (error) {
    if (!signal?.aborted) removeFrame()
    throw error
  } finally {
    port.close()
    removal = window.setTimeout(removeFrame, KEPT_MS)
  }
}

/** A page that was loaded ahead gets no frames yet. Once it has a mail, its window is about to open. */
const isOutOfSight = () => (document as Document & { prerendering?: boolean }).prerendering === true

const comesIntoSight = () =>
  new Promise(resolve => document.addEventListener('prerenderingchange', resolve, { once: true }))

const soon = <T>(answer: Promise<T>) =>
  withTimeout(answer, MAX_MS, () => {
    throw new Error('Cleaning it takes too long')
  })

const answerOf = (port: MessagePort) =>
  new Promise<NodeRecord[] | Omit<CleanMail, 'root'>>(resolve => {
    port.onmessage = ({ data }) => resolve(data)
  })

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
  document.body.append(element)
  return { element, isLoaded }
}

function removeFrame(): void {
  frame?.element.remove()
  frame = null
}
