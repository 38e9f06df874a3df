/** A note is stored as markup, and written and shown as text. */

const BLOCKS = 'p, div, li, tr, blockquote, pre, h1, h2, h3, h4, h5, h6'

export function noteFromText(text: string): string {
  const holder = document.createElement('div')
  holder.textContent = text.trim()
  return holder.innerHTML.replaceAll('\n', '<br>')
}

/** The parsed document runs no script and loads nothing. */
export function textOfNote(note: string | null): string {
  const { body } = new DOMParser().parseFromString(note ?? '', 'text/html')
  for (const unseen of body.querySelectorAll('script, style')) unseen.remove()
  for (const lineBreak of body.querySelectorAll('br')) lineBreak.replaceWith('\n')
  for (const block of body.querySelectorAll(BLOCKS)) if (!block.textContent.endsWith('\n')) block.append('\n')
  return body.textContent.trim()
}
