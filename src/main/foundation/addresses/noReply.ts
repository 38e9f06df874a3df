/** What the part before the @ contains, without its signs, where nobody reads the answers. */
const NO_REPLY_WORDS = [
  ...['noreply', 'donotreply', 'mailerdaemon', 'keineantwort', 'nichtantworten', 'nepasrepondre'],
  ...['noresponder', 'nonrispondere', 'naoresponda', 'naoresponder', 'svaraej', 'svarikke'],
]

const SIGNS = ['-', '_', '.', '+']

export function isNoReplyAddress(address: string): boolean {
  const letters = address
    .slice(0, address.lastIndexOf('@'))
    .toLowerCase()
    .replaceAll(/[-_.+]/g, '')
  return NO_REPLY_WORDS.some(word => letters.includes(word))
}

/** The same for a column of addresses in lower case. */
export function isNoReplySql(column: string): string {
  const letters = SIGNS.reduce(
    (text, sign) => `replace(${text}, '${sign}', '')`,
    `substr(${column}, 1, instr(${column}, '@'))`,
  )
  return `(${NO_REPLY_WORDS.map(word => `instr(${letters}, '${word}')`).join(' OR ')})`
}
