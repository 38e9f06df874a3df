// The property streams inside a winmail.dat (MS-OXTNEF, MS-OXCDATA). All numbers are little-endian.

export type MapiValue = number | bigint | boolean | string | Buffer | null

/** By property id, or by `namedKey`. */
export type MapiPropertyMap = Map<number, MapiValue>

const FIRST_NAMED_ID = 0x8000
/** Some names are numbers that other properties have as their id: of a meeting, 0x1a is a time, else the message's class. */
export const namedKey = (name: number) => 0x10000 + name

const MULTI_VALUED = 0x1000
const GUID_BYTES = 16
/** In the code page of the sender's machine. */
const TEXT_TYPE = 30

export const withoutEndingNuls = (text: string) => text.replace(/(?<!\0)\0+$/, '')

const VARIABLE_TYPES: Record<number, (bytes: Buffer) => MapiValue> = {
  // An object, such as an attached mail.
  13: () => null,
  31: bytes => withoutEndingNuls(bytes.toString('utf16le')),
  258: bytes => Buffer.from(bytes),
}

const FIXED_TYPES: Record<number, [width: number, read: (bytes: Buffer) => MapiValue]> = {
  1: [4, () => null],
  2: [4, bytes => bytes.readUInt16LE()],
  3: [4, bytes => bytes.readUInt32LE()],
  4: [4, bytes => bytes.readFloatLE()],
  5: [8, bytes => bytes.readDoubleLE()],
  6: [8, bytes => bytes.readBigUInt64LE()],
  7: [8, () => null],
  10: [4, () => null],
  11: [4, bytes => bytes.readUInt32LE() !== 0],
  20: [8, bytes => bytes.readBigUInt64LE()],
  64: [8, bytes => bytes.readBigUInt64LE()],
  72: [16, bytes => Buffer.from(bytes)],
}

/**
 * A property that runs past the end or has an unknown type ends the stream; those before it are kept. `readText` decodes
 * the texts that are no Unicode.
 */
export function parseMapiProps(data: Buffer, readText: (bytes: Buffer) => string): MapiPropertyMap {
  const properties: MapiPropertyMap = new Map()
  let offset = 0
  const take = (length: number) => {
    if (offset + length > data.length) throw new RangeError('The property stream ends too early')
    const bytes = data.subarray(offset, offset + length)
    offset += Math.ceil(length / 4) * 4
    return bytes
  }
  const word = () => take(4).readUInt32LE()
  const readKey = (id: number) => {
    if (id < FIRST_NAMED_ID) return id
    take(GUID_BYTES)
    if (word() === 0) return namedKey(word())
    take(word())
    return id
  }

  try {
    for (let left = word(); left > 0; left--) {
      const tag = take(4)
      const type = tag.readUInt16LE()
      const key = readKey(tag.readUInt16LE(2))
      const plainType = type & ~MULTI_VALUED
      const variable = plainType === TEXT_TYPE ? readText : VARIABLE_TYPES[plainType]
      const fixed = FIXED_TYPES[plainType]
      if (!variable && !fixed) break
      // The last of several values stays.
      for (let values = variable || type & MULTI_VALUED ? word() : 1; values > 0; values--) {
        properties.set(key, variable ? variable(take(word())) : fixed![1](take(fixed![0])))
      }
    }
  } catch (error) {
    if (!(error instanceof RangeError)) throw error
  }
  return properties
}

/** Null for a property that is missing, no text, or only white space. */
export function textProperty(properties: MapiPropertyMap, key: number): string | null {
  const value = properties.get(key)
  return typeof value === 'string' && value.trim() !== '' ? value : null
}
