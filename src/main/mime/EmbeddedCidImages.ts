// A stored HTML body carries the pictures of its text as data URLs. A marker at its end names the Content-IDs
// they came from, so that the database can still tell pictures of the text from attached files.

/** The domain of the Content-IDs the app gives pictures of its own mail. */
export const OWN_INLINE_CID_SUFFIX = '@pendravell'

/** How the marker begins; the tokens follow, each with a blank on both sides, up to the closing quote. */
export const EMBEDDED_CIDS_META = '<meta name="zvcids" content="'

/** Replaced one after the other, the percent sign first. */
export const TOKEN_ESCAPES = [
  ['%', '%25'],
  [' ', '%20'],
  ['\t', '%09'],
  ['\n', '%0A'],
  ['\r', '%0D'],
  ['"', '%22'],
  ['&', '%26'],
  ['<', '%3C'],
  ['>', '%3E'],
] as const

/** A Content-ID as it is compared: without angle brackets and outer blanks, ASCII letters in lower case. */
export function bareCid(value: string | null | undefined): string {
  const trimBlanks = (text: string) => text.replace(/^ +| +$/g, '')
  const bare = trimBlanks(trimBlanks(value ?? '').replace(/^[<>]+|[<>]+$/g, ''))
  return bare.replace(/[A-Z]/g, letter => letter.toLowerCase())
}

export function embeddedCidToken(cid: string | null | undefined): string {
  return TOKEN_ESCAPES.reduce((token, [char, escaped]) => token.replaceAll(char, escaped), bareCid(cid))
}

export function embeddedCidsMarker(cids: readonly string[]): string {
  const tokens = cids.map(embeddedCidToken).filter(token => token !== '')
  return `${EMBEDDED_CIDS_META} ${tokens.join(' ')} ">`
}

/** The text between the quotes of a body's first marker; null without a complete marker. */
export function embeddedCidsContent(body: string): string | null {
  const start = body.indexOf(EMBEDDED_CIDS_META)
  if (start < 0) return null
  const contentStart = start + EMBEDDED_CIDS_META.length
  const end = body.indexOf('"', contentStart)
  return end < 0 ? null : body.slice(contentStart, end)
}
