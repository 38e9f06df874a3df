import { isUtf8 } from 'node:buffer'
import type { FetchMessageObject, ImapFlow, MessageAddressObject } from 'imapflow'
import { withWholeNames } from '#main/foundation/addresses/displayTexts.ts'
import { decodeUndeclared, readAsWindows1252, textCharsetOf } from '#main/foundation/charsets.ts'
import { decodeEncodedWords, isMisdeclared, replaceEncodedWords } from '#main/foundation/encodedWords.ts'
import type { MessageEnvelope } from '#main/foundation/mails/messageIds.ts'
import { endOfString, type Response, type StreamerOf } from './boundedResponses.ts'

// Older programs write subjects and names in the bytes of their own charset, which is that of the message's text. The
// library reads them as UTF-8. So each of these bytes passes through it as a character that no mail uses. The same goes
// for encoded words that are not in the charset that they name.

const FIRST_MARK = 0x10fe00
const MARK = /[\u{10fe00}-\u{10feff}]/gu
/** Together with the plain characters around them, since these may be the second half of a Japanese one. */
const RAW_TEXT = /[\0-\x7f\u{10fe00}-\u{10feff}]+/gu
const ENVELOPE = 'ENVELOPE ('
/** No subject or name is as long; what is longer is text. */
const MAX_BYTES = 64 * 1024
/** Of one mail. The library takes long over each that nobody knows, and a stranger can make up thousands. */
const MAX_CHARSETS = 30
/** Among the fields of an envelope. Those behind the lists of people are ids, which stay as they are. */
const SUBJECT = 1
const [BLANK, QUOTE, OPEN, CLOSE, BRACE, LF] = [0x20, 0x22, 0x28, 0x29, 0x7b, 0x0a]

/** Shows subjects and names of fetched envelopes as their senders saw them. */
export function readRawHeaders(client: ImapFlow): void {
  const { streamer } = client as unknown as StreamerOf
  const push = streamer.push.bind(streamer)
  streamer.push = response => push(response && markRawBytes(response))
  const [fetch, fetchOne] = [client.fetch.bind(client), client.fetchOne.bind(client)]
  client.fetch = async function* (...query) {
    for await (const message of fetch(...query)) yield withReadableEnvelope(message)
  }
  client.fetchOne = async (...query) => {
    const message = await fetchOne(...query)
    return message && withReadableEnvelope(message)
  }
}

function markRawBytes(response: Response): Response {
  const { payload, literals } = response
  const start = isDoubtful(payload) || literals.some(mayNeedMarks) ? payload.indexOf(ENVELOPE) : -1
  if (start < 0) return response
  const charsets = new Set<string>()
  const kept: Buffer[] = []
  let keptUpTo = 0
  let literal = 0
  let depth = 0
  let field = 0
  const isShown = () => depth > 1 || (depth === 1 && field === SUBJECT)
  for (let at = 0; at < payload.length; at++) {
    const byte = payload[at]
    if (byte === QUOTE) {
      const end = endOfString(payload, at)
      const text = payload.subarray(at, end)
      if (isShown() && mayNeedMarks(text)) {
        kept.push(payload.subarray(keptUpTo, at), marked(text, charsets))
        keptUpTo = end
      }
      at = end
    } else if (byte === BRACE) {
      const text = literals[literal]
      if (text && isShown() && mayNeedMarks(text)) literals[literal] = marked(text, charsets)
      literal++
      at = payload.indexOf(LF, at)
      if (at < 0) break
    } else if (byte === BLANK && depth === 1) {
      field++
    } else if (at > start && byte === OPEN) {
      depth++
    } else if (byte === CLOSE && depth > 0) {
      depth--
      if (depth === 0) break
    }
  }
  kept.push(payload.subarray(keptUpTo))
  return Object.assign(response, { payload: Buffer.concat(kept) })
}

const isDoubtful = (bytes: Buffer) => !isUtf8(bytes) || bytes.includes('=?')
const mayNeedMarks = (bytes: Buffer) => bytes.length <= MAX_BYTES && isDoubtful(bytes)

/** `charsets` holds those of the mail's encoded words so far. */
function marked(bytes: Buffer, charsets: Set<string>): Buffer {
  const text = isUtf8(bytes) ? bytes.toString() : bytes.toString('latin1').replace(/[\x80-\xff]/g, marksOf)
  return Buffer.from(
    replaceEncodedWords(text, words =>
      isMisdeclared(words.charset, words.bytes) || charsets.add(words.charset).size > MAX_CHARSETS
        ? marksOf(words.bytes.toString('latin1'))
        : null,
    ),
  )
}

const marksOf = (latin1: string) =>
  Array.from(latin1, byte => String.fromCodePoint(FIRST_MARK + byte.charCodeAt(0))).join('')

function withReadableEnvelope(message: FetchMessageObject): FetchMessageObject {
  const { envelope, bodyStructure } = message
  if (!envelope) return message
  // Without the structure nobody knows the charset, and two readings of one subject would pass for two mails.
  const charset = textCharsetOf(bodyStructure)
  const read = (bytes: Buffer) => (bodyStructure ? decodeUndeclared(bytes, charset) : bytes.toString())
  const { subject } = envelope
  if (subject && (isMarked(subject) || subject.includes('=?'))) {
    envelope.subject = readable(subject, read)
    ;(envelope as MessageEnvelope).subjectAsUtf8 = fromMarks(subject, asEarlier)
  }
  for (const field of ['from', 'sender', 'replyTo', 'to', 'cc', 'bcc'] as const) {
    const list = envelope[field]
    for (const entry of list ?? []) readAddress(entry, read)
    // In a draft an address may be half typed.
    if (!list || message.flags?.has('\\Draft')) continue
    const whole = withWholeNames(list)
    if (field === 'from' && whole.length < list.length) (envelope as MessageEnvelope).fromAsListed = list
    envelope[field] = whole
  }
  return message
}

function readAddress(entry: MessageAddressObject, read: (bytes: Buffer) => string): void {
  if (entry.name) entry.name = readable(entry.name, read)
  if (entry.address && isMarked(entry.address))
    entry.address = fromMarks(entry.address, bytes => bytes.toString())
}

/** The library leaves encoded words as they are that have a question mark within. */
const readable = (text: string, read: (bytes: Buffer) => string) => decodeEncodedWords(fromMarks(text, read))

/** Only from words that say Latin-1 does UTF-8 come here. */
const asEarlier = (bytes: Buffer) => (isUtf8(bytes) ? readAsWindows1252(bytes) : bytes.toString())

/** All marks begin with this half, and the texts that old Japanese programs write in seven bits with an escape. */
const isMarked = (text: string) => text.includes('\udbff') || text.includes('\x1b$')

function fromMarks(text: string, read: (bytes: Buffer) => string): string {
  if (!isMarked(text)) return text
  return text.replace(RAW_TEXT, run => {
    if (!isMarked(run)) return run
    return read(
      Buffer.from(
        run.replace(MARK, mark => String.fromCharCode(mark.codePointAt(0)! - FIRST_MARK)),
        'latin1',
      ),
    )
  })
}
