/** The bar beside a quote. Few programs know a style that puts it where the text begins by itself. */
export const quoteBar = (isRightToLeft: boolean): string =>
  isRightToLeft
    ? 'padding: 1px 14px 1px 0; border: solid #c8ccd4; border-width: 0 2px 0 0'
    : 'padding: 1px 0 1px 14px; border-left: 2px solid #c8ccd4'

/** Writes the looks that the user's text has from the editor into it, for the programs of its readers. */
export function writeLooksOut(root: HTMLElement): void {
  const own = <E extends HTMLElement>(name: string) => [
    ...root.querySelectorAll<E>(`:scope > ${name}, :scope > :not([data-quote]) ${name}`),
  ]
  for (const quote of own('blockquote:not([style])'))
    quote.style.cssText = `margin: 8px 0; ${quoteBar(getComputedStyle(quote).direction === 'rtl')}`
  for (const { style } of own('pre')) style.whiteSpace ||= 'pre-wrap'

  const pictures = own<HTMLImageElement>('img')
  const widths = pictures.map(({ offsetWidth }) => offsetWidth)
  for (const [i, picture] of pictures.entries()) {
    if (!widths[i]) continue
    // Programs that ignore styles would show a screenshot as large as it was taken. Its height follows.
    picture.width = widths[i]
    // The one that was chosen last can have the focus.
    for (const name of ['height', 'tabindex']) picture.removeAttribute(name)
  }
}
