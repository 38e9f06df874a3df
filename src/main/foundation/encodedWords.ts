import { isUtf8 } from 'node:buffer'
import { decodeUndeclared, decodeWithCharset, isUtf8Under, normalizeCharsetLabel } from './charsets.ts'

/** Some programs leave the question marks of a text as they are. */
const WORD = /=\?([^?\s]+)\?([bq])\?([^?]*(?:(?<!=)\?(?!=)[^?]*)*)\?=/gi
const NEIGHBOURS = new RegExp(`${WORD.source}(?:\\s*${WORD.source})*`, 'gi')
/** Most programs write UTF-8 by now, and some only say so. */
const MISUSED_LABELS = new Set(['utf8', 'unknown', 'xunknown', 'unknown8bit'])

interface Words {
  charset: string
  source: string
  bytes: Buffer
}

/** Resolves RFC 2047 words for display. A word with an unknown charset stays as written. */
export function decodeEncodedWords(text: string): string {
  return replaceEncodedWords(text, ({ charset, bytes }) =>
    isMisdeclared(charset, bytes) ? decodeUndeclared(bytes) : decodeWithCharset(bytes, charset),
  )
}

/** Neighbours in one charset come together, since some programs cut characters apart. Null leaves them as written. */
export function replaceEncodedWords(text: string, read: (words: Words) => string | null): string {
  if (!text.includes('=?')) return text
  return text.replace(NEIGHBOURS, run => {
    const groups: Words[] = []
    for (const [source, label, encoding, payload] of run.matchAll(WORD)) {
      const charset = label!.split('*', 1)[0]!.toLowerCase()
      const bytes = encoding!.toLowerCase() === 'b' ? Buffer.from(payload!, 'base64') : fromQ(payload!)
      const last = groups.at(-1)
      if (last?.charset !== charset) groups.push({ charset, source, bytes })
      else
        Object.assign(last, { source: `${last.source} ${source}`, bytes: Buffer.concat([last.bytes, bytes]) })
    }
    const texts = groups.map(read)
    return texts.every(found => found === null)
      ? run
      : groups.map(({ source }, index) => texts[index] ?? source).join('')
  })
}

/** Whether words are in another charset than they say. */
export function isMisdeclared(charset: string, bytes: Buffer): boolean {
  const isMisused = MISUSED_LABELS.has(normalizeCharsetLabel(charset))
  return isMisused ? !isUtf8(bytes) : isUtf8Under(charset, bytes)
}

function fromQ(payload: string): Buffer {
  const latin1 = payload
    .replaceAll('_', ' ')
    .replace(/=([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
  return Buffer.from(latin1, 'latin1')
}
