// The text forms of vCard 3.0 (RFC 2426), for the export and the import.

const MAX_LINE_OCTETS = 75

function withPlainLineBreaks(value: string): string {
  return value.replace(/\r\n|[\r\u0085\u2028\u2029]/g, '\n').replace(/(?![\t\n])\p{Cc}/gu, '')
}

export function escapeVcardText(value: string): string {
  return withPlainLineBreaks(value)
    .replace(/[\\,;]/g, '\\$&')
    .replaceAll('\n', '\\n')
}

/** For numbers and addresses, which are not escaped. */
export function vcardSingleLine(value: string): string {
  return withPlainLineBreaks(value).replaceAll('\n', ' ')
}

/** Apple escapes colons too. */
export function unescapeVcardText(value: string): string {
  return value.replace(/\\([\\,;:nN])/g, (_, escaped: string) => (/n/i.test(escaped) ? '\n' : escaped))
}

/** Characters, where a backslash and what it escapes count as one. */
const unitsOf = (text: string): string[] => text.match(/\\?./gsu) ?? []

/** The parts are still escaped. */
export function splitVcardComponents(text: string, separator = ';'): string[] {
  const parts = ['']
  for (const unit of unitsOf(text)) {
    if (unit === separator) parts.push('')
    else parts[parts.length - 1] += unit
  }
  return parts
}

/** Never cuts a character or an escape. */
export function foldVcardLine(line: string): string {
  if (Buffer.byteLength(line) <= MAX_LINE_OCTETS) return line
  let folded = ''
  let octets = 0
  for (const unit of unitsOf(line)) {
    const size = Buffer.byteLength(unit)
    if (octets + size > MAX_LINE_OCTETS) {
      folded += '\r\n '
      octets = 1
    }
    folded += unit
    octets += size
  }
  return folded
}

/** Reads "Family, Given" and "Given Family"; a single word is a given name. */
export function vcardNameParts(name: string): [family: string, given: string] {
  const plain = withPlainLineBreaks(name).replace(/\s+/g, ' ').trim()
  const [family, given, ...more] = plain.split(',').map(part => part.trim())
  if (family && given && more.length === 0) return [family, given]
  const lastSpace = plain.lastIndexOf(' ')
  return lastSpace < 0 ? ['', plain] : [plain.slice(lastSpace + 1), plain.slice(0, lastSpace)]
}
