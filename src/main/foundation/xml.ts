import { parser as createParser } from 'sax'

const MAX_DEPTH = 200

export interface XmlElement {
  /** Without its prefix. */
  name: string
  /** The namespace's address; the empty text for none. */
  namespace: string
  /** By their names without prefix. */
  attributes: Record<string, string>
  children: XmlElement[]
  /** What stands directly in the element, character data included and entities decoded. */
  text: string
}

/**
 * Reads XML from outside into a tree under a nameless root. It never throws: a damaged document
 * gives what could be read of it. Entities that the document declares itself are not expanded.
 */
export function parseXml(xml: string): XmlElement {
  const root: XmlElement = { name: '', namespace: '', attributes: {}, children: [], text: '' }
  try {
    readInto(root, xml, true)
  } catch {
    // The tree holds everything up to the place where reading had to stop.
  }
  return root
}

/** The outermost element; undefined for a damaged document, where a part of it would not do. */
export function parseWholeXml(xml: string): XmlElement | undefined {
  const root: XmlElement = { name: '', namespace: '', attributes: {}, children: [], text: '' }
  try {
    readInto(root, xml, false)
    return root.children[0]
  } catch {
    return undefined
  }
}

function readInto(root: XmlElement, xml: string, passesOverFaults: boolean): void {
  const open = [root]
  const parser = createParser(true, { xmlns: true, position: false })
  parser.onopentag = tag => {
    if (open.length > MAX_DEPTH) throw new RangeError('The XML is nested too deeply')
    const { local, uri, attributes } = tag
    const element: XmlElement = {
      name: local,
      namespace: uri,
      attributes: Object.fromEntries(Object.values(attributes).map(({ local, value }) => [local, value])),
      children: [],
      text: '',
    }
    open.at(-1)!.children.push(element)
    open.push(element)
  }
  parser.onclosetag = () => void open.pop()
  parser.ontext = parser.oncdata = text => {
    open.at(-1)!.text += text
  }
  if (passesOverFaults) parser.onerror = () => void parser.resume()
  parser.write(xml).close()
}

/** All elements of a name below this one, in document order; case does not count. */
export function findElements(parent: XmlElement, name: string): XmlElement[] {
  const wanted = name.toLowerCase()
  const found: XmlElement[] = []
  const visit = ({ children }: XmlElement) => {
    for (const child of children) {
      if (child.name.toLowerCase() === wanted) found.push(child)
      visit(child)
    }
  }
  visit(parent)
  return found
}

/** The trimmed text of the first such element; the empty text without one. */
export function findText(parent: XmlElement, name: string): string {
  return findElements(parent, name)[0]?.text.trim() ?? ''
}
