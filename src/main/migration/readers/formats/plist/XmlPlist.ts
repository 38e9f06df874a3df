import { lookUp } from '../../values.ts'
import { markupEnd, referencedCharacter, XML_ENTITIES } from '../SimpleXml.ts'

const MAX_DEPTH = 100

interface Token {
  kind: 'start' | 'end' | 'empty' | 'text'
  /** A tag's name in lower case, or the text. */
  value: string
}

function fail(problem: string): never {
  throw new Error(`Property list: ${problem}`)
}

/** Throws at the first fault. Entities that the document declares are not expanded. */
export function parseXmlPlist(xml: string): unknown {
  const tokens = xmlTokens(xml)

  function next(): Token | undefined {
    for (;;) {
      const token = tokens.next().value
      if (token?.kind !== 'text' || token.value.trim()) return token
    }
  }

  /** Yields the first token of each child of a container, whose remainder the caller must read. */
  function* children({ kind, value: name }: Token): Generator<Token> {
    while (kind === 'start') {
      const token = next() ?? fail(`<${name}> without an end`)
      if (token.kind === 'end' && token.value === name) return
      yield token
    }
  }

  function textOf({ kind, value: name }: Token): string {
    let text = ''
    while (kind === 'start') {
      const token = tokens.next().value ?? fail(`<${name}> without an end`)
      if (token.kind === 'end' && token.value === name) break
      if (token.kind !== 'text') fail(`unexpected <${token.value}> in <${name}>`)
      text += token.value
    }
    return text
  }

  function value(element: Token | undefined, depth: number): unknown {
    if (depth > MAX_DEPTH) fail('nested too deep')
    if (!isElement(element)) fail('value expected')
    const name = element.value
    switch (name) {
      case 'dict':
        return Object.fromEntries(
          children(element).map(key => {
            if (!isElement(key) || key.value !== 'key') fail('<key> expected')
            return [textOf(key), value(next(), depth + 1)]
          }),
        )
      case 'array':
        return Array.from(children(element), child => value(child, depth + 1))
      case 'true':
      case 'false':
        textOf(element)
        return name === 'true'
      case 'string':
        return textOf(element)
      case 'integer':
      case 'real': {
        const number = Number(textOf(element))
        return Number.isFinite(number) ? number : fail(`<${name}> is not a number`)
      }
      case 'date': {
        const date = new Date(textOf(element).trim())
        return Number.isNaN(date.getTime()) ? fail('<date> is not a date') : date
      }
      case 'data':
        return Buffer.from(textOf(element), 'base64')
      default:
        return fail(`unknown element <${name}>`)
    }
  }

  const root = next()
  if (root?.kind !== 'start' || root.value !== 'plist') fail('<plist> expected')
  return value(next(), 0)
}

function isElement(token: Token | undefined): token is Token {
  return token?.kind === 'start' || token?.kind === 'empty'
}

/** Ends at markup that is never closed; the reader then misses an end tag. */
function* xmlTokens(xml: string): Generator<Token, undefined> {
  for (let at = 0; at < xml.length; ) {
    const start = xml.indexOf('<', at)
    if (start !== at)
      yield { kind: 'text', value: decodeEntities(xml.slice(at, start < 0 ? undefined : start)) }
    if (start < 0) return
    if (!/^<(?:[!?]|\/?[a-z])/i.test(xml.slice(start, start + 3))) {
      at = start + 1
      continue
    }
    at = markupEnd(xml, start)
    if (at < 0) return
    const markup = xml.slice(start, at)
    const [, slash, name] = /^<(\/?)([a-z][\w.-]*)/i.exec(markup) ?? []
    if (name)
      yield { kind: slash ? 'end' : markup.endsWith('/>') ? 'empty' : 'start', value: name.toLowerCase() }
    else if (markup.startsWith('<![CDATA[')) yield { kind: 'text', value: markup.slice(9, -3) }
  }
}

function decodeEntities(text: string): string {
  return text.replace(
    /&(#?\w+);/g,
    (written, name: string) =>
      referencedCharacter(name) ?? lookUp(XML_ENTITIES, name.toLowerCase()) ?? written,
  )
}
