import { Reader } from './Reader.ts'

const MAX_BLOCK_BYTES = 64 * 1024 * 1024
/** The densest element is a copy of 64 bytes written in 3. */
const MAX_EXPANSION = 22
const LITERAL = 0
const SHORT_COPY = 1
/** From here on, a literal's tag tells how many bytes hold its length. */
const LONG_LITERAL = 60

/** One block of Snappy's raw format. Throws for malformed input. */
export function snappyUncompress(source: Buffer): Buffer {
  const input = new Reader(source)
  const length = input.varint()
  if (length > Math.min(MAX_BLOCK_BYTES, source.length * MAX_EXPANSION))
    throw new Error('snappy: block too large')
  const output = Buffer.allocUnsafeSlow(length)
  let at = 0
  while (!input.done) {
    const tag = input.byte()
    const [kind, upper] = [tag & 3, tag >> 2]
    if (kind === LITERAL) {
      const count = 1 + (upper < LONG_LITERAL ? upper : input.littleEndian(upper - LONG_LITERAL + 1))
      if (at + count > length) throw new Error('snappy: literal overrun')
      at += input.bytes(count).copy(output, at)
      continue
    }
    const end = at + (kind === SHORT_COPY ? (upper & 7) + 4 : upper + 1)
    const offset =
      kind === SHORT_COPY ? ((tag >> 5) << 8) | input.byte() : input.littleEndian(kind === 2 ? 2 : 4)
    if (offset < 1 || offset > at || end > length) throw new Error('snappy: bad copy')
    // Byte by byte: a copy may overlap what it produces.
    for (; at < end; at++) output[at] = output[at - offset]!
  }
  if (at < length) throw new Error('snappy: short output')
  return output
}
