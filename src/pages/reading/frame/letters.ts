import { colorOf } from './mailParts.ts'
import { QUOTED } from './quotedHistory.ts'

/** Enough of a mail to tell what it is. */
const MAX_TEXT = 3_000
/** Its sender has laid this out. A letter has single tables, too, but no long texts side by side. */
const LAYOUT = 'table table, table[align=center i], center'
const COLUMN = 'td:not(:only-child)'
const LONG_TEXT = 60
/** A letter may have it in a signature, or in a notice that a server put there. */
const MAX_LAID_OUT = 500
/** As much text as a link on a strong color stands for: few letters have a button, and most newsletters do. */
const BUTTON = 2_500
const STRONG = 150
/** Some senders put a summary for the list of mails in front of their text, and hide it so. */
const MIN_FONT_SIZE = 3
const NEARLY_WHITE = 245

/**
 * Whether a mail is a letter, which may take the theme of the app, or a page, which keeps the colors that its sender
 * chose. Most of the text of a page stands on a color, in columns, in the middle or in tables within tables.
 */
export function isLetter(mail: HTMLElement): boolean {
  const view = mail.ownerDocument.defaultView!
  let plain = 0
  let laidOut = 0

  function count(element: Element, isInPage: boolean, isInTable: boolean, isInColumn: boolean): void {
    const style = view.getComputedStyle(element)
    if (style.display === 'none' || style.opacity === '0') return
    // Its letters have the colors that this needs.
    if (style.backgroundImage !== 'none') laidOut = Infinity
    const isPage = isInPage || element.matches(LAYOUT) || (!isInTable && isColored(style))
    if (isColored(style, STRONG) && element.matches('a, a *, :has(> a)') && element.textContent.trim())
      laidOut += BUTTON
    const isTable = isInTable || element.localName === 'table'
    const isColumn = isInColumn || element.matches(COLUMN)
    for (const node of element.childNodes) {
      if (plain + laidOut > MAX_TEXT) return
      if (node.nodeType === Node.ELEMENT_NODE && !(node as Element).matches(QUOTED))
        count(node as Element, isPage, isTable, isColumn)
      if (node.nodeType !== Node.TEXT_NODE || Number.parseFloat(style.fontSize) < MIN_FONT_SIZE) continue
      const { length } = node.nodeValue!.trim()
      if (isPage || (isColumn && length > LONG_TEXT)) laidOut += length
      else if (!isColumn) plain += length
    }
  }

  count(mail, false, false, false)
  return laidOut === 0 || plain > Math.max(0, laidOut - MAX_LAID_OUT) / 4
}

function isColored({ display, backgroundColor }: CSSStyleDeclaration, lightest = NEARLY_WHITE): boolean {
  const [red = 0, green = 0, blue = 0, alpha = 1] = backgroundColor.match(/[\d.]+/g)!.map(Number)
  return display !== 'inline' && alpha > 0 && Math.min(red, green, blue) < lightest
}

/** These follow the theme by themselves. */
const OF_THEME = /current|text|window|canvas|button|field/i
const ATTRIBUTES = { color: 'color', text: 'color', bgcolor: 'background-color' }
/** Black becomes white, white the black of the app, red stays red, and what a yellow pen has marked is still seen. */
const inTheme = (color: string) =>
  `light-dark(${color}, oklch(from ${color} calc(0.955 - (0.75 - 0.7 * c) * l * l * l) c h))`

/**
 * Makes the colors of a letter follow the theme. A page that it quotes or passes on keeps its own. The elements stay as
 * they are, so that they are copied with the colors that their sender gave them.
 */
export function turnColors(page: Document): void {
  for (const quote of page.querySelectorAll<HTMLElement>(QUOTED))
    if (!isLetter(quote)) quote.dataset.page = ''
  keepLogos(page)
  for (const { cssRules } of [...page.styleSheets].slice(1)) turnRules(cssRules)
  const { sheet } = page.head.appendChild(page.createElement('style'))
  // Written as text, a color could end its rule and begin others.
  const addRule = (selector: string, colors: (readonly [name: string, color: string])[], priority = '') => {
    const { style } = sheet!.cssRules[sheet!.insertRule(`${selector} {}`)] as CSSStyleRule
    for (const [name, color] of colors) style.setProperty(name, inTheme(color), priority)
  }
  for (const [attribute, property] of Object.entries(ATTRIBUTES))
    for (const [value, element] of firstOfEach(page, attribute))
      addRule(value, [[property, colorOf(element, attribute)]])
  // Nothing could win over these.
  for (const { style } of page.querySelectorAll<HTMLElement>('[style*="!important"]'))
    for (const [name, color] of colorsOf(style)) style.setProperty(name, color)
  for (const [value, { style }] of firstOfEach(page, 'style')) {
    const colors = colorsOf(style)
    if (colors.length > 0) addRule(value, colors, 'important')
  }
}

/** A white one could not be seen if the strong color behind it turned pale. */
function keepLogos(page: Document): void {
  const passed = new Set<Element>()
  for (const picture of page.images) {
    let around = picture.parentElement
    while (around && around !== page.body && !passed.has(around)) {
      passed.add(around)
      const style = getComputedStyle(around)
      if (isColored(style, STRONG)) around.dataset.colored = ''
      around = isColored(style, 256) ? null : around.parentElement
    }
  }
}

/** For each value of an attribute its selector, and the first element that has it. */
function firstOfEach(page: Document, attribute: string): [selector: string, element: HTMLElement][] {
  const first = new Map<string, HTMLElement>()
  for (const element of page.querySelectorAll<HTMLElement>(`[${attribute}]`)) {
    const value = element.getAttribute(attribute)!
    if (!first.has(value)) first.set(value, element)
  }
  return [...first].map(([value, element]) => [`:where([${attribute}=${CSS.escape(value)}])`, element])
}

function turnRules(rules: CSSRuleList): void {
  for (const rule of rules) {
    const { style, cssRules } = rule as CSSStyleRule
    if (style)
      for (const [name, color] of colorsOf(style))
        style.setProperty(name, inTheme(color), style.getPropertyPriority(name))
    if (cssRules) turnRules(cssRules)
  }
}

const colorsOf = (style: CSSStyleDeclaration) =>
  [...style]
    .filter(name => name.endsWith('color'))
    .map(name => [name, style.getPropertyValue(name)] as const)
    .filter(([, color]) => !OF_THEME.test(color))
