import { addressOf, HELD_BACK } from './inlinePictures.ts'
import { MEASURES } from './longTables.ts'
import { INNER_HOST } from './paragraphs.ts'

/** What only the frame needs: the drawings stand where a long paragraph is cut. */
const ADDED = `[${MEASURES}], svg`

/** What is in the frame of a mail, as the mail has it. */
export function writtenMail(body: HTMLElement): string {
  if (!body.querySelector(`[${HELD_BACK}], ${INNER_HOST}, ${ADDED}`)) return body.innerHTML
  return written(document.implementation.createHTMLDocument().importNode(body, true))
}

function written(copy: HTMLElement): string {
  for (const added of copy.querySelectorAll(ADDED)) added.remove()
  for (const host of copy.querySelectorAll(INNER_HOST)) host.replaceWith(...host.childNodes)
  for (const picture of copy.querySelectorAll(`[${HELD_BACK}]`)) {
    picture.setAttribute('src', addressOf(picture))
    picture.removeAttribute(HELD_BACK)
  }
  return copy.innerHTML
}

/** Copies what is selected in a long mail. The browser itself would copy the boxes that its parts lie in, too. */
export function copySelection(event: ClipboardEvent, frame: Document): void {
  const selection = frame.getSelection()!
  if (selection.isCollapsed) return
  const range = selection.getRangeAt(0).cloneRange()
  if (!frame.body.contains(range.commonAncestorContainer)) range.selectNodeContents(frame.body)
  let selected: Node = range.cloneContents()
  for (let around = range.commonAncestorContainer; around !== frame.body; around = around.parentNode!) {
    if (around.nodeType !== Node.ELEMENT_NODE) continue
    const copy = around.cloneNode(false)
    copy.appendChild(selected)
    selected = copy
  }
  const { body } = document.implementation.createHTMLDocument()
  const text = body.appendChild(body.ownerDocument.createElement('div'))
  text.style.whiteSpace = getComputedStyle(frame.body).whiteSpace
  text.append(selected)
  const [, ...styles] = frame.head.querySelectorAll('style')
  event.clipboardData!.setData('text/html', styles.map(style => style.outerHTML).join('') + written(body))
  event.clipboardData!.setData('text/plain', String(selection))
  event.preventDefault()
}
