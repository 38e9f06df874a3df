/** A cursor that throws instead of reading past the end of its bytes. */
export class Reader {
  #bytes: Buffer
  #at = 0

  constructor(bytes: Buffer) {
    this.#bytes = bytes
  }

  get done(): boolean {
    return this.#at >= this.#bytes.length
  }

  byte(): number {
    if (this.done) throw new Error('leveldb: truncated')
    return this.#bytes[this.#at++]!
  }

  varint(): number {
    let value = 0
    for (let shift = 0; shift < 70; shift += 7) {
      const byte = this.byte()
      value += (byte & 0x7f) * 2 ** shift
      if (byte < 0x80) return value
    }
    throw new Error('leveldb: bad varint')
  }

  /** A view, not a copy. */
  bytes(length: number): Buffer {
    if (this.#at + length > this.#bytes.length) throw new Error('leveldb: truncated')
    this.#at += length
    return this.#bytes.subarray(this.#at - length, this.#at)
  }

  littleEndian(length: number): number {
    return this.bytes(length).readUIntLE(0, length)
  }
}
