import { createReadStream } from 'node:fs'
import { isDatedSeparator, isMboxSeparator, separatorDateOf } from './separatorLines.ts'

const MBOX_READ_CHUNK_BYTES = 1024 * 1024
const LINE_HEAD_BYTES = 256
/** No mail has as much; another kind of file would fill the memory. */
export const MAX_MAIL_BYTES = 1024 ** 3
const LF = 0x0a
const CR = 0x0d
const HEAD_STARTS = Buffer.from('F>')
export const HEADER_FIELD = /^[!-9;-~]+:/

/** Editors put one in front of a file that they have saved. */
export const withoutByteOrderMark = (raw: Buffer): Buffer =>
  raw.toString('latin1', 0, 3) === '\xef\xbb\xbf' ? raw.subarray(3) : raw

interface MboxOptions {
  /**
   * "narrow": a From line separates when it is dated, or looks like a separator after a blank line.
   * "thunderbird": also any From line between a blank line and a header field. "auto": the first line decides.
   */
  separators?: 'auto' | 'thunderbird' | 'narrow'
}

export interface MboxMessage {
  /** As the file holds it, less the escaping of From lines and the blank line that frames it. */
  raw: Buffer
  separatorDate?: Date
  /** How far into the file its entry reaches. */
  endOffset: number
}

/** Holds one piece of the file and one message at a time, so a file of any size can be read. */
export function readMboxFile(path: string, options?: MboxOptions): AsyncGenerator<MboxMessage> {
  return mboxMessagesOf(createReadStream(path, { highWaterMark: MBOX_READ_CHUNK_BYTES }), options)
}

export async function* mboxMessagesOf(
  pieces: AsyncIterable<Buffer> | Iterable<Buffer>,
  options?: MboxOptions,
): AsyncGenerator<MboxMessage> {
  const splitter = new MboxSplitter(options)
  for await (const piece of pieces) yield* splitter.push(piece)
  yield* splitter.end()
}

/** Splits on bytes, so that 8-bit text in any charset passes untouched. */
class MboxSplitter {
  #partial: Buffer[] = []
  /** Null before the first separator. */
  #runs: { buffer: ArrayBufferLike; start: number; end: number }[] | null = null
  #entryOffset = 0
  #separatorDate: Date | undefined
  #afterBlankLine = true
  #offset = 0
  #done: MboxMessage[] = []
  /** Undefined until the first line has decided. */
  #isWide: boolean | undefined
  /** A From line that separates only if a header field follows. */
  #candidate: { line: Buffer; head: string; offset: number } | null = null

  constructor({ separators = 'auto' }: MboxOptions = {}) {
    this.#isWide = separators === 'auto' ? undefined : separators === 'thunderbird'
  }

  push(piece: Buffer): MboxMessage[] {
    let start = 0
    for (let end = piece.indexOf(LF); end >= 0; end = piece.indexOf(LF, start)) {
      const line = piece.subarray(start, end + 1)
      this.#line(this.#partial.length > 0 ? Buffer.concat([...this.#partial.splice(0), line]) : line)
      start = end + 1
    }
    if (start < piece.length) this.#partial.push(piece.subarray(start))
    const heldFrom = this.#runs ? this.#entryOffset : this.#offset
    const held = this.#offset - heldFrom + this.#partial.reduce((sum, { length }) => sum + length, 0)
    if (held > MAX_MAIL_BYTES) throw new Error('The file holds an entry that is too large for a mail')
    return this.#done.splice(0)
  }

  end(): MboxMessage[] {
    if (this.#partial.length > 0) this.#line(Buffer.concat(this.#partial))
    if (this.#candidate) this.#keep(this.#candidate.line)
    this.#flush(this.#offset)
    return this.#done.splice(0)
  }

  #line(wholeLine: Buffer): void {
    const line = this.#offset === 0 ? withoutByteOrderMark(wholeLine) : wholeLine
    const held = this.#candidate
    const head = held || HEAD_STARTS.includes(line[0]!) ? line.toString('latin1', 0, LINE_HEAD_BYTES) : ''
    this.#candidate = null
    if (held && HEADER_FIELD.test(head)) this.#begin(held.head, held.offset)
    else if (held) this.#keep(held.line)

    const isFrom = head.startsWith('From ')
    this.#isWide ??= isFrom && !isMboxSeparator(head, true)
    if (isFrom && (this.#isWide ? isDatedSeparator(head) : isMboxSeparator(head, this.#afterBlankLine)))
      this.#begin(head, this.#offset)
    else if (isFrom && this.#isWide && this.#afterBlankLine)
      this.#candidate = { line, head, offset: this.#offset }
    else this.#keep(/^>+From /.test(head) ? line.subarray(1) : line)

    this.#offset += wholeLine.length
    this.#afterBlankLine = line[0] === LF || (line[0] === CR && line[1] === LF)
  }

  /** Lines that follow each other in a piece stay one, since millions of them would fill the memory. */
  #keep(line: Buffer): void {
    const last = this.#runs?.at(-1)
    const { buffer, byteOffset: start } = line
    if (last?.buffer === buffer && last.end === start) last.end += line.length
    else this.#runs?.push({ buffer, start, end: start + line.length })
  }

  #begin(separator: string, offset: number): void {
    this.#flush(offset)
    this.#runs = []
    this.#entryOffset = offset
    this.#separatorDate = separatorDateOf(separator)
  }

  #flush(endOffset: number): void {
    const runs = this.#runs ?? []
    const entry = Buffer.concat(runs.map(({ buffer, start, end }) => Buffer.from(buffer, start, end - start)))
    const frame = /\n(\r?\n)$/.exec(entry.subarray(-3).toString('latin1'))?.[1] ?? ''
    const raw = entry.subarray(0, entry.length - frame.length)
    if (raw.length > 0) this.#done.push({ raw, separatorDate: this.#separatorDate, endOffset })
  }
}
