import { decodeUndeclared, decodeWithCharset } from '#main/foundation/charsets.ts'
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import { topLevelField } from '../raw/boundedHeader.ts'
import { decodeBytes, type MimeParams } from '../raw/MimeRaw.ts'

const MAX_SECTIONS = 100

/**
 * A header value as its reader sees it; '' for none. It comes with one character for each byte. Older programs write
 * the bytes of their own charset, which is that of the message's text.
 */
function headerText(latin1: string | null | undefined, textCharset?: string | null): string {
  return latin1 ? decodeEncodedWords(decodeUndeclared(Buffer.from(latin1, 'latin1'), textCharset)).trim() : ''
}

/** Of an embedded message, of which the beginning will do. */
export function subjectOf(
  message: Uint8Array,
  encoding: string | null | undefined,
  textCharset?: string | null,
): string {
  const source = decodeBytes(encoding?.toLowerCase() ?? null, message)
  return headerText(topLevelField(source, 'subject'), textCharset)
}

/** A parameter as its reader sees it, also one that is encoded or cut into sections (RFC 2231); '' for none. */
export function parameterText({ params }: MimeParams, name: string, textCharset?: string | null): string {
  const sections = [params[`${name}*`]]
  if (sections[0] === undefined) {
    sections.pop()
    for (let index = 0; index < MAX_SECTIONS; index++) {
      const encoded = params[`${name}*${index}*`]
      const section = encoded === undefined ? params[`${name}*${index}`] : encoded
      if (section === undefined) break
      // A section that is not encoded may hold a percent sign of its own.
      sections.push(encoded === undefined ? section.replaceAll('%', '%25') : section)
    }
    if (sections.length === 0) {
      if (!isEncodedValue(params[name])) return headerText(params[name], textCharset)
      sections.push(params[name]!)
    }
  }
  const whole = sections.join('')
  const [, charset, encoded] = /^([^']*)'[^']*'(.*)$/s.exec(whole) ?? [null, '', whole]
  const latin1 = encoded!.replace(/%([0-9a-f]{2})/gi, (_, hex: string) =>
    String.fromCharCode(Number.parseInt(hex, 16)),
  )
  const bytes = Buffer.from(latin1, 'latin1')
  return ((charset && decodeWithCharset(bytes, charset)) || decodeUndeclared(bytes)).trim()
}

/** Some programs put it into the parameter that is meant for a plain one. */
function isEncodedValue(value = ''): boolean {
  const charset = /^([\w-]+)'[a-z-]*'./i.exec(value)?.[1]
  return charset !== undefined && decodeWithCharset(Buffer.alloc(0), charset) !== null
}
