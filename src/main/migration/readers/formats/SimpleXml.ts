// All or nothing, unlike foundation/xml.ts: a rule out of a cut file would lack conditions.
import { lookUp } from '../values.ts'

export interface SimpleElement {
  name: string
  attributes: Record<string, string>
  children: SimpleElement[]
  /** The element's own text and CDATA, white space included. */
  text: string
}

/** Counts the holder of the root element too. */
const MAX_DEPTH = 64
export const XML_ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

/** The root element, or null for any structural fault. Entities that the document declares are not expanded. */
export function parseXml(xml: string): SimpleElement | null {
  const holder: SimpleElement = { name: '', attributes: {}, children: [], text: '' }
  const open = [holder]
  let at = 0
  for (let start = xml.indexOf('<'); start >= 0; start = xml.indexOf('<', at)) {
    const parent = open.at(-1)!
    parent.text += decodeXmlText(xml.slice(at, start))
    at = markupEnd(xml, start)
    if (at < 0) return null
    const markup = xml.slice(start, at)
    if (markup.startsWith('<![CDATA[')) {
      parent.text += markup.slice('<![CDATA['.length, -']]>'.length)
    } else if (markup.startsWith('</')) {
      if (parent === holder || markup.slice(2, -1).trim() !== parent.name) return null
      open.pop()
    } else if (!/^<[?!]/.test(markup)) {
      const name = /^<([^\s/]*)/.exec(markup.slice(0, -1))![1]!
      if (!name) return null
      const element = {
        name,
        attributes: readAttributes(markup.slice(name.length + 1)),
        children: [],
        text: '',
      }
      parent.children.push(element)
      if (!markup.endsWith('/>') && open.push(element) > MAX_DEPTH) return null
    }
  }
  return open.length === 1 && holder.children.length === 1 ? holder.children[0]! : null
}

/** The position after the markup that begins at a "<"; -1 when it has no end. */
export function markupEnd(xml: string, start: number): number {
  const after = (closing: string, skip: number) => {
    const found = xml.indexOf(closing, start + skip)
    return found < 0 ? -1 : found + closing.length
  }
  if (xml.startsWith('<!--', start)) return after('-->', 4)
  if (xml.startsWith('<![CDATA[', start)) return after(']]>', 9)
  if (/[?!/]/.test(xml.charAt(start + 1))) return after('>', 2)
  for (let at = start + 1; at < xml.length; at++) {
    const char = xml[at]!
    if (char === '>') return at + 1
    if (char === '"' || char === "'") at = xml.indexOf(char, at + 1)
    if (at < 0) break
  }
  return -1
}

function readAttributes(source: string): Record<string, string> {
  // A name without a value matches too, so that the search does not start over at each of its letters.
  const found = [...source.matchAll(/([^\s=/]+)(?:\s*=\s*("[^"]*"|'[^']*'))?/g)]
  return Object.fromEntries(
    found.flatMap(([, name, quoted]) => (quoted ? [[name, decodeXmlText(quoted.slice(1, -1))]] : [])),
  )
}

/** An unknown entity stays as written. */
function decodeXmlText(text: string): string {
  return text.replace(/&(#?\w+);/g, (written, name: string) => {
    const character = name.startsWith('#') ? referencedCharacter(name) : lookUp(XML_ENTITIES, name)
    return character === undefined || character === '\0' ? written : character
  })
}

/** The character of "#65" or "#x41". */
export function referencedCharacter(reference: string): string | undefined {
  if (!/^#(\d+|x[\da-f]+)$/i.test(reference)) return undefined
  const code = Number(`0${reference.slice(1)}`)
  return code <= 0x10ffff ? String.fromCodePoint(code) : undefined
}

export function xmlChildren(element: SimpleElement | null | undefined, name: string): SimpleElement[] {
  return element?.children.filter(child => child.name === name) ?? []
}

export function xmlChild(element: SimpleElement | null | undefined, name: string): SimpleElement | undefined {
  return element?.children.find(child => child.name === name)
}
