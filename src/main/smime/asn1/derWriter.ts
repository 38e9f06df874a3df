/**
 * Writes DER from the inside out: inner values are encoded first, then `element` puts the
 * identifier byte and their total length before them.
 */
function encodeLength(length: number): Buffer {
  if (length < 0x80) return Buffer.of(length)
  const bytes: number[] = []
  // Base 256, highest byte first, after a byte that tells how many follow: 300 becomes 82 01 2c in
  // hexadecimal.
  for (let rest = length; rest > 0; rest = Math.floor(rest / 256)) bytes.unshift(rest % 256)
  return Buffer.of(0x80 + bytes.length, ...bytes)
}

export function element(identifier: number, ...content: Buffer[]): Buffer {
  const length = content.reduce((sum, part) => sum + part.length, 0)
  return Buffer.concat([Buffer.of(identifier), encodeLength(length), ...content])
}

export const NULL = Buffer.of(5, 0)
export const sequence = (...content: Buffer[]) => element(0x30, ...content)
export const set = (...content: Buffer[]) => element(0x31, ...content)
export const octetString = (content: Buffer) => element(0x04, content)
export const tagged = (tag: number, ...content: Buffer[]) => element(0xa0 + tag, ...content)
/** Up to 127. */
export const smallInteger = (value: number) => Buffer.of(2, 1, value)

export function oid(dotted: string): Buffer {
  const [first = 0, second = 0, ...rest] = dotted.split('.').map(Number)
  // The first two arcs share one number. Each number goes out in groups of seven bits, the high
  // bit set on all but the last: 1.2.840 gives 2a, then 86 48.
  const bytes = [first * 40 + second, ...rest].flatMap(arc => {
    const group = [arc & 0x7f]
    for (let high = arc >> 7; high > 0; high >>= 7) group.unshift(0x80 | (high & 0x7f))
    return group
  })
  return element(0x06, Buffer.from(bytes))
}

/** RFC 5652, 11.3: the short form up to 2049. */
export function time(date: Date): Buffer {
  // Leaves YYYYMMDDHHMMSSZ, from which the short form drops the century.
  const text = date.toISOString().replace(/[-:T]|\.\d+/g, '')
  return date.getUTCFullYear() < 2050
    ? element(0x17, Buffer.from(text.slice(2)))
    : element(0x18, Buffer.from(text))
}
