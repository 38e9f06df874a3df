import { isUtf8 } from 'node:buffer'
import { decodeUndeclared } from '#main/foundation/charsets.ts'

const FIELD_END = /\r?\n(?![ \t])/g

/** The header in UTF-8. Null when it is already: older programs write its texts in the charset of the message's text. */
export function headerInUtf8(header: Buffer, textCharset: string | undefined): Buffer | null {
  if (isUtf8(header) && !header.includes('\x1b$')) return null
  const fields = header.toString('latin1').split(FIELD_END)
  return Buffer.from(
    fields.map(field => decodeUndeclared(Buffer.from(field, 'latin1'), textCharset)).join('\r\n'),
  )
}
