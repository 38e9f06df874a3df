import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { boundedHtml } from './frame/boundedHtml.ts'

/**
 * A mail can still find a way to keep the browser busy. The main process then ends its page, and the one that takes
 * its place shows that mail as text: this list outlives the page, but not the window.
 */

const KEY = 'mailsBeingDrawn'
const DRAWN_AFTER_MS = 1_000

const readDrawing = (): number[] => JSON.parse(sessionStorage.getItem(KEY) ?? '[]')
const writeDrawing = (pids: number[]) => sessionStorage.setItem(KEY, JSON.stringify(pids))

const stuck = new Set(readDrawing())
writeDrawing([...stuck])

/** The HTML to show for a mail that is about to be drawn. */
export function drawableHtml(pid: number, html: string): string {
  if (stuck.has(pid)) return textOf(html)
  writeDrawing([...readDrawing(), pid])
  setTimeout(() => writeDrawing(readDrawing().filter(other => other !== pid)), DRAWN_AFTER_MS)
  return html
}

function textOf(html: string): string {
  const lines = boundedHtml(html).replace(/<(?:br|\/(?:p|div|tr|li|h\d|blockquote))>/gi, '\n$&')
  const { body } = new DOMParser().parseFromString(lines, 'text/html')
  for (const style of body.querySelectorAll('style, script, title')) style.remove()
  return plainTextToHtml(body.textContent.replace(/\n\s*\n\s*/g, '\n\n').trim(), { flowed: false })
}
