import { HOLDS_BLOCKS, styleOf } from './paragraphs.ts'

/**
 * The browser lays out a whole table anew with each row that is added to it. So one with thousands of cells is cut into
 * several, one below the other. Unseen copies of the longest texts give all of them the same columns.
 */

/** Cells. Nobody reads a table of that many in a mail; one that is exported may have them. */
const LONG = 4_000
const PART = 1_500
/** What a row counts for, if it has fewer: those of an endless newsletter hold a whole story each. */
const LEAST_OF_ROW = 4
/** In a wider table, the copies would take longer than its rows. */
const MAX_COLUMNS = 300
/** Letters. A longer text needs all the room that its column can get, and each part would lay out a copy of it. */
const LONGEST_COPY = 2_000

/** Marks the copies. */
export const MEASURES = 'data-measures'

interface LongTable {
  measures: HTMLElement
  /** In the part that rows are added to. */
  cells: number
  /** Rows that cells above them reach into. */
  spanned: number
}

/** Call it before each node that is put in, with the one that it is a copy of. */
export type TableCutter = (next: Node, source: Node) => void

/** `open` are the elements that the next node may go into, from the outermost on. */
export function tableCutter(open: Node[]): TableCutter {
  const tables = new Map<Node, LongTable | null>()

  function cut(table: LongTable): void {
    const level = levelOfTable(open)
    const ended = open[level] as HTMLTableElement
    const overlap = overlapOf(ended)
    open.at(-1)!.appendChild(unseenRow(ended.ownerDocument))
    for (let at = level; at < open.length; at++)
      open[at] = open[at - 1]!.appendChild(open[at]!.cloneNode(false))
    // Two, so that the next row has its colour.
    for (let n = 0; n < 2; n++) open.at(-1)!.appendChild(unseenRow(ended.ownerDocument))
    ended.dataset.goesBelow = ''
    const next = open[level] as HTMLTableElement
    next.dataset.wentBelow = ''
    next.style.setProperty('margin-top', `${-overlap}px`, 'important')
    const columns = ended.querySelectorAll(':scope > :is(colgroup, col)')
    next.prepend(...[...columns].map(column => column.cloneNode(true)), table.measures.cloneNode(true))
    table.cells = 0
  }

  return (next, source) => {
    if (source.nodeName !== 'TR') return
    const original = (source as Element).closest('table')!
    let table = tables.get(original)
    if (table === undefined) {
      table = isLong(original) && standsAlone(open) ? beginTable(original, next.ownerDocument!) : null
      tables.set(original, table)
      if (table) {
        const first = table.measures.cloneNode(true) as HTMLElement
        // The browser keeps the space around it, which may only be where two parts meet.
        first.style.display = 'table-footer-group'
        open[levelOfTable(open)]!.appendChild(first)
      }
    }
    if (!table) return
    // Rows often take turns in their colour.
    const isTurnOver = () => (open.at(-1) as Element).childElementCount % 2 === 0
    if (table.cells >= PART && table.spanned <= 0 && isTurnOver()) cut(table)
    table.cells += countOf(source as HTMLTableRowElement)
    table.spanned = rowsBelow(table.spanned, source as HTMLTableRowElement)
  }
}

const levelOfTable = (open: Node[]) => open.findLastIndex(({ nodeName }) => nodeName === 'TABLE')

/** A footer that is written above the rows would end the first part. */
const isLong = ({ rows, tFoot }: HTMLTableElement) =>
  rows.length > 0 && rows.length * countOf(rows[0]!) > LONG && !tFoot?.nextElementSibling

const countOf = ({ cells }: HTMLTableRowElement) => Math.max(LEAST_OF_ROW, cells.length)

/** Beside others, or in a line, its parts would not come to lie below each other. */
function standsAlone(open: Node[]): boolean {
  const level = levelOfTable(open)
  const { display, float, position } = styleOf(open[level]!)
  return (
    display === 'table' &&
    float === 'none' &&
    /static|relative/.test(position) &&
    HOLDS_BLOCKS.test(styleOf(open[level - 1]!).display)
  )
}

function beginTable(table: HTMLTableElement, document: Document): LongTable | null {
  const longest: { length: number; cell: HTMLTableCellElement }[] = []
  let spanned = 0
  for (const row of table.rows) {
    // Behind a cell of several columns, and below one of several rows, others stand in later ones.
    if (spanned <= 0) {
      for (const [column, cell] of [...row.cells].entries()) {
        if (cell.colSpan > 1) break
        const length = lineOf(cell)
        if (length > (longest[column]?.length ?? -1)) longest[column] = { length, cell }
      }
    }
    spanned = rowsBelow(spanned, row)
  }
  if (longest.length > MAX_COLUMNS || table.rows[0]!.cells.length > MAX_COLUMNS) return null
  const widest = document.createElement('tr')
  widest.append(...longest.map(({ cell }) => document.importNode(cell, true)))
  const measures = document.createElement('tbody')
  measures.setAttribute(MEASURES, '')
  measures.ariaHidden = 'true'
  measures.style.cssText = 'visibility: collapse !important; user-select: none !important'
  // The letters of a heading or a sum are often wider than others.
  const [first, last] = [table.rows[0]!, [...table.rows].at(-1)!].map(row => document.importNode(row, true))
  measures.append(first!, widest, last!)
  for (const cell of measures.querySelectorAll('td, th'))
    if (cell.textContent.length > LONGEST_COPY) cell.textContent = cell.textContent.slice(0, LONGEST_COPY)
  for (const element of measures.querySelectorAll('[id], [name], [rowspan]'))
    for (const name of ['id', 'name', 'rowspan']) element.removeAttribute(name)
  return { measures, cells: 0, spanned: 0 }
}

/** The styles of a mail's first and last row are not for those where two parts meet. */
function unseenRow(document: Document): HTMLElement {
  const row = document.createElement('tr')
  row.setAttribute(MEASURES, '')
  row.style.setProperty('display', 'none', 'important')
  return row
}

/** How many of them the cells of this row or of earlier ones reach into. */
const rowsBelow = (spanned: number, { cells }: HTMLTableRowElement) =>
  Math.max(0, spanned - 1, ...[...cells].map(({ rowSpan }) => (rowSpan || Infinity) - 1))

/** Of a picture or an inner table, for each letter that would take as much room. */
const LETTER = 7

/** About how long the longest line of a cell is. */
function lineOf(cell: Element): number {
  let longest = 0
  for (const inner of cell.firstElementChild ? cell.querySelectorAll('[width]') : [])
    longest = Math.max(longest, Number.parseInt(inner.getAttribute('width')!, 10) / LETTER || 0)
  for (let child = cell.firstChild; child; child = child.nextSibling)
    longest = Math.max(longest, (child.nodeValue ?? child.textContent!).length)
  return longest
}

/** Of the borders, or of the space between two rows, one stands at the end of a part and one where the next begins. */
function overlapOf(table: HTMLTableElement): number {
  const { borderCollapse, borderSpacing } = styleOf(table)
  if (borderCollapse === 'separate') {
    const spaces = table.dataset.wentBelow === undefined ? 3 : 2
    return spaces * Number.parseFloat(borderSpacing.split(' ').at(-1)!)
  }
  const last = [...table.rows].at(-1)?.cells[0]
  return last ? Number.parseFloat(styleOf(last).borderBottomWidth) : 0
}
