/**
 * Word processors copy HTML that names the pictures on their own disk, which no other program may read. The pictures
 * themselves come along in the same text as RTF.
 */

const ON_DISK = /(<img\b[^<>]*?\ssrc=)(?:"file:[^"]*"|'file:[^']*'|file:[^\s>]*)/gi
/** Others, such as drawings, have no form that mail programs show. */
const BEGINNING = /\\(png|jpeg)blip(?![a-z])/g
/** Words and groups that say more about the picture; its data follow. */
const DETAILS = /(?:\s|\\[a-z]+(?:-?\d+)?|\{[^{}]{0,1000}\})*/y
const DATA = /[\s\da-f]*/iy
/** Two letters stand for each byte, and no more than 25 MB fit into a mail. */
const LONGEST_RTF = 50 * 2 ** 20

/** The copied HTML with its pictures; null where the RTF does not hold exactly those that it lacks. */
export function withPicturesOfRtf(copied: DataTransfer): string | null {
  const html = copied.getData('text/html')
  const lacking = html.match(ON_DISK)?.length ?? 0
  // The other program may write it only now, which takes long for a large table.
  const rtf = lacking > 0 ? copied.getData('text/rtf') : ''
  const found = rtf.length > LONGEST_RTF ? [] : [...rtf.matchAll(BEGINNING)]
  if (lacking === 0 || found.length !== lacking) return null
  const pictures = found.map(({ 0: word, 1: type, index }) => {
    DETAILS.lastIndex = index + word.length
    DETAILS.exec(rtf)
    DATA.lastIndex = DETAILS.lastIndex
    return `data:image/${type};base64,${base64OfHex(DATA.exec(rtf)![0])}`
  })
  return html.replace(ON_DISK, (_, start: string) => `${start}"${pictures.shift()}"`)
}

function base64OfHex(text: string): string {
  const hex = text.replace(/\s+/g, '')
  return (Uint8Array as unknown as { fromHex(hex: string): { toBase64(): string } })
    .fromHex(hex.slice(0, hex.length - (hex.length % 2)))
    .toBase64()
}
