import { createReadStream } from 'node:fs'
import { isDatedSeparator, isMboxSeparator, separatorDateOf } from './separatorLines.ts'

const MBOX_READ_CHUNK_BYTES = 1024 * 1024
const LINE_HEAD_BYTES = 256
const LF = 0x0a
const CR = 0x0d
const HEAD_STARTS = Buffer.from('F>')
const HEADER_FIELD = /^[!-9;-~]+:/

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
  #lines: Buffer[] | null = null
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
    return this.#done.splice(0)
  }

  end(): MboxMessage[] {
    if (this.#partial.length > 0) this.#line(Buffer.concat(this.#partial))
    if (this.#candidate) this.#lines?.push(this.#candidate.line)
    this.#flush(this.#offset)
    return this.#done.splice(0)
  }

  #line(line: Buffer): void {
    const held = this.#candidate
    const head = held || HEAD_STARTS.includes(line[0]!) ? line.toString('latin1', 0, LINE_HEAD_BYTES) : ''
    this.#candidate = null
    if (held && HEADER_FIELD.test(head)) this.#begin(held.head, held.offset)
    else if (held) this.#lines?.push(held.line)

    const isFrom = head.startsWith('From ')
    this.#isWide ??= isFrom && !isMboxSeparator(head, true)
    if (isFrom && (this.#isWide ? isDatedSeparator(head) : isMboxSeparator(head, this.#afterBlankLine)))
      this.#begin(head, this.#offset)
    else if (isFrom && this.#isWide && this.#afterBlankLine)
      this.#candidate = { line, head, offset: this.#offset }
    else this.#lines?.push(/^>+From /.test(head) ? line.subarray(1) : line)

    this.#offset += line.length
    this.#afterBlankLine = line[0] === LF || (line[0] === CR && line[1] === LF)
  }

  #begin(separator: string, offset: number): void {
    this.#flush(offset)
    this.#lines = []
    this.#separatorDate = separatorDateOf(separator)
  }

  #flush(endOffset: number): void {
    const entry = Buffer.concat(this.#lines ?? [])
    const frame = /\n(\r?\n)$/.exec(entry.subarray(-3).toString('latin1'))?.[1] ?? ''
    const raw = entry.subarray(0, entry.length - frame.length)
    if (raw.length > 0) this.#done.push({ raw, separatorDate: this.#separatorDate, endOffset })
  }
}
