/**
 * Splits an .emlx file into the raw message and its flags. The integer under the property list's
 * "flags" key is read as a bit mask against this table, and a file without that key counts as
 * read.
 */
const FLAG_BITS = [
  [1, '\\Seen'],
  [2, '\\Deleted'],
  [4, '\\Answered'],
  [16, '\\Flagged'],
  [64, '\\Draft'],
  [256, '$Forwarded'],
] as const

/** An .emlx file is a line with the message's length, the message, and a property list. Throws for anything else. */
export function parseEmlxFile(file: Buffer): { rawBuffer: Buffer; flags: string[] } {
  const lineEnd = file.indexOf('\n')
  if (lineEnd < 0) throw new Error('Invalid .emlx file: no newline found')
  const lengthText = file.toString('utf8', 0, lineEnd).trim()
  const length = Number.parseInt(lengthText, 10)
  if (!(length > 0)) throw new Error(`Invalid .emlx file: invalid byte count "${lengthText.slice(0, 80)}"`)
  // A count that reaches past the end is cut to the file's length, which leaves no property list.
  const end = Math.min(lineEnd + 1 + length, file.length)
  return {
    rawBuffer: file.subarray(lineEnd + 1, end),
    flags: parseEmlxPlistFlags(file.toString('utf8', end)) ?? ['\\Seen'],
  }
}

function parseEmlxPlistFlags(plist: string): string[] | undefined {
  const mask = /<key>flags<\/key>\s*<integer>(\d{1,30})<\/integer>/.exec(plist)?.[1]
  // BigInt, since numbers would lose bits of a mask this long. A mask of 17 is 16 + 1 and gives
  // \Seen and \Flagged.
  return mask === undefined
    ? undefined
    : FLAG_BITS.filter(([bit]) => BigInt(mask) & BigInt(bit)).map(([, flag]) => flag)
}
