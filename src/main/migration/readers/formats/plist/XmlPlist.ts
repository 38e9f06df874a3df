/*
 * Turns the XML form of a property list into plain values. The parsed root must hold exactly one
 * child, which is converted recursively, while dictionaries take their children in pairs. An
 * unknown element, a broken pair or a bad number throws, so no partial list is returned.
 */
import { parseWholeXml, type XmlElement } from '#main/foundation/xml.ts'

/** Throws for a damaged list. */
export function parseXmlPlist(xml: string): unknown {
  // A failed parse and an empty root both end up without a value and share one error.
  const [value, ...more] = parseWholeXml(xml)?.children ?? []
  if (!value || more.length > 0) throw new Error('Property list: damaged XML')
  return plistValue(value)
}

function plistValue({ name, text, children }: XmlElement): unknown {
  switch (name) {
    case 'dict':
      return Object.fromEntries(entriesOf(children))
    case 'array':
      return children.map(plistValue)
    case 'true':
    case 'false':
      return name === 'true'
    case 'string':
      return text
    case 'integer':
    case 'real': {
      const number = Number(text)
      if (Number.isNaN(number)) throw new Error(`Property list: <${name}> is not a number`)
      return number
    }
    case 'date':
      return new Date(text.trim())
    case 'data':
      return Buffer.from(text, 'base64')
    default:
      throw new Error(`Property list: unknown element <${name}>`)
  }
}

/** Keys and values take turns. */
function* entriesOf(children: XmlElement[]): Generator<[string, unknown]> {
  // With an odd number of children the last slice has no value, and the check below throws.
  for (let at = 0; at < children.length; at += 2) {
    const [key, value] = children.slice(at, at + 2)
    if (key?.name !== 'key' || !value) throw new Error('Property list: <key> and value expected')
    yield [key.text, plistValue(value)]
  }
}
