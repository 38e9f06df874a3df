import { beforeStyles, endsLine, flowOf, HOLDS_BLOCKS, INNER_HOST, styleOf } from './paragraphs.ts'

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
/** Where more lie in one element, it has several others that hold them: the browser goes through all that have one parent. */
const MAX_CHILDREN = 3_000
/** Of an element whose items share its room: the browser measures all of them anew for each change. People write a few dozen. */
const MAX_ITEMS = 400
const SHARES_ROOM = /flex|grid|ruby|math|table(?!-c)/
const TABLE_PARTS = /^T(?:ABLE|BODY|HEAD|FOOT|R)$/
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
const BOX_STYLE = 'box-sizing: inherit; unicode-bidi: inherit; contain-intrinsic-block-size: auto 500px;'
/** Or the browser would go through all of the mail for its counters when a box is laid aside. */
const WITHOUT_COUNTERS = 'contain: style;'
/** Between two blocks, a line would end in copied text too. */
const BOX_IN_LINE = 'display: inline-block; width: 100%; vertical-align: top; isolation: isolate'

interface Box {
  element: HTMLElement
  /** In what lies in it. */
  inner: Box[]
}

/** An element whose children lie in boxes. */
interface Host {
  tree: ShadowRoot
  boxStyle: string
  /** In the tree. */
  place: ShadowRoot | HTMLElement
  boxes: Box[]
  children: number
  /** Another one may follow it. */
  isPart: boolean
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
  const boxes: Box[] = []
  let aside: Box[] = []
  const changed = new Set<Host>()
  let count = 0
  let weight = 0
  let timer = 0
  /** Of the mail, also what stands in its text and comes later. */
  let styles: string | null = null

  function isNamed(source: Node, selectors: RegExp): boolean {
    styles ??= stylesAround(source)
    return selectors.test(styles)
  }

  function addBox(host: Host): void {
    const box = host.tree.ownerDocument.createElement('slot')
    box.style.cssText = host.boxStyle + (host.isLine ? BOX_IN_LINE : 'display: block')
    host.place.append(box)
    if (!host.isLine) {
      // A box that is laid aside becomes a layer, for which the browser looks for the next one behind it. Here it is.
      const layer = host.tree.ownerDocument.createElement('div')
      layer.style.isolation = 'isolate'
      host.place.append(layer)
    }
    host.box = box
    host.nodes = []
    host.start = weight
    host.boxes.push({ element: box, inner: [] })
    count++
  }

  function addHost(element: HTMLElement, options: Pick<Host, 'isLine' | 'isPart' | 'boxStyle'>): void {
    const tree = element.attachShadow({ mode: 'open', slotAssignment: 'manual' })
    const host: Host = {
      tree,
      place: tree,
      boxes: boxesAround(element),
      children: 0,
      last: null,
      box: null,
      nodes: [],
      start: weight,
      ...options,
    }
    hosts.set(element, host)
    if (element.localName !== INNER_HOST) return
    const part = tree.ownerDocument.createElement('div')
    const isInLine = options.isPart && options.isLine
    part.style.cssText = `${options.boxStyle} isolation: isolate; ${isInLine ? BOX_IN_LINE : 'display: block'}`
    tree.append(part)
    const inner: Box[] = []
    host.boxes.push({ element: part, inner })
    Object.assign(host, { place: part, boxes: inner })
  }

  /** Those beside which the next one in `element` lies. */
  function boxesAround(element: Node): Box[] {
    let parent = element.parentNode
    while (parent && !hosts.has(parent)) parent = parent.parentNode
    return (parent && hosts.get(parent)!.boxes.at(-1)?.inner) ?? boxes
  }

  function isFull(host: Host): boolean {
    const held = weight - host.start
    return held > BOX && (mayEnd(host) || (held > LONG && endsWithFloat(host)))
  }

  function mayEnd({ last, nodes, isLine }: Host): boolean {
    const isBlock = isCut(last!) || BLOCKS.test(last!.nodeName)
    return endsBlock(last!) || (isLine && isCut(last!)) || (isBlock && nodes.length > MAX_NODES)
  }

  /** Seldom: the browser goes through all that are in the box, and in those beside it. */
  function assignNew(): void {
    for (const { box, nodes } of changed) box!.assign(...nodes)
    changed.clear()
  }

  function putNew(parent: Node, host: Host): void {
    let next = host.last ? host.last.nextSibling : parent.firstChild
    for (; next; next = next.nextSibling) {
      if (!host.last || isFull(host)) {
        assignNew()
        // Or it would reach into the next box.
        if (host.last && endsWithFloat(host)) host.box!.style.display = 'flow-root'
        addBox(host)
      }
      host.nodes.push(next as Element | Text)
      changed.add(host)
      host.last = next
      host.children++
    }
  }

  function layAside(some: Box[]): void {
    for (const { element } of some) element.style.contentVisibility = 'auto'
  }

  /** Those in it stay aside. */
  function open({ element, inner }: Box): Box[] {
    layAside(inner)
    element.style.contentVisibility = ''
    return inner
  }

  function showNear(): void {
    const { top, bottom } = inSight()
    const isNear = ({ element }: Box) => {
      const place = element.getBoundingClientRect()
      return place.top < bottom + NEAR && place.bottom > top - NEAR
    }
    for (let some = aside; some.length > 0; ) {
      const near = new Set(some.filter(isNear))
      some = [...near].flatMap(open)
      aside = aside.flatMap(box => (near.has(box) ? box.inner : box))
    }
  }

  function showMore(): void {
    const end = performance.now() + STEP_MS
    while (aside.length > 0 && performance.now() < end) {
      const box = aside.shift()!
      aside.unshift(...open(box))
      box.element.getBoundingClientRect()
    }
    if (aside.length > 0) timer = window.setTimeout(showMore)
    layOut()
  }

  function show({ element, inner }: Box): void {
    element.style.contentVisibility = ''
    inner.forEach(show)
  }

  return {
    areMany: () => count > 1,

    /** To be called for the copy of a long element before anything is in it. Returns what its content must go into. */
    begin(element: HTMLElement, source: Node, itsWeight: number): HTMLElement {
      if (hasManyItems(source) && SHARES_ROOM.test(styleOf(element).display))
        element.style.setProperty('display', 'flow-root', 'important')
      const canHost = HOSTS.test(element.nodeName)
      const canHold = itsWeight > VERY_LONG && HOLDERS.test(element.nodeName) && !isNamed(source, CHILDREN)
      if (!(canHost || canHold)) return element
      beforeStyles.set(element.ownerDocument, assignNew)
      const { display, textIndent } = styleOf(element)
      const isFolded = display === 'none' && element.dataset.history !== undefined
      const holdsBlocks = HOLDS_BLOCKS.test(display) || (display === 'inline' && hasOnlyBlocks(source))
      if (!(holdsBlocks || isFolded) || textIndent !== '0px') return element
      // The items of a list are counted from one box to the next.
      const hasCounters = element.closest('ol, ul, menu, dir') || isNamed(source, /counter/)
      const boxStyle = hasCounters ? BOX_STYLE : BOX_STYLE + WITHOUT_COUNTERS
      // A copied text would lack an empty line at its beginning.
      const isPart =
        source.childNodes.length > MAX_CHILDREN &&
        source.firstChild!.nodeName !== 'BR' &&
        !isNamed(source, PLACES)
      const isLine = isText(source) && canStandInLine(element)
      const host =
        canHost && !isPart
          ? element
          : element.appendChild(innerHost(element.ownerDocument, isMadeOfBlocks(source)))
      addHost(host, { isLine, isPart, boxStyle })
      return host
    },

    /** To be called before each node that is put into the last of `open`. */
    makeRoom(open: Node[]): void {
      const parent = open.at(-1)!
      const host = hosts.get(parent)
      if (!host?.isPart || host.children < MAX_CHILDREN) return
      // It may have been cut there.
      putNew(parent, host)
      const isOfBlocks = (parent as HTMLElement).style.display === 'block'
      if (!mayEnd(host) || BLOCKS.test(host.last!.nodeName) !== isOfBlocks) return
      const next = parent.parentNode!.appendChild(innerHost(parent.ownerDocument!, isOfBlocks))
      addHost(next, { isLine: host.isLine, isPart: true, boxStyle: host.boxStyle })
      open[open.length - 1] = next
    },

    /** To be called before what was put in is laid out. */
    putAll(): void {
      for (const [parent, host] of hosts) putNew(parent, host)
      assignNew()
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
      if (count < 2) return change()
      layAside(boxes)
      // From now on, no change of style reaches what is in them.
      void styleOf(boxes[0]!.element).display
      aside = [...boxes]
      change()
      showNear()
      clearTimeout(timer)
      timer = window.setTimeout(showMore, REST_MS)
      layOut()
    },

    /** Lays out at once what still waits: the text of a whole mail would lack it. */
    showAll(): void {
      aside.forEach(show)
      aside = []
    },

    stop: () => clearTimeout(timer),
  }
}

/** Copied text gets an empty line behind a paragraph only if that lies in a block, and one before a block in any case. */
function innerHost(document: Document, isOfBlocks: boolean): HTMLElement {
  const host = document.createElement(INNER_HOST)
  const display = isOfBlocks ? 'block' : 'contents'
  host.style.cssText = `all: unset !important; display: ${display} !important; box-sizing: inherit !important; unicode-bidi: inherit !important`
  return host
}

/** A selector that finds an element by its place would miss it in another element. */
const CHILDREN = />/
const PLACES = /[>+~]|:(?:first|last|nth|only|empty|has)/

/** Without the marks of a comment, which many programs write around them. */
const stylesAround = (source: Node) =>
  [...(source.getRootNode() as ParentNode).querySelectorAll('style')]
    .map(({ textContent }) => textContent.replace(/<!--|-->/g, ''))
    .join('\n')

/** A long text would be one of them, and never cut. */
const hasManyItems = ({ nodeName, childNodes }: Node) =>
  !TABLE_PARTS.test(nodeName) &&
  (childNodes.length > MAX_ITEMS ||
    [...childNodes].some(({ nodeValue }) => nodeValue && nodeValue.length > BOX))

const hasOnlyBlocks = (source: Node) =>
  [...source.childNodes].every(child => BLOCKS.test(child.nodeName) || !child.textContent!.trim())

/** Most of its lines, that is. */
function isMadeOfBlocks(source: Node): boolean {
  let more = 0
  let child = source.firstChild
  for (let n = 0; child && n < MAX_NODES; n++, child = child.nextSibling)
    more += Number(BLOCKS.test(child.nodeName)) - Number(child.nodeName === 'BR')
  return more > MAX_NODES / 100
}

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

const endsWithFloat = ({ last, isLine }: Host) =>
  !isLine && last!.nodeType === Node.ELEMENT_NODE && flowOf(last!).float !== 'none'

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
  return (
    /^(?:block|flow-root|list-item|table)$/.test(display) &&
    float === 'none' &&
    /static|relative/.test(position)
  )
}
