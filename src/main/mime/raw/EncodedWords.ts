// Uses nothing of Node.js, so that pages can run it too.

const ENCODED_WORD = /=\?([^?\s]+)\?([bq])\?([^?\s]*)\?=/gi

/** Resolves RFC 2047 words for display. A word with an unknown charset or broken base64 stays as written. */
export function decodeEncodedWords(text: string): string {
  if (!text.includes('=?')) return text
  return text
    .replace(/\?=\s+(?==\?)/g, '?=')
    .replace(ENCODED_WORD, (word, charset: string, encoding: string, payload: string) => {
      try {
        const binary = encoding.toLowerCase() === 'b' ? atob(payload) : decodeQ(payload)
        const bytes = Uint8Array.from(binary, char => char.charCodeAt(0))
        return new TextDecoder(charset.split('*', 1)[0]).decode(bytes)
      } catch {
        return word
      }
    })
}

function decodeQ(payload: string): string {
  return payload
    .replaceAll('_', ' ')
    .replace(/=([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
}
