/**
 * Word processors copy HTML that names the pictures on their own disk, which no other program may read. The pictures
 * themselves come along in the same text as RTF.
 */

const ON_DISK = /(<img\b[^>]*?\ssrc=)(?:"file:[^"]*"|'file:[^']*'|file:[^\s>]*)/gi
/** Others, such as drawings, have no form that mail programs show. */
const BEGINNING = /\\(png|jpeg)blip(?![a-z])/g
/** Words and groups that say more about the picture; its data follow. */
const DETAILS = /(?:\s|\\[a-z]+(?:-?\d+)?|\{[^{}]*\})*/y
const BYTES_AT_ONCE = 30_000
/** Two letters stand for each byte, and no more than 25 MB fit into a mail. */
const LONGEST_RTF = 50 * 2 ** 20

/** Null where the RTF does not hold exactly the pictures that the HTML lacks. */
export function withPicturesOfRtf(html: string, rtf: string): string | null {
  const lacking = rtf.length > LONGEST_RTF ? 0 : (html.match(ON_DISK)?.length ?? 0)
  const found = lacking > 0 ? [...rtf.matchAll(BEGINNING)] : []
  if (lacking === 0 || found.length !== lacking) return null
  const pictures = found.map(({ 0: word, 1: type, index }) => {
    DETAILS.lastIndex = index + word.length
    DETAILS.exec(rtf)
    return `data:image/${type};base64,${base64OfHex(rtf.slice(DETAILS.lastIndex, rtf.indexOf('}', DETAILS.lastIndex)))}`
  })
  return html.replace(ON_DISK, (_, start: string) => `${start}"${pictures.shift()}"`)
}

function base64OfHex(text: string): string {
  const hex = text.replace(/\s+/g, '')
  const parts: string[] = []
  // Each part is a multiple of three bytes, so that they can be joined.
  for (let at = 0; at < hex.length; at += BYTES_AT_ONCE * 2) {
    const bytes = hex.slice(at, at + BYTES_AT_ONCE * 2).match(/../g) ?? []
    parts.push(btoa(String.fromCharCode(...bytes.map(byte => Number.parseInt(byte, 16)))))
  }
  return parts.join('')
}
