import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'

/** A shorter answer is read in a moment, unless one of its texts is long. */
const LONG_RESPONSE_BYTES = 64 * 1024
/** Of the recipients of one mail. A company writes to all of its people now and then. */
const MAX_ADDRESSES = 3_000
/** Of one mail; no more files than that are listed. */
const MAX_PARTS = 500
/** Of a subject, a name or a parameter. */
const MAX_TEXT_BYTES = 16 * 1024
/** Of all texts of one mail, behind which each gets no more than a file name needs. */
const MANY_TEXT_BYTES = 64 * 1024
const SHORT_TEXT_BYTES = 600

/** What is looked through in one go. */
const BYTES_A_TURN = 256 * 1024

const FETCH = /^\* \d+ FETCH \(/i
const [LF, QUOTE, OPEN, CLOSE, BACKSLASH, BRACE] = [0x0a, 0x22, 0x28, 0x29, 0x5c, 0x7b]

export interface Response {
  /** Without its literals, whose marks stand in it. */
  payload: Buffer
  literals: Buffer[]
}

export interface StreamerOf {
  streamer: { destroyed: boolean; push(response: Response | null): boolean }
}

/**
 * A stranger can send a mail to a hundred thousand people or in as many parts. Its server tells all of them in one
 * line, and the library reads that in one go, while every window waits.
 */
export function boundResponses(client: ImapFlow): void {
  const { streamer } = client as unknown as StreamerOf
  const push = streamer.push.bind(streamer)
  streamer.push = response => {
    const isLong =
      response &&
      (response.payload.length > LONG_RESPONSE_BYTES ||
        response.literals.some(({ length }) => length > MAX_TEXT_BYTES))
    if (!isLong) return push(response)
    // The library reads on only when somebody has taken this one.
    void boundedResponse(response).then(short => {
      if (!streamer.destroyed) push(Object.assign(response, short))
    })
    return true
  }
}

/** Leaves out the last recipients and parts of a mail that has too many, and the ends of its longest texts. */
async function boundedResponse({ payload, literals }: Response): Promise<Response> {
  if (!FETCH.test(payload.toString('latin1', 0, 40))) return { payload, literals }
  const kept: Buffer[] = []
  const keptLiterals: Buffer[] = []
  let keptUpTo = 0
  let literal = 0
  let depth = 0
  let repeated = 0
  let textBytes = 0
  const mostText = () => (textBytes > MANY_TEXT_BYTES ? SHORT_TEXT_BYTES : MAX_TEXT_BYTES)
  let most = MAX_ADDRESSES
  /** The depth at which a list began that is left out. */
  let leftOutFrom = Number.POSITIVE_INFINITY

  const leaveOut = (start: number, end: number) => {
    kept.push(payload.subarray(keptUpTo, start))
    keptUpTo = end
  }
  let pause = BYTES_A_TURN
  for (let at = 0; at < payload.length; at++) {
    if (at > pause) {
      await nextTurn()
      pause = at + BYTES_A_TURN
    }
    const byte = payload[at]
    const isInside = depth > 1
    const isLeftOut = leftOutFrom <= depth
    if (byte === QUOTE) {
      const end = endOfString(payload, at)
      if (isInside && !isLeftOut && end - at > mostText()) {
        let cut = at + mostText()
        // Not behind a backslash, which would take the quotation mark with it.
        while (payload[cut - 1] === BACKSLASH) cut--
        leaveOut(cut, end)
      }
      if (!isLeftOut) textBytes += Math.min(end - at, mostText())
      at = end
    } else if (byte === BRACE) {
      const content = literals[literal++]
      if (content && !isLeftOut) keptLiterals.push(isInside ? content.subarray(0, mostText()) : content)
      at = payload.indexOf(LF, at)
      if (at < 0) break
    } else if (byte === OPEN) {
      depth++
      if (depth === 2) {
        repeated = 0
        most = /STRUCTURE $/i.test(payload.toString('latin1', at - 10, at)) ? MAX_PARTS : MAX_ADDRESSES
      }
      // Only lists of one kind, such as addresses or parts, follow each other without a blank.
      const isRepeated = depth > 2 && payload[at - 1] === CLOSE
      if (isRepeated && !isLeftOut && ++repeated > most) {
        leftOutFrom = depth
        kept.push(payload.subarray(keptUpTo, at))
      }
    } else if (byte === CLOSE) {
      if (depth === leftOutFrom) {
        leftOutFrom = Number.POSITIVE_INFINITY
        keptUpTo = at + 1
      }
      depth--
    }
  }
  kept.push(payload.subarray(keptUpTo))
  return { payload: Buffer.concat(kept), literals: keptLiterals }
}

export function endOfString(line: Buffer, start: number): number {
  for (let at = start + 1; at < line.length; at++) {
    if (line[at] === QUOTE) return at
    if (line[at] === BACKSLASH) at++
  }
  return line.length
}
