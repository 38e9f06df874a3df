// A condition or action of a filter is a <part> with named <value> elements.
import type { XmlElement } from '#main/foundation/xml.ts'
import { lookUp } from '../../values.ts'

const STATUS_WORDS = { Answered: 'Replied', Seen: 'Read' }

export const xmlChildren = (element: XmlElement | undefined, name: string) =>
  element?.children.filter(child => child.name === name) ?? []
export const xmlChild = (element: XmlElement | undefined, name: string) => xmlChildren(element, name)[0]

export type PartValues = ReturnType<typeof valuesOf>

export function valuesOf(part: XmlElement) {
  const values = new Map(xmlChildren(part, 'value').map(value => [value.attributes.name, value]))
  return {
    element: (name: string) => values.get(name),
    option: (name: string) => values.get(name)?.attributes.value?.trim() ?? '',
    content(name: string): string {
      const value = values.get(name)
      return (xmlChild(value, value?.attributes.type ?? '') ?? value?.children[0])?.text.trim() ?? ''
    },
  }
}

export const statusWord = (flag: string) => lookUp(STATUS_WORDS, flag) ?? flag

/** The IMAP keyword that Evolution sets for a label. */
export const evolutionLabelKeyword = (label: string) =>
  label && !label.startsWith('$') ? `$Label${label}` : label
