import {
  collapseWhitespace,
  looksLikeForwardDivider,
  looksLikeHistoryIntroTierB,
  looksLikeSenderLine,
  looksLikeSubjectLine,
  pointsBelow,
} from '#main/mime/shared/quoteDetection.ts'
import type { EarlierTexts } from '#main/threads/channels.ts'
import { folded, isDivider, isHeader, isIntro } from './mailHeads.ts'
import { areNotices, lastNewLine } from './saidBefore.ts'

const QUOTE = 'blockquote, .gmail_quote, .yahoo_quoted, .protonmail_quote, [data-quote]'
/** These programs put the earlier mails behind their mark, not into it. */
const REST_IS_HISTORY = '#appendonsend, #divRplyFwdMsg'
/** For style sheets. To ask it of each element would take the square of their number. */
export const QUOTED = `${QUOTE}, #appendonsend ~ *, #divRplyFwdMsg ~ *`

/** Tells of the elements of a mail whether they stand in one that it quotes, wherever that is. */
export function quotedIn(mail: HTMLElement): (element: Element) => boolean {
  const rest = new Set<Element>()
  let next = mail.querySelector(REST_IS_HISTORY)?.nextElementSibling
  for (; next; next = next.nextElementSibling) rest.add(next)
  return element => {
    for (let around: Element | null = element; around; around = around.parentElement)
      if (rest.has(around) || around.matches(QUOTE)) return true
    return false
  }
}

/** Word puts all that was written into it. What stands behind it was added by a server. */
const SHEET = '.WordSection1, .Section1'
/** Any other blockquote may be an address or a poem that the sender has indented. */
const SURE_QUOTE = 'blockquote:is([type=cite i], [cite], [class], [id]), .yahoo_quoted'
/** An answer may stand alone in the first box of a newsletter. */
const MIN_WARNING = 40
/** Each takes a moment to compare. */
const MAX_WARNINGS = 3
const BOX = 'table, [style*=background], [style*=border]'
/** Where the warning of a widespread gateway ends, which begins with the mail's own first words. */
const WARNING_END = 'ZjQcmQRYFpfptBannerEnd'
/** An earlier mail may begin with the names of its sender, date, recipients and subject. */
const HEADER_LINES = 5
const MIN_HEADERS = 3
/** As in "From: 9:30" and "From: 3 March". */
const TIME = /[:：]\s*\d/
const MAX_HEAD = 20
/** A header that has no name here, or the rest of many recipients. */
const MAY_STAND_IN_HEAD = /^[^:：]{1,30}[:：]|@/
const BREAKS_LINE =
  /^(?:address|article|blockquote|br|center|d[dlt]|div|h[1-6r]|li|[ou]l|p|pre|section|t(?:able|[dhr]))$/i

/** A line of a mail, or a whole quote. */
interface Piece {
  start: Node
  text: string
  kind: 'line' | 'quote' | 'rest'
}

/**
 * Marks the earlier mails at the end of a reply, which a frame can fold. Returns whether there are any: when the sender
 * wrote nothing above a quote or something below it, it is part of what they say. So is one with answers between its
 * lines, which the answered mail tells from its own.
 */
export function markQuotedHistory(
  body: HTMLElement,
  isPlainText: boolean,
  earlier: EarlierTexts | null,
): boolean {
  const pieces = piecesOf(body, isPlainText ? 'blockquote' : SURE_QUOTE)
  let first = startOfHistory(pieces)
  if (first === 0 || first === pieces.length) return false
  const answer = earlier ? lastAnswer(pieces, first, earlier) : undefined
  if (typeof answer === 'number') first = answer + 1 + startOfHistory(pieces.slice(answer + 1))
  else {
    // What they point to may be marked with a color alone.
    const above = pieces.slice(0, first).map(({ text }) => text)
    const pointers = above.filter(text => pointsBelow(folded(text)))
    if (pointers.length > 0 && (answer === undefined || !areNotices(pointers, earlier!))) return false
  }
  if (first === pieces.length) return false
  let start = pieces[first]!.start
  while (start.parentNode !== body && !nodesBefore(start).some(hasContent)) start = start.parentNode!
  const before = nodesBefore(start)
  const empty = before.slice(before.findLastIndex(hasContent) + 1)
  for (const node of [...empty, start, ...nodesAfter(start, body)]) mark(node)
  return true
}

/** Where the last answer stands in the history from `first` on; null without any, and undefined when that is of another mail. */
function lastAnswer(
  pieces: readonly Piece[],
  first: number,
  earlier: EarlierTexts,
): number | null | undefined {
  const sheet = pieces[first]!.start.parentElement?.closest(SHEET)
  const lines: Piece[] = []
  const places: number[] = []
  for (const [at, piece] of pieces.entries()) {
    if (at < first || (sheet && !sheet.contains(piece.start))) continue
    const inside = piece.kind === 'line' ? [piece] : piecesOf(piece.start as Element, null)
    for (const line of inside) {
      lines.push(line)
      places.push(at)
    }
  }
  const textsFrom = (start: number, end?: number) => lines.slice(start, end).map(({ text }) => text)
  let head = headLength(lines)
  head += textsFrom(head, head + MAX_HEAD).findIndex(text => text.includes(WARNING_END)) + 1
  // Gateways put their warnings above the answered mail.
  for (let warnings = 0; warnings < MAX_WARNINGS; warnings++) {
    const box = textsFrom(head, head + boxLength(lines.slice(head)))
    if (box.join('').length < MIN_WARNING || lastNewLine(box, earlier) !== undefined) break
    head += box.length
  }
  const last = lastNewLine(textsFrom(head), earlier)
  return typeof last === 'number' ? places[head + last] : last
}

/** How many lines at the beginning stand in a box of their own. */
function boxLength(lines: readonly Piece[]): number {
  const last = lines.at(-1)?.start
  let box: Element | null = null
  for (
    let around = lines[0]?.start.parentElement;
    around && !around.contains(last!);
    around = around.parentElement
  )
    if (around.matches(BOX)) box = around
  return box ? lines.findIndex(({ start }) => !box.contains(start)) : 0
}

/** How many lines at the beginning say whose words come next. */
function headLength(pieces: readonly Piece[]): number {
  const lines = pieces.slice(0, MAX_HEAD).map(({ text }) => text)
  if (isIntro(lines[0] ?? '')) return 1
  if (isIntro(lines.slice(0, 2).join(' '))) return 2
  let length = 0
  let [hasSender, hasSubject] = [false, false]
  for (const [at, line] of lines.entries()) {
    // Behind the last header may come a form, with answers in it.
    if (hasSender && looksLikeSubjectLine(folded(line))) {
      // "Importance: High" and its like have no blank line above them.
      let next = at + 1
      while (MAY_STAND_IN_HEAD.test(lines[next] ?? '') && isRightBelow(pieces[next - 1]!, pieces[next]!))
        next++
      return next
    }
    if (hasSender && hasSubject && !line.includes('@')) break
    hasSender ||= looksLikeSenderLine(folded(line))
    hasSubject ||= looksLikeSubjectLine(folded(line))
    if (isHeader(line) || isDivider(line)) length = at + 1
    else if (!MAY_STAND_IN_HEAD.test(line)) break
  }
  return length
}

/** Whether nothing but a line break parts the two. */
function isRightBelow(above: Piece, line: Piece): boolean {
  const between = new Range()
  between.setStartBefore(above.start)
  between.setEndBefore(line.start)
  const breaks = [...between.cloneContents().querySelectorAll('*')].filter(({ localName }) =>
    BREAKS_LINE.test(localName),
  )
  return breaks.length === 1 && breaks[0]!.localName === 'br'
}

function startOfHistory(pieces: readonly Piece[]): number {
  let first = pieces.findIndex((piece, at) => piece.kind === 'rest' || startsWithHeaders(pieces, at))
  if (first < 0) first = pieces.length
  else if (looksLikeForwardDivider(pieces[first - 1]?.text ?? '')) return pieces.length
  else if (isDivider(pieces[first - 1]?.text)) first--
  while (pieces[first - 1]?.kind === 'quote') first -= 1 + introLength(pieces.slice(0, first - 1))
  return first
}

/** A timetable has such lines, too, but no subject. */
function startsWithHeaders(pieces: readonly Piece[], at: number): boolean {
  if (!isHeader(pieces[at]!.text)) return false
  const headers = pieces.slice(at, at + HEADER_LINES).filter(({ text }) => isHeader(text))
  const lines = headers.map(({ text }) => folded(text))
  const sender = lines.findIndex(line => looksLikeSenderLine(line) && !TIME.test(line))
  if (sender < 0 || lines.length < MIN_HEADERS || !lines.some(looksLikeSubjectLine)) return false
  const mayStandAbove = (line: string) => /\d/.test(line) || looksLikeSubjectLine(line)
  return lines.slice(0, sender).every(mayStandAbove) || isDivider(pieces[at - 1]?.text)
}

/** How many lines at the end say whose words come next. Plain text may have broken them in two. */
function introLength(pieces: readonly Piece[]): number {
  const [above, last] = [pieces.at(-2), pieces.at(-1)]
  if (last?.kind !== 'line') return 0
  if (isIntro(collapseWhitespace(last.text))) return 1
  const both = collapseWhitespace(`${above?.text} ${last.text}`)
  return above?.kind === 'line' && looksLikeHistoryIntroTierB(both, folded(both)) ? 2 : 0
}

/** The lines and quotes of a mail, in their order. `quotes` matches what is surely one; with null, all are lines. */
function piecesOf(parent: Element, quotes: string | null): Piece[] {
  const pieces: Piece[] = []
  let isInLine = false

  function add(start: Node, kind: Piece['kind'], text = ''): void {
    pieces.push({ start, text, kind })
    isInLine = kind === 'line'
  }

  function readElement(element: Element): void {
    const breaksLine = BREAKS_LINE.test(element.localName)
    if (breaksLine) isInLine = false
    if (quotes && element.matches(quotes)) add(element, 'quote')
    else if (quotes && element.matches(REST_IS_HISTORY)) add(element, 'rest')
    else if (quotes && element.localName === 'blockquote') {
      const inner = piecesOf(element, quotes)
      // Editors that indent a paragraph say that it has no line at its side.
      const isIndent = (element as HTMLElement).style.borderStyle === 'none'
      if (!isIndent && (introLength(pieces) || introLength(inner.slice(0, 1)))) add(element, 'quote')
      else for (const piece of inner) pieces.push(piece)
    } else {
      if (element.localName === 'img' && !isInLine) add(element, 'line')
      for (const node of element.childNodes) read(node)
    }
    if (breaksLine) isInLine = false
  }

  function read(node: Node): void {
    if (node.nodeType === Node.ELEMENT_NODE && node.nodeName !== 'STYLE') readElement(node as Element)
    if (node.nodeType !== Node.TEXT_NODE) return
    if (isInLine) pieces.at(-1)!.text += node.nodeValue
    else if (hasContent(node)) add(node, 'line', node.nodeValue!)
  }

  for (const node of parent.childNodes) read(node)
  for (const piece of pieces) piece.text = collapseWhitespace(piece.text)
  return pieces
}

function mark(node: Node): void {
  let element = node as HTMLElement
  if (node.nodeType === Node.TEXT_NODE) {
    element = node.ownerDocument!.createElement('span')
    node.parentNode!.replaceChild(element, node)
    element.append(node)
  }
  if (element.dataset) element.dataset.history = ''
}

function nodesBefore(node: Node): Node[] {
  const siblings = [...node.parentNode!.childNodes]
  return siblings.slice(0, siblings.indexOf(node as ChildNode))
}

function nodesAfter(start: Node, body: Node): Node[] {
  const nodes: Node[] = []
  for (let level: Node | null = start; level && level !== body; level = level.parentNode) {
    for (let next = level.nextSibling; next; next = next.nextSibling) nodes.push(next)
  }
  return nodes
}

function hasContent(node: Node): boolean {
  if (node.nodeName === 'STYLE') return false
  return Boolean(
    node.textContent?.trim() || node.nodeName === 'IMG' || (node as Element).querySelector?.('img'),
  )
}
