import { Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'

// The main thread answers every window, so it touches a long message piece by piece, a turn of its own for each.

const PIECE_BYTES = 256 * 1024
const LF = 0x0a

/** All that a stream gives. What is long lies in memory that threads can read without a copy. */
export async function bytesOfStream(stream: AsyncIterable<Buffer>): Promise<Buffer> {
  const pieces: Buffer[] = []
  for await (const piece of stream) pieces.push(piece)
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0)
  if (length <= PIECE_BYTES) return Buffer.concat(pieces)
  const whole = Buffer.from(new SharedArrayBuffer(length))
  let at = 0
  for (const [index, piece] of pieces.entries()) {
    whole.set(piece, at)
    const isTurnOver = Math.floor(at / PIECE_BYTES) < Math.floor((at + piece.length) / PIECE_BYTES)
    at += piece.length
    delete pieces[index]
    if (isTurnOver) await nextTurn()
  }
  return whole
}

/** For a library that would else take all of it at once. `taken` hears of each piece. */
export function streamOfBytes(content: Buffer | string, taken: () => void): Readable {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content
  async function* pieces() {
    for await (const piece of piecesOf(bytes)) {
      taken()
      yield piece
    }
  }
  return Readable.from(pieces(), { objectMode: false })
}

/** With `inLines` each piece but the last ends with a line feed, unless there is none. */
export async function* piecesOf(bytes: Uint8Array, { inLines = false } = {}): AsyncGenerator<Uint8Array> {
  for (let at = 0, end: number; at < bytes.length; at = end) {
    end = at + PIECE_BYTES
    if (inLines) end = bytes.indexOf(LF, end) + 1 || bytes.length
    yield bytes.subarray(at, end)
    if (end < bytes.length) await nextTurn()
  }
}
