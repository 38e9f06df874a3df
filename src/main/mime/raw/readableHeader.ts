import { isUtf8 } from 'node:buffer'
import { decodeUndeclared } from '#main/foundation/charsets.ts'
import { isMisdeclared, replaceEncodedWords } from '#main/foundation/encodedWords.ts'

const FIELD_END = /\r?\n(?![ \t])/g

/**
 * The header in UTF-8. Null when it is already: older programs write its texts in the charset of the message's text,
 * and encoded words that are not in the charset that they name.
 */
export function headerInUtf8(header: Buffer, textCharset: string | undefined): Buffer | null {
  const latin1 = header.toString('latin1')
  const honest = replaceEncodedWords(latin1, ({ charset, bytes }) =>
    isMisdeclared(charset, bytes)
      ? `=?utf-8?B?${Buffer.from(decodeUndeclared(bytes, textCharset)).toString('base64')}?=`
      : null,
  )
  if (honest === latin1 && isUtf8(header) && !header.includes('\x1b$')) return null
  const fields = honest
    .split(FIELD_END)
    .map(field => decodeUndeclared(Buffer.from(field, 'latin1'), textCharset))
  return Buffer.from(fields.join('\r\n'))
}
