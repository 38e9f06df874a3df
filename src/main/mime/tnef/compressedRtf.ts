// The compressed RTF format of MS-OXRTFCP. Its header holds, little-endian: the compressed size, the raw size,
// the type and a CRC. Both sizes are the sender's claims.

const HEADER_BYTES = 16
const COMPRESSED = 0x75465a4c
const STORED = 0x414c454d

const MAX_RTF_DECOMPRESSED_BYTES = 20 * 1024 * 1024
const MAX_EXPANSION = 8

const DICTIONARY_BYTES = 4096
const INITIAL_DICTIONARY =
  '{\\rtf1\\ansi\\mac\\deff0\\deftab720{\\fonttbl;}{\\f0\\fnil \\froman \\fswiss \\fmodern \\fscript ' +
  '\\fdecor MS Sans SerifSymbolArialTimes New RomanCourier{\\colortbl\\red0\\green0\\blue0\r\n' +
  '\\par \\pard\\plain\\f0\\fs20\\b\\i\\u\\tab\\tx'

/** Null for what is no such stream or would grow beyond the limits. A stream that ends early gives its start. */
export function decompressRtfStream(stream: Buffer): Buffer | null {
  if (stream.length < HEADER_BYTES) return null
  const rawSize = stream.readUInt32LE(4)
  const type = stream.readUInt32LE(8)
  if (rawSize > MAX_RTF_DECOMPRESSED_BYTES) return null
  if (type === STORED) return stream.subarray(HEADER_BYTES, HEADER_BYTES + rawSize)
  return type === COMPRESSED ? decompressLzfu(stream.subarray(HEADER_BYTES, stream.readUInt32LE() + 4)) : null
}

function decompressLzfu(payload: Buffer): Buffer | null {
  const output = Buffer.alloc(Math.min(MAX_RTF_DECOMPRESSED_BYTES, payload.length * MAX_EXPANSION))
  const dictionary = Buffer.alloc(DICTIONARY_BYTES)
  let writeAt = dictionary.write(INITIAL_DICTIONARY, 'latin1')
  let length = 0
  const emit = (byte: number) => {
    output[length++] = byte
    dictionary[writeAt] = byte
    writeAt = (writeAt + 1) % DICTIONARY_BYTES
  }

  // Each control byte tells of eight tokens, lowest bit first, whether they are literals or references.
  let control = 1
  for (let position = 0; position < payload.length && length <= output.length; control >>= 1) {
    if (control === 1) control = 0x100 | payload[position++]!
    const isReference = (control & 1) === 1
    if (position + (isReference ? 2 : 1) > payload.length) break
    if (!isReference) {
      emit(payload[position++]!)
      continue
    }
    const token = payload.readUInt16BE(position)
    position += 2
    const offset = token >> 4
    if (offset === writeAt) break
    for (let index = 0; index < (token & 0xf) + 2; index++)
      emit(dictionary[(offset + index) % DICTIONARY_BYTES]!)
  }
  return length > output.length ? null : output.subarray(0, length)
}
