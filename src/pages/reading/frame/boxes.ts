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
/** Nodes in one: the browser goes through all of them for each that is added. */
const MAX_NODES = 2_000
/** Pixels beyond what can be seen. */
const NEAR = 300
/** The window is still being dragged. */
const REST_MS = 200
/** Then it is the turn of keys and clicks. */
const STEP_MS = 8

const HOSTS = /^(?:ARTICLE|ASIDE|BLOCKQUOTE|BODY|DIV|FOOTER|HEADER|MAIN|NAV|SECTION)$/
const BLOCKS = /^(?:BLOCKQUOTE|CENTER|DIV|DL|H\d|HR|OL|P|PRE|SECTION|TABLE|UL)$/

/** An element whose children lie in boxes. */
interface Host {
  tree: ShadowRoot
  last: ChildNode | null
  /** In the last box. */
  nodes: (Element | Text)[]
  /** The weight of all that came before that. */
  start: number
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
    box.style.cssText =
      'display: block; box-sizing: inherit; unicode-bidi: inherit; contain-intrinsic-block-size: auto 500px'
    host.tree.append(box)
    host.nodes = []
    host.start = weight
    boxes.push(box)
  }

  const assign = ({ tree, nodes }: Host) => (tree.lastChild as HTMLSlotElement | null)?.assign(...nodes)

  function putNew(parent: Node, host: Host): void {
    let next = host.last ? host.last.nextSibling : parent.firstChild
    if (!next) return
    for (; next; next = next.nextSibling) {
      const isFull = weight - host.start > BOX && endsBlock(host.last!)
      if (!host.last || isFull || host.nodes.length === MAX_NODES) {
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

    /** To be called for the copy of a long element before anything is in it. */
    begin(element: HTMLElement, source: Node): void {
      if (!HOSTS.test(element.nodeName) || hasEndlessLine(source)) return
      const { display, textIndent } = styleOf(element)
      const isFolded = display === 'none' && element.dataset.history !== undefined
      if (!(HOLDS_BLOCKS.test(display) || isFolded) || textIndent !== '0px') return
      const tree = element.attachShadow({ mode: 'open', slotAssignment: 'manual' })
      hosts.set(element, { tree, last: null, nodes: [], start: weight })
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

    stop: () => clearTimeout(timer),
  }
}

function hasEndlessLine(source: Node): boolean {
  let nodes = 0
  for (let child = source.firstChild; child && nodes < MAX_NODES; child = child.nextSibling)
    nodes = child.nodeName === 'BR' || BLOCKS.test(child.nodeName) ? 0 : nodes + 1
  return nodes === MAX_NODES
}

/** Whether a line ends behind it in any case. */
function endsBlock(last: Node): boolean {
  if (last.nodeName === 'svg') {
    let end = last.previousSibling
    while (end?.lastChild) end = end.lastChild
    return end !== null && endsLine(end)
  }
  if (!BLOCKS.test(last.nodeName)) return endsLine(last)
  const { display, float, position } = flowOf(last)
  return /^(?:block|table)$/.test(display) && float === 'none' && /static|relative/.test(position)
}
