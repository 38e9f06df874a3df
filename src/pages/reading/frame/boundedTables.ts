/** An honest table fills its places, so it has no more of them than a mail has elements. */
const MAX_PLACES = 100_000
/** Each item looks for its number among all before it. */
const MAX_LIST_ITEMS = 2_000
const MAX_NUMBERED_ITEMS = 300
/** Each makes the browser lay out the page anew when it starts. */
const MAX_MARQUEES = 20

/** Takes the spans out of tables that claim more rows and columns than the browser can lay out, and bounds lists and what moves. */
export function boundTables(root: HTMLElement): void {
  for (const table of root.querySelectorAll('table')) {
    if (columnsOf(table) * table.rows.length <= MAX_PLACES) continue
    // Joined borders are worked out for each place, even an empty one.
    table.style.setProperty('border-collapse', 'separate', 'important')
    for (const element of table.querySelectorAll('[colspan], [rowspan], [span]'))
      for (const name of ['colspan', 'rowspan', 'span']) element.removeAttribute(name)
  }
  for (const item of [...root.querySelectorAll('li[value]')].slice(MAX_NUMBERED_ITEMS))
    item.removeAttribute('value')
  for (const item of [...root.querySelectorAll('li')].slice(MAX_LIST_ITEMS))
    item.style.setProperty('display', 'block', 'important')
  for (const marquee of [...root.querySelectorAll('marquee')].slice(MAX_MARQUEES)) {
    const block = root.ownerDocument.createElement('div')
    block.append(...marquee.childNodes)
    marquee.replaceWith(block)
  }
}

function columnsOf(table: HTMLTableElement): number {
  const declared = [
    ...table.querySelectorAll<HTMLTableColElement>(':scope > colgroup, :scope > colgroup > col'),
  ]
  let most = declared.reduce((sum, { span }) => sum + span, 0)
  /** How many columns the cells of earlier rows reach down into, and where they end. */
  let taken = 0
  const ending = new Map<number, number>()
  for (const [index, { cells }] of [...table.rows].entries()) {
    taken -= ending.get(index) ?? 0
    const spans = [...cells].map(({ colSpan, rowSpan }) => ({ colSpan, rowSpan: rowSpan || Infinity }))
    most = Math.max(
      most,
      spans.reduce((sum, { colSpan }) => sum + colSpan, taken),
    )
    for (const { colSpan, rowSpan } of spans) {
      if (rowSpan === 1) continue
      taken += colSpan
      ending.set(index + rowSpan, (ending.get(index + rowSpan) ?? 0) + colSpan)
    }
  }
  return most
}
