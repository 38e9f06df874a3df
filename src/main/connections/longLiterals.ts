import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'

const LONG_LITERAL_BYTES = 256 * 1024
/** What is placed in one go. */
const BYTES_A_TURN = 256 * 1024
/** The states of the library while it reads. */
const [LINE, LITERAL] = [1, 2]

interface Internals {
  streamer: {
    destroyed: boolean
    state: number
    /** Bytes of the current literal that have not come yet. */
    literalWaiting: number
    literals: Buffer[]
    /** Returns where in the chunk to go on, or null at its end. */
    processChunkSegment(chunk: Buffer, start: number): Promise<number | null>
  }
}

/**
 * The library joins the pieces of a literal once all are there, and for a mail of 10 MB that one copy holds up every
 * window. Here each piece of a long one goes to its place as it comes, in memory that threads can read without a copy.
 */
export function placeLongLiterals(client: ImapFlow): void {
  const { streamer } = client as unknown as Internals
  const readSegment = streamer.processChunkSegment.bind(streamer)
  let long: Buffer | null = null
  let placed = 0
  streamer.processChunkSegment = async (chunk, start) => {
    if (streamer.state !== LITERAL || (!long && streamer.literalWaiting < LONG_LITERAL_BYTES))
      return readSegment(chunk, start)
    if (streamer.destroyed || start >= chunk.length) return null
    long ??= Buffer.from(new SharedArrayBuffer(streamer.literalWaiting))
    const piece = chunk.subarray(start, start + streamer.literalWaiting)
    long.set(piece, long.length - streamer.literalWaiting)
    streamer.literalWaiting -= piece.length
    placed += piece.length
    if (placed > BYTES_A_TURN) {
      placed = 0
      await nextTurn()
    }
    if (streamer.literalWaiting === 0) {
      streamer.literals.push(long)
      streamer.state = LINE
      long = null
    }
    return start + piece.length
  }
}
