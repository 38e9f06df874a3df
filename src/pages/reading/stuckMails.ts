import { mailAsText } from './frame/mailAsText.ts'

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

/** The HTML to show for a mail. */
export const drawableHtml = (pid: number, html: string): string => (stuck.has(pid) ? mailAsText(html) : html)

export function noteDrawing(pid: number): void {
  if (stuck.has(pid)) return
  writeDrawing([...readDrawing(), pid])
  setTimeout(() => writeDrawing(readDrawing().filter(other => other !== pid)), DRAWN_AFTER_MS)
}
