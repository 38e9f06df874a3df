/*
 * Runs Squire's own clearing over the selection, but sends tables down another path that leaves
 * their structure standing. The range is first cut short before a signature or quote, then widened
 * to whole outermost tables. Squire's method is replaced just for that one call, and works on the
 * cells found beforehand.
 */
import type Squire from 'squire-rte'

const CELLS = 'td, th'
const LOOKS_OF_TEXT = [
  'background',
  'color',
  'font',
  'letter-spacing',
  'line-height',
  'text-decoration',
  'text-transform',
]

/**
 * Squire would take a table apart into lines, and the signature and the quote until nobody can tell them from the user's
 * words.
 */
export function clearFormatting(squire: Squire): void {
  const root = squire.getRoot()
  const range = squire.getSelection()
  const parts = root.querySelectorAll(':scope > :is([data-signature], [data-quote])')
  const next = [...parts].find(part => range.intersectsNode(part))
  // A selection that starts inside the part keeps its end, so formatting can still be cleared
  // there.
  if (next && !next.contains(range.startContainer)) range.setEndBefore(next)

  const cells = isWithinCell(range)
    ? []
    : [...root.querySelectorAll(CELLS)].filter(cell => range.intersectsNode(cell))
  const [first, last] = [cells[0], cells.at(-1)].map(cell => cell && outermostTable(cell))
  // Each end moves only if it lies in a table; otherwise the table would be cut in two there.
  if (first?.contains(range.startContainer)) range.setStartBefore(first)
  if (last?.contains(range.endContainer)) range.setEndAfter(last)

  const removeFormatting = squire._removeFormatting
  squire._removeFormatting = function (formatted, clean) {
    if (formatted.nodeName !== 'TABLE') return removeFormatting.call(this, formatted, clean)
    const chosen = cells.filter(cell => formatted.contains(cell))
    for (const cell of chosen)
      cell.replaceChildren(removeFormatting.call(this, cell, root.ownerDocument.createDocumentFragment()))
    // With three of four cells chosen, only those three lose their look; the table and its rows
    // keep theirs.
    const isWhole = chosen.length === formatted.querySelectorAll(CELLS).length
    const plain = isWhole ? [formatted, ...formatted.querySelectorAll('tbody, thead, tr')] : []
    for (const element of [...plain, ...chosen] as HTMLElement[]) {
      element.removeAttribute('bgcolor')
      for (const name of LOOKS_OF_TEXT) element.style.removeProperty(name)
    }
    clean.append(formatted)
    return clean
  }
  squire.removeAllFormatting(range)
  squire._removeFormatting = removeFormatting
}

/** A part of its text, or one line of it. */
function isWithinCell(range: Range): boolean {
  const { commonAncestorContainer: node } = range
  const element = node.nodeType === Node.ELEMENT_NODE ? (node as Element) : node.parentElement!
  const cell = element.closest(CELLS)
  return (
    cell !== null &&
    (cell !== element || !cell.querySelector('div, p')) &&
    range.toString() !== cell.textContent
  )
}

function outermostTable(cell: Element): Element {
  const table = cell.closest('table')!
  return table.parentElement!.closest('table') ? outermostTable(table.parentElement!) : table
}
