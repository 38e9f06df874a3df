import { endsLine, flowOf, HOLDS_BLOCKS, styleOf } from './paragraphs.ts'

/**
 * For another width or other letters the browser lays out all of a mail at once, which holds the window if it is long.
 * So a long one lies in unseen boxes: those out of sight keep their size at first, and take on the new one a few at a
 * time. They are slots of shadow trees, where no style of the mail reaches them, and nobody who copies it.
 */

/** What lies in one, as portions are weighed. */
const BOX = 8_000
/** What holds more has boxes of its own. */
export const LONG = 40_000
/** What can't hold them itself gets another element for them only from here on, which an ordinary newsletter never reaches. */
export const VERY_LONG = 150_000
/** Nodes in one: the browser goes through all of them for each that is added. */
const MAX_NODES = 2_000
/** Pixels beyond what can be seen. */
const NEAR = 300
/** The window is still being dragged. */
const REST_MS = 200
/** Then it is the turn of keys and clicks. */
const STEP_MS = 8

const HOSTS = /^(?:ARTICLE|ASIDE|BLOCKQUOTE|BODY|DIV|FOOTER|H\d|HEADER|MAIN|NAV|P|SECTION|SPAN)$/
/** These can't have a shadow tree. What is in a very long one lies in an element that can. */
const HOLDERS = /^(?:B|CENTER|DD|DL|FONT|LI|OL|PRE|STRONG|TD|TH|UL)$/
const BLOCKS =
  /^(?:ADDRESS|ARTICLE|ASIDE|BLOCKQUOTE|CENTER|D[DLT]|DETAILS|DIV|FIELDSET|FIGURE|FOOTER|H\d|HEADER|HR|LI|MAIN|NAV|OL|P|PRE|SECTION|TABLE|UL)$/
/** The name of that element. No mail has styles for it. */
export const INNER_HOST = 'mail-content'
const BOX_STYLE = 'box-sizing: inherit; unicode-bidi: inherit; contain-intrinsic-block-size: auto 500px;'
/** Between two blocks, a line would end in copied text too. */
const BOX_IN_LINE = 'display: inline-block; width: 100%; vertical-align: top; isolation: isolate'

/** An element whose children lie in boxes. */
interface Host {
  tree: ShadowRoot
  last: ChildNode | null
  /** The last one. */
  box: HTMLSlotElement | null
  /** In that box. */
  nodes: (Element | Text)[]
  /** The weight of all that came before that. */
  start: number
  /** Its text goes on from one box to the next. */
  isLine: boolean
}

interface MailBoxesOptions {
  /** The edges of what can be seen of the frame. */
  inSight(): { top: number; bottom: number }
  /** Runs after each step. */
  layOut(): void
}

export type MailBoxes = ReturnType<typeof mailBoxes>

export function mailBoxes({ inSight, layOut }: MailBoxesOptions) {
  const hosts = new Map<Node, Host>()
  const boxes: HTMLElement[] = []
  let aside: HTMLElement[] = []
  let weight = 0
  let timer = 0

  function addBox(host: Host): void {
    const box = host.tree.ownerDocument.createElement('slot')
    box.style.cssText = BOX_STYLE + (host.isLine ? BOX_IN_LINE : 'display: block')
    host.tree.append(box)
    if (!host.isLine) {
      // A box that is laid aside becomes a layer, for which the browser looks for the next one behind it. Here it is.
      const layer = host.tree.ownerDocument.createElement('div')
      layer.style.isolation = 'isolate'
      host.tree.append(layer)
    }
    host.box = box
    host.nodes = []
    host.start = weight
    boxes.push(box)
  }

  function isFull({ start, last, nodes, isLine }: Host): boolean {
    if (weight - start <= BOX) return false
    const isBlock = isCut(last!) || BLOCKS.test(last!.nodeName)
    return endsBlock(last!) || (isLine && isCut(last!)) || (isBlock && nodes.length > MAX_NODES)
  }

  const assign = ({ box, nodes }: Host) => box?.assign(...nodes)

  function putNew(parent: Node, host: Host): void {
    let next = host.last ? host.last.nextSibling : parent.firstChild
    if (!next) return
    for (; next; next = next.nextSibling) {
      if (!host.last || isFull(host)) {
        assign(host)
        addBox(host)
      }
      host.nodes.push(next as Element | Text)
      host.last = next
    }
    assign(host)
  }

  function showNear(): void {
    const { top, bottom } = inSight()
    const near = aside.filter(box => {
      const place = box.getBoundingClientRect()
      return place.top < bottom + NEAR && place.bottom > top - NEAR
    })
    for (const box of near) box.style.contentVisibility = ''
    aside = aside.filter(box => !near.includes(box))
  }

  function showMore(): void {
    const end = performance.now() + STEP_MS
    while (aside.length > 0 && performance.now() < end) {
      const box = aside.shift()!
      box.style.contentVisibility = ''
      box.getBoundingClientRect()
    }
    if (aside.length > 0) timer = window.setTimeout(showMore)
    layOut()
  }

  return {
    areMany: () => boxes.length > 1,

    /** To be called for the copy of a long element before anything is in it. Returns what its content must go into. */
    begin(element: HTMLElement, source: Node, itsWeight: number): HTMLElement {
      const canHost = HOSTS.test(element.nodeName)
      const canHold =
        itsWeight > VERY_LONG && HOLDERS.test(element.nodeName) && !namesChildren(element.ownerDocument)
      if (!(canHost || canHold)) return element
      const { display, textIndent } = styleOf(element)
      const isFolded = display === 'none' && element.dataset.history !== undefined
      const holdsBlocks = HOLDS_BLOCKS.test(display) || (display === 'inline' && hasOnlyBlocks(source))
      if (!(holdsBlocks || isFolded) || textIndent !== '0px') return element
      const host = canHost ? element : element.appendChild(innerHost(element.ownerDocument))
      const tree = host.attachShadow({ mode: 'open', slotAssignment: 'manual' })
      hosts.set(host, {
        tree,
        last: null,
        box: null,
        nodes: [],
        start: weight,
        isLine: isText(source) && canStandInLine(host),
      })
      return host
    },

    /** Instead of `put`, after many nodes at once. */
    putAll(): void {
      for (const [parent, host] of hosts) putNew(parent, host)
    },

    /** To be called after each node that was put into the last of `open`. */
    put(open: readonly Node[], itsWeight: number): void {
      for (const parent of open) {
        const host = hosts.get(parent)
        if (host) putNew(parent, host)
      }
      weight += itsWeight
    },

    /** Makes a change after which all of the mail has to be laid out. */
    layOutAnew(change: () => void): void {
      if (boxes.length < 2) return change()
      for (const box of boxes) box.style.contentVisibility = 'auto'
      // From now on, no change of style reaches what is in them.
      void styleOf(boxes[0]!).display
      aside = [...boxes]
      change()
      showNear()
      clearTimeout(timer)
      timer = window.setTimeout(showMore, REST_MS)
      layOut()
    },

    /** Lays out at once what still waits: the text of a whole mail would lack it. */
    showAll(): void {
      for (const box of aside) box.style.contentVisibility = ''
      aside = []
    },

    stop: () => clearTimeout(timer),
  }
}

function innerHost(document: Document): HTMLElement {
  const host = document.createElement(INNER_HOST)
  host.style.cssText =
    'all: unset !important; display: block !important; box-sizing: inherit !important; unicode-bidi: inherit !important'
  return host
}

/** A selector for children would not find them in another element. */
const namesChildren = (document: Document) =>
  [...document.querySelectorAll('style')].slice(1).some(({ textContent }) => textContent.includes('>'))

const hasOnlyBlocks = (source: Node) =>
  [...source.childNodes].every(child => BLOCKS.test(child.nodeName) || !child.textContent!.trim())

/** Whether it is one text, or has a very long one between two blocks. */
function isText(source: Node): boolean {
  let nodes = 0
  let ends = 0
  for (let child = source.firstChild; child && nodes < MAX_NODES; child = child.nextSibling) {
    const isEnd =
      child.nodeName === 'BR' || BLOCKS.test(child.nodeName) || (child.firstChild && hasOnlyBlocks(child))
    nodes = isEnd ? 0 : nodes + 1
    ends += Number(isEnd)
  }
  return nodes === MAX_NODES || ends === 0
}

/** Where nothing wraps, boxes would stand side by side, and lines that are drawn below or through text pass them over. */
function canStandInLine(host: Element): boolean {
  if (styleOf(host).textWrapMode !== 'wrap') return false
  for (let element: Element | null = host; element; element = element.parentElement)
    if (styleOf(element).textDecorationLine !== 'none') return false
  return true
}

const isCut = ({ nodeName }: Node) => nodeName === 'svg'

/** Whether a line ends behind it in any case. */
function endsBlock(last: Node): boolean {
  if (isCut(last)) {
    let end = last.previousSibling
    while (end?.lastChild) end = end.lastChild
    return end !== null && endsLine(end)
  }
  if (!BLOCKS.test(last.nodeName)) return endsLine(last)
  const { display, float, position } = flowOf(last)
  return /^(?:block|list-item|table)$/.test(display) && float === 'none' && /static|relative/.test(position)
}
