import { PART_MARK } from '#main/mime/shared/partMark.ts'

// A mail whose text stands in several parts is one page here, but each of them was written as a page of its own.

const PART = 'data-part'
/** Each is parsed by itself. */
const MAX_PARTS = 50
const PAGE_SELECTOR =
  /(?<![\w.#:\\[="'-])(?:(?:html|:root)[^\s>+~,()]*(?:\s*>\s*|\s+))?(?:html|body|:root)(?![\w-])/gi

/** Of pictures that only tell their server something. */
export const INVISIBLE = ':is([width="0"], [width="1"], [height="0"], [height="1"])'

export function partsOfBody(html: string): string[] {
  const parts = html.split(PART_MARK)
  return parts.length <= MAX_PARTS
    ? parts
    : [...parts.slice(0, MAX_PARTS - 1), parts.slice(MAX_PARTS - 1).join('')]
}

/** One page with the content of all, each in an element that stands for its own body. */
export function joinedPages(pages: readonly HTMLElement[]): HTMLElement {
  const [root] = pages as [HTMLElement]
  if (pages.length === 1) return root
  const document = root.ownerDocument
  const body = document.createElement('body')
  let isApart = false
  for (const [index, page] of pages.entries()) {
    for (const forged of page.querySelectorAll(`[${PART}]`)) forged.removeAttribute(PART)
    const part = document.createElement('div')
    part.setAttribute(PART, String(index))
    const text = bodyAsElement(page, document)
    // A photo between them may stand below, among the files. One blank line is enough then.
    isApart = trimBlankLines(text, 'firstChild') > 0 || isApart
    const isEmpty = !text.hasChildNodes()
    if (index > 0 && isApart && !isEmpty) part.style.marginTop = '1lh'
    // A single break only ends the last line.
    isApart = trimBlankLines(text, 'lastChild') > 1 || (isApart && isEmpty)
    part.append(...page.querySelectorAll('head > style'), text)
    body.append(part)
  }
  for (const { name } of [...root.attributes]) root.removeAttribute(name)
  root.replaceChildren(document.createElement('head'), body)
  return root
}

/** Removes those at one end, and returns how many there were. */
export function trimBlankLines(text: Element, end: 'firstChild' | 'lastChild'): number {
  const isBlank = (node: ChildNode | null): node is ChildNode =>
    node !== null &&
    !node.textContent!.trim() &&
    (node.nodeType !== Node.ELEMENT_NODE ||
      (node as Element).matches('br, :is(div, p):not([style], :has(:not(br)))'))
  let lines = 0
  for (let node = text[end]; isBlank(node); node = text[end]) {
    if (node.nodeType === Node.ELEMENT_NODE) lines++
    node.remove()
  }
  return lines
}

function bodyAsElement(page: HTMLElement, document: Document): HTMLElement {
  const element = document.createElement('div')
  const body = page.querySelector('body')
  for (const { name, value } of [...page.attributes, ...(body?.attributes ?? [])])
    element.setAttribute(name, value)
  standForBody(element, page)
  addColors(element.style, body)
  element.append(...(body?.childNodes ?? []))
  return element
}

/** Gives an element that takes the place of a page's body its own style and direction. */
export function standForBody(element: HTMLElement, page: HTMLElement): void {
  const body = page.querySelector('body')
  element.style.cssText = body?.style.cssText ?? ''
  // That of the sender's window; the text would end there, or go on without any.
  for (const name of ['height', 'max-height', 'min-height']) element.style.removeProperty(name)
  if ((body?.dir || page.dir) === 'rtl') element.dir = 'rtl'
}

/** Adds the colors that a body has by its attributes. The letters may be as light as what is behind them is dark. */
export function addColors(style: CSSStyleDeclaration, body: Element | null): void {
  style.backgroundColor ||= colorOf(body, 'bgcolor')
  // Light letters on a picture alone could not be read without it.
  if (style.backgroundColor) style.color ||= colorOf(body, 'text')
}

/** That of an attribute, as a style would have it. */
export const colorOf = (element: Element | null, name: string): string =>
  (element?.getAttribute(name) ?? '').replace(/^(?=[\da-f]{6}$)/i, '#')

/** The rules of a style sheet, for its own part alone. */
export function stylesOfPart(sheet: HTMLStyleElement, css: string): string {
  const part = sheet.closest(`[${PART}]`)?.getAttribute(PART)
  if (!part) return css
  const rules = new CSSStyleSheet()
  rules.replaceSync(css)
  confine(rules, `[${PART}="${part}"]`)
  return [...rules.cssRules].map(rule => rule.cssText).join('\n')
}

function confine(parent: CSSStyleSheet | CSSGroupingRule, part: string): void {
  for (const rule of parent.cssRules) {
    if (rule instanceof CSSStyleRule)
      rule.selectorText = selectorsIn(rule.selectorText)
        .map(selector => selector.replace(PAGE_SELECTOR, `${part} > div`))
        .map(selector => (selector.startsWith(part) ? selector : `${part} ${selector}`))
        .join()
    else if ('cssRules' in rule) confine(rule as CSSGroupingRule, part)
  }
}

/** One by one: the browser would try a list in brackets on every element. */
function selectorsIn(list: string): string[] {
  let depth = 0
  const selectors = ['']
  for (const [piece] of list.matchAll(/\\.|"(?:[^"\\]|\\.)*"|./gs)) {
    if ('(['.includes(piece)) depth++
    if (')]'.includes(piece)) depth--
    if (piece === ',' && depth === 0) selectors.push('')
    else selectors[selectors.length - 1] += piece
  }
  return selectors.map(selector => selector.trim())
}
