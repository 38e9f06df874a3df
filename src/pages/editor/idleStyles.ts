/** The editor gives them a look that their readers do not see. */
const WITH_A_LOOK = 'a, blockquote, img, pre'
/** What a table can say for all of its cells. */
const OF_ALL_CELLS = ['font-family', 'font-size', 'white-space']
const BORDER = /^border-(?:top|right|bottom|left)(?=-(?:width|style|color)$)/
const LINE = /^(?:border-(?:top|right|bottom|left)|text-decoration)$/

/**
 * Takes out the styles that change nothing. Spreadsheets and browsers copy all that they know of each cell, and large
 * providers show only the first 100 kB of a mail. `font` is that of the text around it.
 */
export function dropIdleStyles(pasted: DocumentFragment, font: CSSStyleDeclaration): void {
  for (const table of pasted.querySelectorAll('table')) joinStylesOfCells(table)
  // Outside of the text, which has styles of its own here.
  const holder = pasted.ownerDocument.createElement('div')
  holder.style.all = 'initial'
  Object.assign(holder.style, { display: 'none', fontFamily: font.fontFamily, fontSize: font.fontSize })
  holder.append(pasted)
  pasted.ownerDocument.body.append(holder)
  const elements = [...holder.querySelectorAll<HTMLElement>(`[style]:not(${WITH_A_LOOK})`)]
  const bare = elements.map(element => {
    const twin = element.cloneNode() as HTMLElement
    twin.removeAttribute('style')
    element.after(twin)
    return twin
  })
  // Cells can have the color of a line that their table does not show.
  const areColorsShared = holder.querySelector('[style*="-color: inherit"]') !== null
  const idle = elements.map((element, i) =>
    idleStyles(element, bare[i]!).filter(name => !(areColorsShared && /^border.*color$/.test(name))),
  )
  for (const [i, element] of elements.entries()) {
    bare[i]!.remove()
    for (const name of idle[i]!) element.style.removeProperty(name)
    if (element.style.length === 0) element.removeAttribute('style')
  }
  pasted.append(...holder.childNodes)
  holder.remove()
}

function joinStylesOfCells(table: HTMLTableElement): void {
  const cells = [...table.querySelectorAll<HTMLElement>('td, th')]
  const haveAll = (name: string) => cells.every(({ style }) => style.getPropertyValue(name))
  // The first ones are often a head that looks different.
  for (const name of OF_ALL_CELLS.filter(haveAll))
    table.style.setProperty(name, cells.at(-1)?.style.getPropertyValue(name) ?? '')
  if (haveAll('padding-left')) table.removeAttribute('cellpadding')
  // Names of styles that did not come along.
  for (const cell of cells) cell.removeAttribute('class')
}

function idleStyles(element: HTMLElement, bare: HTMLElement): string[] {
  const [own, without] = [element.computedStyleMap(), bare.computedStyleMap()]
  const isSame = (name: string) => String(own.get(name)) === String(without.get(name))
  const names = [...element.style]
  const idle = names.filter(name => {
    // On a background, text without a color would change with the theme of the reader.
    if (name === 'color') return false
    if (name === 'box-sizing') return !element.style.width && !element.style.height
    const whole = wholeOf(name)
    return (
      names.every(other => wholeOf(other) !== whole || isSame(other)) ||
      (LINE.test(whole) && !hasLine(own, whole) && !hasLine(without, whole))
    )
  })
  // Without it, the others take three times the room.
  return idle.some(name => BORDER.test(name)) ? idle : idle.filter(name => !name.startsWith('border-image'))
}

/** Other programs may not know these parts by themselves. */
function wholeOf(name: string): string {
  if (name.startsWith('text-wrap')) return 'white-space'
  return (BORDER.exec(name) ?? /^(?:white-space|text-decoration)/.exec(name))?.[0] ?? name
}

function hasLine(styles: StylePropertyMapReadOnly, name: string): boolean {
  if (name === 'text-decoration') return String(styles.get('text-decoration-line')) !== 'none'
  const [style, width] = [`${name}-style`, `${name}-width`].map(part => String(styles.get(part)))
  return !/^(?:none|hidden)$/.test(style!) && width !== '0px'
}
