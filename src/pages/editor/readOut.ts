import { named } from './pictures.ts'

/** What is written out in one go, and remembered. */
const ELEMENTS_AT_ONCE = 100

/**
 * Returns what reads the HTML inside `root`. The editor does so for each save and undo; of a long text, only what has
 * changed since the last time is written out again. `standIns` holds the HTML that counts in place of some elements; it
 * changes only together with the text.
 */
export function readerOf(root: HTMLElement): (standIns: ReadonlyMap<Element, string>) => string {
  const known = new WeakMap<Node, string>()
  let whole: string | null = null
  const holder = document.implementation.createHTMLDocument().createElement('div')

  const forget = (records: MutationRecord[]) => {
    if (records.length > 0) whole = null
    for (const { target, addedNodes } of records) {
      for (let node: Node | null = target; node; node = node.parentNode) known.delete(node)
      for (const added of addedNodes) {
        // It may have changed while it was elsewhere.
        const below = document.createTreeWalker(added)
        for (let node: Node | null = added; node; node = below.nextNode()) known.delete(node)
      }
    }
  }
  const changes = new MutationObserver(forget)
  changes.observe(root, { childList: true, characterData: true, attributes: true, subtree: true })

  return standIns => {
    forget(changes.takeRecords())
    if (whole !== null) return whole
    const replaced = [...standIns.keys()]
    const html: string[] = []
    // A photo is long, and seldom changes with the words beside it.
    const isLong = (element: Element) =>
      element.getElementsByTagName('*').length > ELEMENTS_AT_ONCE ||
      element.querySelector('img') !== null ||
      replaced.some(other => element.contains(other))
    const write = (node: Node) => {
      const element = node.nodeType === Node.ELEMENT_NODE ? (node as Element) : null
      const text = (element && standIns.get(element)) ?? known.get(node)
      if (text !== undefined) {
        html.push(text)
      } else if (element && isLong(element)) {
        const [start, end] = (element.cloneNode() as Element).outerHTML.split(/(?=<\/[^<>]*>$)/)
        html.push(named(start!))
        element.childNodes.forEach(write)
        html.push(end!)
      } else {
        if (!element) holder.replaceChildren(node.cloneNode())
        const written = named(element?.outerHTML ?? holder.innerHTML)
        known.set(node, written)
        html.push(written)
      }
    }
    root.childNodes.forEach(write)
    whole = html.join('')
    return whole
  }
}
