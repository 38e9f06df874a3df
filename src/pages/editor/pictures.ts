import { namesIn, newPictureName, withNamedData, withNames } from '#main/foundation/mails/namedPictures.ts'

const dataByName = new Map<string, string>()
const nameByData = new Map<string, string>()

/** HTML with a name in place of each photo, as undo keeps it and drafts go to the main process. */
export const named = (html: string): string => withNames(html, nameOf)

export const whole = (html: string): string => withNamedData(html, dataOf)

/**
 * The user's own HTML for the cleaning, which takes long over photos, and leaves out those of a stranger that would take
 * too much memory.
 */
export const allNamed = (html: string): string => withNames(html, nameOf, 1)

/** Pasted HTML, in which the pictures that the text has held are the user's own. */
export const knownNamed = (html: string): string => withNames(html, data => nameByData.get(data) ?? data, 1)

/** Puts the photos into clean nodes, and back into words that hold the data of one. */
export function withPhotos(nodes: DocumentFragment): DocumentFragment {
  const all = document.createTreeWalker(nodes, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
  while (all.nextNode()) {
    const { currentNode: node } = all
    for (const part of node instanceof Element ? node.attributes : [node]) {
      const text = whole(part.nodeValue!)
      if (text !== part.nodeValue) part.nodeValue = text
    }
  }
  return nodes
}

/** Words that look like a name stand for themselves. */
const dataOf = (name: string): string => dataByName.get(name) ?? name

function nameOf(data: string): string {
  const known = nameByData.get(data)
  if (known) return known
  const name = newPictureName()
  nameByData.set(data, name)
  dataByName.set(name, data)
  return name
}

/** Puts named HTML in place of what is there. Photos that were there before are taken along: to read them again takes long. */
export function replaceHtml(root: HTMLElement, html: string): void {
  const before = Map.groupBy(root.querySelectorAll('img'), picture =>
    named(picture.getAttribute('src') ?? ''),
  )
  root.innerHTML = html
  for (const picture of root.querySelectorAll('img')) {
    const address = picture.getAttribute('src') ?? ''
    if (namesIn(address).length === 0) continue
    const known = before.get(address)?.pop()
    if (!known) {
      picture.src = whole(address)
      continue
    }
    for (const name of known.getAttributeNames()) if (name !== 'src') known.removeAttribute(name)
    for (const { name, value } of picture.attributes) if (name !== 'src') known.setAttribute(name, value)
    picture.replaceWith(known)
  }
}

const handedOver = new Set<string>()

/** Gives the main process the photos that the text names and that it does not have yet. */
export function handOverPictures(html: string): void {
  for (const name of namesIn(html)) {
    if (handedOver.has(name)) continue
    window.windowAPI.handOverPicture(name, dataOf(name))
    handedOver.add(name)
  }
}
