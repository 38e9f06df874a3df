import type Squire from 'squire-rte'
import { elementAt, goBehind } from './pasting.ts'
import { inLines } from './signatureLines.ts'

const SWITCHES = ['B', 'I', 'U', 'S']
const INDENT = '\u00a0'.repeat(4)
/** The code of each key that it takes for itself. */
const OF_INPUT_METHOD = 229
/** Without a text they still show something, or hold a table together. */
const NEVER_EMPTY = 'img, hr, td, th'

/** Keys that Squire would answer in a way that surprises somebody who writes a mail. */
export function setKeys(squire: Squire, tabIndents: boolean): void {
  // They moved the caret to the start or the end of the whole text.
  squire.setKeyHandler('PageUp', null).setKeyHandler('PageDown', null)

  for (const [key, change] of [
    ['Tab', 'increaseListLevel'],
    ['Shift-Tab', 'decreaseListLevel'],
  ] as const) {
    squire.setKeyHandler(key, (_, event) => {
      const isInList = squire.hasFormat('UL') || squire.hasFormat('OL')
      if (!isInList && goToCell(squire, key === 'Tab' ? 1 : -1)) return event.preventDefault()
      if (!isInList && !(tabIndents && key === 'Tab')) return
      event.preventDefault()
      if (isInList) squire[change]()
      else if (squire.getSelection().collapsed) squire.insertPlainText(INDENT, false)
    })
  }

  // Squire would join the first point of a list to the line above. After "1." or "*" nobody means that.
  const erase = squire._keyHandlers.Backspace!
  squire.setKeyHandler('Backspace', (_, event, range) => {
    if (!isAtStartOfList(range)) return erase(squire, event, range)
    event.preventDefault()
    squire.decreaseListLevel()
  })

  keepSteps(squire)
  followInputMethod(squire)

  const splitBlock = squire.splitBlock.bind(squire)
  squire.splitBlock = (lineBreakOnly, range = squire.getSelection()) => {
    if (!lineBreakOnly && openQuote(squire, range)) return squire
    const off = SWITCHES.filter(tag => !squire.hasFormat(tag))
    splitBlock(lineBreakOnly, range)
    showNewLine(squire)
    // What was switched off at the end of a line came back on the next one.
    for (const tag of off) if (squire.hasFormat(tag)) squire.changeFormat(null, { tag })
    return squire
  }
}

/**
 * Squire remembers no step when somebody goes on writing elsewhere or behind a paste, nor when a capital letter replaces a
 * selection: the next undo would take away what was there before, too.
 */
function keepSteps(squire: Squire): void {
  const root = squire.getRoot()
  let hasMoved = false
  let isLineChosen = false
  root.addEventListener('mousedown', ({ detail: clicks }) => {
    hasMoved = true
    isLineChosen = clicks > 2
  })
  const keepStep = ({ key, shiftKey, ctrlKey, altKey, metaKey, isComposing }: KeyboardEvent) => {
    if (key === 'Shift') return
    const isTyped = key.length === 1 && !ctrlKey && !altKey && !metaKey && !isComposing
    if (isTyped && isLineChosen) endWithLine(squire)
    if (isTyped && (hasMoved || (shiftKey && !squire.getSelection().collapsed)))
      squire.modifyDocument(() => squire.saveUndoState())
    hasMoved = /^(?:Arrow|Home|End|Page|Tab)/.test(key)
    // The line stays chosen while it is copied or made bold, but not once all is selected.
    isLineChosen &&= !isTyped && !hasMoved && key !== 'a'
  }
  // Squire, which listens at the text, deletes the selection.
  root.ownerDocument.addEventListener('keydown', keepStep, true)
  const keepPasteApart = ({ clipboardData }: ClipboardEvent) => {
    hasMoved = true
    if (isLineChosen && !clipboardData?.getData('text/plain').endsWith('\n')) endWithLine(squire)
  }
  root.ownerDocument.addEventListener('paste', keepPasteApart, true)
}

/** Three clicks select a line up to the start of the next one, which would join what is typed or pasted in its place. */
function endWithLine(squire: Squire): void {
  const range = squire.getSelection()
  if (!range.toString() || range.endOffset > 0) return
  let next: Node = range.endContainer
  while (!next.previousSibling) next = next.parentNode!
  let end: Node = next.previousSibling
  while (end.lastChild) end = end.lastChild
  if (end.nodeName === 'BR') range.setEndBefore(end)
  else range.setEndAfter(end)
  squire.setSelection(range)
}

function isAtStartOfList(caret: Range): boolean {
  const point = elementAt(caret).closest('li')
  if (!caret.collapsed || !point || point.previousElementSibling) return false
  const before = caret.cloneRange()
  before.setStart(point, 0)
  return !before.toString().replace('\u200b', '') && !before.cloneContents().querySelector('img, br')
}

/** False outside of a table, and where it ends. Those of a signature or a quoted mail hold no entries, but their layout. */
function goToCell(squire: Squire, step: 1 | -1): boolean {
  const cell = elementAt(squire.getSelection()).closest('td, th')
  const table = cell?.closest('table')
  if (!table || table.closest('[data-quote], [data-signature]')) return false
  const cells = [...table.querySelectorAll('td, th')].filter(other => other.closest('table') === table)
  const next = cells[cells.indexOf(cell!) + step]
  if (!next && step < 0) return false
  if (!next) {
    goBehind(squire, table)
    return true
  }
  const end = table.ownerDocument.createRange()
  end.selectNodeContents(next)
  end.collapse(false)
  squire.setSelection(end)
  return true
}

/** What it composes comes without the keys at which Squire remembers a step, and can leave a short text without its line. */
function followInputMethod(squire: Squire): void {
  const root = squire.getRoot()
  root.addEventListener('keydown', ({ keyCode, isComposing }) => {
    if (keyCode === OF_INPUT_METHOD && !isComposing) squire.modifyDocument(() => squire.saveUndoState())
  })
  root.addEventListener('compositionend', () => {
    const isInLines = [...root.childNodes].every(({ nodeName }) => nodeName !== '#text' && nodeName !== 'BR')
    if (isInLines) return
    const caret = squire.getSelection()
    const { startContainer, startOffset } = caret
    squire.modifyDocument(() => inLines(root))
    if (startContainer === root) caret.setStart(root.lastChild!, 0)
    else caret.setStart(startContainer, startOffset)
    caret.collapse(true)
    squire.setSelection(caret)
  })
}

const BLOCK = 'address, blockquote, dd, div, dt, h1, h2, h3, h4, h5, h6, li, p, pre, td, th'

/** A break at the very end of a block or cell shows no new line: what is typed next would stand right behind the last word. */
function showNewLine(squire: Squire): void {
  const { startContainer: parent, startOffset } = squire.getSelection()
  const lineBreak = parent.childNodes[startOffset - 1]
  if (lineBreak?.nodeName !== 'BR') return
  const end = parent.ownerDocument!.createRange()
  end.setStartAfter(lineBreak)
  end.setEndAfter((lineBreak as Element).parentElement!.closest(BLOCK)!.lastChild!)
  const rest = end.cloneContents()
  if (rest.textContent || rest.querySelector('br, img, hr, table')) return
  ;(lineBreak as Element).after(parent.ownerDocument!.createElement('br'))
  end.setStart(parent, startOffset)
  end.collapse(true)
  squire.setSelection(end)
}

/** Parts the quoted mail at the caret and puts a line for the answer in between. False when the caret is in no quote. */
function openQuote(squire: Squire, range: Range): boolean {
  let quote: Element | undefined
  for (let node: Node | null = range.startContainer; node; node = node.parentNode)
    if ((node as Element).matches?.('[data-quote] blockquote')) quote = node as Element
  if (!quote?.contains(range.endContainer)) return false

  squire.saveUndoState(range)
  range.deleteContents()
  const rest = cutOff(quote, range)
  const line = squire.createDefaultBlock()
  quote.after(line, rest)
  for (const part of [quote, rest]) if (!part.textContent?.trim() && !part.querySelector('img')) part.remove()

  range.setStart(line, 0)
  range.collapse(true)
  squire.setSelection(range)
  return true
}

/** Takes what follows the caret out of the quote. The points in it keep their numbers, and the cells their columns. */
function cutOff(quote: Element, range: Range): Element {
  range.setEndAfter(quote)
  const cut = pathTo(range.startContainer, quote)
  const ends = cut.map(part => (isList(part) ? part.start + part.childElementCount : 0))
  const rest = range.extractContents().firstElementChild!
  const halves = pathTo(firstInside(rest), rest).slice(0, cut.length)
  trimStart(rest)
  for (const [i, half] of halves.entries())
    if (isList(half)) half.start = ends[i]! - half.childElementCount
    else if (half.nodeName === 'TR')
      (half as Element).prepend(
        ...[...(cut[i] as Element).children].slice(0, -1).map(cell => cell.cloneNode()),
      )
  // Behind the last cell of a row, nothing of it is left.
  for (const half of halves.toReversed() as Element[])
    if (half.matches?.('tr, tbody, table') && !half.textContent.trim() && !half.querySelector('img'))
      half.remove()
  return rest
}

const isList = (node: Node): node is HTMLOListElement => node.nodeName === 'OL'

/** From the outermost on. */
const pathTo = (node: Node, quote: Element): Node[] =>
  node === quote ? [node] : [...pathTo(node.parentNode!, quote), node]

const firstInside = (node: Node): Node => (node.firstChild ? firstInside(node.firstChild) : node)

/** Takes away the blank lines that a cut leaves. */
function trimStart(part: Element): void {
  for (;;) {
    const first = firstInside(part)
    if (first === part || first.textContent?.trim() || (first as Element).matches?.(NEVER_EMPTY)) return
    ;(first as ChildNode).remove()
  }
}
