import type Squire from 'squire-rte'
import { escapeHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import { INVISIBLE } from '#pages/reading/frame/mailParts.ts'
import { leaveLink } from './editorCommands.ts'
import { dropIdleStyles } from './idleStyles.ts'
import { dropForeignMarks } from './longQuotes.ts'
import { isLight } from './markedText.ts'
import { inLines, keepingSignature } from './signatureLines.ts'
import { writeSignsOut } from './symbolFonts.ts'

/** Copied text may bring a picture of itself along. A copied picture brings HTML that only says where it came from. */
export function isTextCopied(copied: DataTransfer): boolean {
  const has = (type: string) => copied.types.includes(type)
  if (!has('text/html')) return has('text/rtf') && has('text/plain')
  if (!has('text/plain') && !has('text/rtf')) return false
  const { body } = new DOMParser().parseFromString(copied.getData('text/html'), 'text/html')
  return body.textContent.trim() !== '' || body.querySelectorAll('img').length !== 1
}

/** Squire asks for a pasted text in a way that lets the next letters overtake it. */
export function answerAtOnce(copied: DataTransfer): void {
  const items = Array.from(copied.items, ({ type }) => ({
    type,
    getAsString: (take: (text: string) => void) => take(copied.getData(type)),
  }))
  Object.defineProperty(copied, 'items', { value: items })
}

let copiedHere = ''

/** What is cut or copied here, and may come back. */
export function noteCopied(html: string): string {
  copiedHere = html
  return html
}

/** Code, and patches above all, mean something else without their tabs and the blanks at the ends of their lines. */
const MEANT_BLANKS = /\t|^ | \r?\n/m

/** Squire holds the columns of a table for a line, which would show above the table. Of a list it can leave one without points. */
const STRAY = 'colgroup > br, :is(ol, ul):not(:has(:not(br)), [data-quote] *)'

const elementOf = (node: Node): Element =>
  node.nodeType === Node.ELEMENT_NODE ? (node as Element) : node.parentElement!
export const elementAt = ({ startContainer }: Range): Element => elementOf(startContainer)

/** What Squire would do to pasted text that surprises somebody who writes a mail. */
export function setPasting(squire: Squire): void {
  const insertPlainText = squire.insertPlainText.bind(squire)
  squire.insertPlainText = (text, isPaste) => {
    const { startContainer: node } = squire.getSelection()
    // The blank behind "1." or "*", which begins a list. Behind a format, Squire would not take it out again.
    if (!isPaste && text === ' ' && node.nodeType === Node.TEXT_NODE) {
      const line = node as Text
      line.appendData('\u00a0')
      squire.setSelection(caretAt(line, line.length))
      return squire
    }
    if (!isPaste || !MEANT_BLANKS.test(text) || squire.hasFormat('PRE')) return insertPlainText(text, isPaste)
    const lines = text
      .split(/\r?\n/)
      .map(line => (line ? `<span style="white-space: pre-wrap">${escapeHtml(line)}</span>` : '<br>'))
    return squire.insertHTML(`<div>${lines.join('</div><div>')}</div>`, isPaste)
  }

  squire.addEventListener('willPaste', event => {
    const { fragment } = (event as CustomEvent<{ fragment?: DocumentFragment }>).detail
    if (!fragment) return
    dropHidden(fragment)
    makeLists(fragment)
    dropThemeColors(fragment)
    const code = lineOfCode(fragment)
    if (code) fragment.replaceChildren(code.textContent)
    else if (squire.getSelection().startContainer.textContent !== '') dropColorsOfFirstLine(fragment)
    fitLines(fragment, squire.getSelection().commonAncestorContainer)
    writeSignsOut(fragment)
    dropIdleStyles(fragment, getComputedStyle(squire.getRoot()))
    if (dropForeignMarks(fragment))
      useToast().add({ type: 'warning', message: t('compose.window.incompleteSource'), timeoutMs: 0 })
    if (dropUnseenPictures(fragment))
      useToast().add({
        type: 'warning',
        message: t('editor.picturesLeftOut'),
        timeoutMs: 0,
        key: 'picturesLeftOut',
      })
  })
  // An address makes the selected words a link. The next letter would replace them.
  squire.addEventListener('paste', () => {
    if (!squire.getSelection().collapsed) leaveLink(squire)
  })
  const insertHTML = squire.insertHTML.bind(squire)
  squire.insertHTML = (html, isPaste) => {
    const wasInBox = boxAtCaret(squire) !== null
    keepingSignature(squire.getRoot(), () => insertHTML(html, isPaste))
    for (const stray of squire.getRoot().querySelectorAll(STRAY)) if (!stray.textContent) stray.remove()
    const { startContainer, startOffset } = squire.getSelection()
    if (changeTexts(squire.getRoot(), withBlanks)) squire.setSelection(caretAt(startContainer, startOffset))
    const box = boxAtCaret(squire)
    if (box && !wasInBox && endsAtCaret(box, squire.getSelection())) goBehind(squire, box)
    // Nobody could write above it, nor delete it.
    const first = squire.getRoot().firstElementChild
    if (first?.matches('table')) first.before(squire.createDefaultBlock())
    return squire
  }
}

/** Squire drops the white space at both ends of a line, even where it shows: it passes for letters until it is inserted. */
export function holdBlanks(nodes: DocumentFragment, html: string): DocumentFragment {
  changeTexts(nodes, withHeldBlanks)
  if (html.includes(COPIED_IN_EDITOR)) holdOuterBlanks(nodes)
  return nodes
}

/** Squire's own sign. */
const COPIED_IN_EDITOR = '<!-- squire -->'

/** What was copied from the middle of one line to that of another begins and ends with the blanks between its words and theirs. */
function holdOuterBlanks(nodes: DocumentFragment): void {
  const texts = document.createTreeWalker(nodes, NodeFilter.SHOW_TEXT)
  const first = texts.nextNode() as Text | null
  if (!first) return
  while (texts.nextNode());
  const last = texts.currentNode as Text
  first.data = first.data.replace(/^ /, '\ufdd0')
  last.data = last.data.replace(/ $/, '\ufdd0')
}

const withHeldBlanks = (text: Text): string =>
  text.parentElement?.closest('pre, [style*="white-space: pre"], [style*="white-space-collapse: preserve"]')
    ? text.data.replace(/^[ \t]+|[ \t]+$/g, ends => ends.replaceAll(' ', '\ufdd0').replaceAll('\t', '\ufdd1'))
    : text.data
const withBlanks = ({ data }: Text): string => data.replaceAll('\ufdd0', ' ').replaceAll('\ufdd1', '\t')

/** Returns whether there was any to change. */
function changeTexts(root: Node, change: (text: Text) => string): boolean {
  const texts = root.ownerDocument!.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  let isChanged = false
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const data = change(text)
    if (data === text.data) continue
    text.data = data
    isChanged = true
  }
  return isChanged
}

function caretAt(container: Node, offset: number): Range {
  const caret = container.ownerDocument!.createRange()
  caret.setStart(container, offset)
  return caret
}

/** Such as hidden rows of a table: who does not see them does not mean to send them. */
function dropHidden(pasted: DocumentFragment): void {
  for (const element of pasted.querySelectorAll<HTMLElement>('[style*="display" i]'))
    if (element.style.display === 'none') element.remove()
}

/** A bullet, or a plain number or letter. HTML can't count others, such as "2.1" or "Part 3:". */
const MARK = /^(?:\D|\(?(\d+|[a-z]|[ivx]+)[.)])$/i

/** Word processors copy the points of a list as paragraphs that begin with their bullets: an Enter would add no point. */
function makeLists(pasted: DocumentFragment): void {
  const points = [...pasted.querySelectorAll<HTMLElement>('p[style*="mso-list:"]')].map(point => {
    const mark = point.firstElementChild
    const [, level] = /mso-list:[^;]*\blevel(\d)/.exec(point.getAttribute('style')!) ?? []
    return { point, mark, level: Number(level), found: MARK.exec(mark?.textContent.trim() ?? '') }
  })
  if (!points.every(({ level, found }) => level && found)) return
  /** The list that the last point is in, behind those around it. */
  let open: HTMLElement[] = []
  for (const { point, mark, level, found } of points) {
    const number = found![1]
    const kind = number ? 'ol' : 'ul'
    if (point.previousElementSibling !== open[0]) open = []
    open.length = Math.min(open.length, level)
    if (open.length === level && (number === '1' || open.at(-1)!.localName !== kind)) open.pop()
    while (open.length < level) {
      const list = document.createElement(kind)
      if (open.length > 0) open.at(-1)!.append(list)
      else point.before(list)
      open.push(list)
      if (Number(number) > 1) list.setAttribute('start', number!)
      if (/^[ai]$/i.test(number ?? '')) list.setAttribute('type', number!)
    }
    mark!.remove()
    const item = document.createElement('li')
    const { fontFamily, fontSize, color } = point.style
    Object.assign(item.style, { fontFamily, fontSize, color })
    item.append(...point.childNodes)
    open.at(-1)!.append(item)
    point.remove()
  }
}

/** A word or line out of a code editor comes as a block with colors, which would be those of whatever is written next. */
function lineOfCode({ children: [block, more] }: DocumentFragment): Element | null {
  if (more || !block?.matches('div') || !isCode(block as HTMLElement)) return null
  const [line, next] = block.children
  return !next && line?.matches('div') ? line : null
}

const MORE_THAN_LINES = ':is(div, p) :is(div, p), table, ul, ol, pre, blockquote, h1, h2, h3, h4, h5, h6, hr'
const INDENTED = /^[\ufdd0\ufdd1]/
const hasContent = (line: Element) => line.textContent.trim() !== '' || line.querySelector('img') !== null

/**
 * Lines that are pasted into a list are its points, and those in a cell of a table stay there. Squire would put them below
 * the list, whose empty point it takes away, and part the table.
 */
function fitLines(pasted: DocumentFragment, place: Node): void {
  const around = elementOf(place).closest('ol, ul, td, th')
  const hasLines = [...pasted.children].some(line => line.matches('div, p'))
  if (!around || !hasLines || pasted.querySelector(MORE_THAN_LINES)) return
  const all = [...inLines(pasted).children]
  const lines = all.filter(hasContent)
  if (lines.length === 0 || lines.some(line => INDENTED.test(line.textContent))) return
  if (around.matches('td, th')) {
    const text = document.createElement('span')
    for (const line of all)
      text.append(...(hasContent(line) ? line.childNodes : []), document.createElement('br'))
    text.lastChild!.remove()
    return pasted.replaceChildren(text)
  }
  let points = around.cloneNode() as Element
  for (const line of lines) {
    const point = document.createElement('li')
    point.append(...line.childNodes)
    points.append(point)
  }
  for (let outer = around.parentElement!; outer.matches('ol, ul'); outer = outer.parentElement!) {
    const list = outer.cloneNode() as Element
    list.append(points)
    points = list
  }
  pasted.replaceChildren(points)
}

const UNSEEN = 'img:not([src^="data:"], [data-long-quote])'
const REMOTE_URL = /url\(\s*(?!["']?data:)(?:"([^"]*)"|'([^']*)'|([^\s"'()]*))\s*\)/gi

/**
 * Pictures from the web, or from the disk of another program, are not shown here, but their readers would see them, and
 * their servers would hear of it. Those of a quoted mail may be moved. Returns whether the user will miss any.
 */
function dropUnseenPictures(pasted: DocumentFragment): boolean {
  const isMoved = (address: string | null) =>
    Boolean(address) && copiedHere.includes(address!.replaceAll('&', '&amp;'))
  const unseen = [...pasted.querySelectorAll<HTMLImageElement>(UNSEEN)].filter(
    picture => !isMoved(picture.getAttribute('src')),
  )
  for (const element of pasted.querySelectorAll('[background]:not([background^="data:"])'))
    if (!isMoved(element.getAttribute('background'))) element.removeAttribute('background')
  for (const { style } of pasted.querySelectorAll<HTMLElement>('[style*="url(" i]'))
    style.cssText = style.cssText.replace(REMOTE_URL, (found, double, single, bare) =>
      isMoved(double ?? single ?? bare) ? found : 'none',
    )
  // Many sites show emojis that way.
  for (const picture of unseen) picture.replaceWith(isEmoji(picture.alt) ? picture.alt : '')
  return unseen.some(picture => !picture.matches(INVISIBLE) && !isEmoji(picture.alt))
}

const isEmoji = (text: string): boolean => /^\p{RGI_Emoji}+$/v.test(text)

/**
 * Black or white text without a background has its color from the page that it was copied from, and may be unreadable here
 * or at its reader's. The white behind dark text is that page, too.
 */
function dropThemeColors(pasted: DocumentFragment): void {
  for (const element of pasted.querySelectorAll<HTMLElement>('[style]')) {
    if (isPage(element)) element.style.backgroundColor = ''
    if (isBlackOrWhite(element.style.color) && !isPainted(element)) element.style.color = ''
  }
}

/**
 * The first line joins the one at the caret, without the background that its block had. The colors of a dark code editor
 * can't be read there, nor can white words.
 */
function dropColorsOfFirstLine(pasted: DocumentFragment): void {
  let line = pasted.firstElementChild
  while (line?.firstElementChild?.matches('div, p')) line = line.firstElementChild
  if (!line?.matches('div:not(:has(div, table, ul, ol)), p')) return
  let block: HTMLElement | null = line as HTMLElement
  while (block && !hasBackground(block)) block = block.parentElement
  if (!block) return
  const { backgroundColor } = block.style
  const isDark = /^rgba?\(\d/.test(backgroundColor) && !isLight(backgroundColor)
  for (const { style } of line.querySelectorAll<HTMLElement>('[style]'))
    if (isDark || isBlackOrWhite(style.color)) style.color = ''
}

/** White with other backgrounds around or in it belongs to them, as in a table. */
function isPage(element: HTMLElement): boolean {
  const { style, parentElement: around } = element
  if (!/^(?:white|rgb\(255, 255, 255\))$/.test(style.backgroundColor) || (around && isPainted(around)))
    return false
  return !Array.from(element.querySelectorAll<HTMLElement>('[style], [bgcolor]')).some(hasBackground)
}

function isBlackOrWhite(color: string): boolean {
  const parts = color.match(/\d+/g)?.slice(0, 3).map(Number)
  if (!parts) return /^(?:black|white|windowtext|canvastext)$/i.test(color)
  return parts.every(part => part < 64) || parts.every(part => part > 200)
}

/** One that the page behind shows through says nothing of the text's color. */
const SHEER = /^(?:transparent|initial)$|^rgba.*, 0(?:\.[0-4]\d*)?\)$/

function hasBackground(element: HTMLElement): boolean {
  const { backgroundColor, backgroundImage } = element.style
  const isCovered = backgroundColor !== '' && !SHEER.test(backgroundColor)
  return isCovered || backgroundImage.includes('(') || element.hasAttribute('bgcolor')
}

/** A color means something together with the others around it. */
function isPainted(element: HTMLElement): boolean {
  if (hasBackground(element)) return true
  const around = element.parentElement
  return around !== null && (around.style.color !== '' || isPainted(around))
}

/** The outermost table, or block of lines from a code editor or with a background. No new line leads out of it. */
function boxAtCaret(squire: Squire): Element | null {
  let box: Element | null = null
  for (let node: Node | null = squire.getSelection().startContainer; node; node = node.parentNode) {
    const hasLines = node.nodeName === 'DIV' && (node as Element).querySelector(':scope > div') !== null
    const isBlock = hasLines && (hasBackground(node as HTMLElement) || isCode(node as HTMLElement))
    if (node.nodeName === 'TABLE' || isBlock) box = node as Element
  }
  return box
}

const isCode = ({ style }: HTMLElement): boolean => style.whiteSpace === 'pre'

/** What stood behind the caret before a paste stands in the last line of what was pasted. */
function endsAtCaret(box: Element, caret: Range): boolean {
  const rest = caret.cloneRange()
  rest.setEndAfter(box)
  return !rest.toString()
}

/** Spreadsheets put small text around theirs, which is not for what follows. */
export function goBehind(squire: Squire, box: Element): void {
  let pasted = box
  while (!pasted.parentElement!.matches('#text, blockquote')) pasted = pasted.parentElement!
  const next = pasted.nextElementSibling
  const isLine = next?.matches('div:not([data-signature], [data-quote], :has(div, table))')
  const line = isLine ? next! : squire.createDefaultBlock()
  if (!isLine) pasted.after(line)
  squire.setSelection(caretAt(line, 0))
}
