/** Where mail programs begin the earlier mails below a reply. */
const HISTORY_START = [
  'blockquote',
  '.gmail_quote',
  '.yahoo_quoted',
  '.moz-cite-prefix',
  '.protonmail_quote',
  '#appendonsend',
  '#divRplyFwdMsg',
].join(', ')
/** These programs put the earlier mails behind their mark, not into it. */
const REST_IS_HISTORY = '#appendonsend, #divRplyFwdMsg'
const MAX_CANDIDATES = 200

const QUOTE = 'blockquote, .gmail_quote, .yahoo_quoted, .protonmail_quote, [data-quote]'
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

/** Marks what a frame can fold. Returns whether there is any. */
export function markQuotedHistory(body: HTMLElement): boolean {
  const history = findQuotedHistory(body)
  for (const element of history) element.dataset.history = ''
  return history.length > 0
}

/**
 * The elements that hold the quoted history at the end of a reply. There are none when the sender
 * wrote nothing above the quote or something below it: then the quote is part of what they say.
 */
function findQuotedHistory(body: HTMLElement): HTMLElement[] {
  const outermost = new Set<Node>(
    [...body.querySelectorAll(HISTORY_START)].filter(
      element => !element.parentElement?.closest(HISTORY_START),
    ),
  )
  for (const start of [...outermost].slice(0, MAX_CANDIDATES) as HTMLElement[]) {
    const rest = nodesAfter(start, body)
    if (!start.matches(REST_IS_HISTORY) && rest.some(node => !outermost.has(node) && hasContent(node)))
      continue
    if (hasAnswersInside(start)) continue
    if (!hasTextBefore(start, body)) return []
    const elements = rest.filter(node => node.nodeType === Node.ELEMENT_NODE) as HTMLElement[]
    return [...emptyLinesBefore(start), start, ...elements]
  }
  return []
}

/** Some programs keep answers between the quoted lines in the element around the whole quote. */
function hasAnswersInside(start: HTMLElement): boolean {
  const quote = start.matches('blockquote') ? null : start.querySelector(':scope > blockquote')
  return (
    quote !== null &&
    nodesAfter(quote, start).some(node => node.nodeName !== 'BLOCKQUOTE' && hasContent(node))
  )
}

function emptyLinesBefore(start: HTMLElement): HTMLElement[] {
  const breaks: HTMLElement[] = []
  let node = start.previousSibling
  for (; node && !hasContent(node); node = node.previousSibling)
    if (node.nodeName === 'BR') breaks.push(node as HTMLElement)
  return breaks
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

function hasTextBefore(start: HTMLElement, body: HTMLElement): boolean {
  const range = body.ownerDocument.createRange()
  range.setStart(body, 0)
  range.setEndBefore(start)
  return range.toString().trim() !== ''
}
