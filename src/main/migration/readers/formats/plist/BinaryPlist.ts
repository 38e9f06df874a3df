// Apple's binary property lists, and the keyed archives stored in them.
import { type Dictionary, dictionary, isDictionary } from '../../values.ts'

const MAX_DEPTH = 64
const TRAILER_BYTES = 32
const MIN_BYTES = 8 + TRAILER_BYTES
/** In single reads. Shared references are read at each use, so a small file could multiply the work without end. */
const MAX_WORK = 1_000_000
const BYTES_PER_WORK = 64

const WINDOWS_1252 = new TextDecoder('windows-1252')
const UTF_16 = new TextDecoder('utf-16be')
const UTF_8 = new TextDecoder()

/** The number of an object in a keyed archive's table. */
class PlistUid {
  readonly value: number

  constructor(value: number) {
    this.value = value
  }
}

const appleDate = (seconds: number) => new Date(Date.UTC(2001, 0, 1) + seconds * 1000)

/** The returned function counts one read of that size, and throws once the work is used up. */
function workLimit(): (bytes?: number) => void {
  let left = MAX_WORK
  return (bytes = 0) => {
    left -= 1 + bytes / BYTES_PER_WORK
    if (left < 0) throw new Error('plist reference')
  }
}

export const isBinaryPlist = (bytes: Buffer): boolean => bytes.toString('latin1', 0, 6) === 'bplist'

/** Undefined for anything but a sound binary list. */
export function parseBinaryPlist(bytes: Buffer): unknown {
  if (bytes.length < MIN_BYTES || !isBinaryPlist(bytes)) return undefined
  try {
    return readBinaryPlist(bytes)
  } catch {
    return undefined
  }
}

function readBinaryPlist(bytes: Buffer): unknown {
  const spend = workLimit()

  function within(at: number, size: number): Buffer {
    if (at + size > bytes.length) throw new Error('plist out of bounds')
    return bytes.subarray(at, at + size)
  }

  function uint(at: number, size: number): number {
    if (size < 1 || at + size > bytes.length) throw new Error('plist out of bounds')
    spend(size)
    let value = 0
    for (let index = at; index < at + size; index++) value = value * 256 + bytes[index]!
    return value
  }

  const trailer = bytes.length - TRAILER_BYTES
  const offsetSize = uint(trailer + 6, 1)
  const referenceSize = uint(trailer + 7, 1)
  const count = uint(trailer + 8, 8)
  const offsetTable = uint(trailer + 24, 8)
  if (offsetTable + count * offsetSize > trailer) return undefined

  /** A length of 15 or more stands in an integer behind the marker. */
  function content(at: number, info: number): { start: number; length: number } {
    if (info < 15) return { start: at, length: info }
    const marker = uint(at, 1)
    if (marker >> 4 !== 1) throw new Error('plist length is no integer')
    const size = 2 ** (marker & 15)
    return { start: at + 1 + size, length: uint(at + 1, size) }
  }

  function object(reference: number, depth: number): unknown {
    if (depth > MAX_DEPTH || reference >= count) throw new Error('plist reference')
    const markerAt = uint(offsetTable + reference * offsetSize, offsetSize)
    const marker = uint(markerAt, 1)
    const [kind, info, at] = [marker >> 4, marker & 15, markerAt + 1]
    switch (kind) {
      case 0:
        return info === 8 || info === 9 ? info === 9 : null
      case 1:
        return info === 3 || info === 4
          ? Number(bytes.readBigInt64BE(at + 2 ** info - 8))
          : uint(at, 2 ** info)
      case 2:
        return info === 2 ? bytes.readFloatBE(at) : bytes.readDoubleBE(at)
      case 3:
        return appleDate(bytes.readDoubleBE(at))
      case 8:
        return new PlistUid(uint(at, info + 1))
    }

    const { start, length } = content(at, info)
    if (kind >= 4 && kind <= 7) {
      const data = kind === 6 ? within(start, length * 2) : bytes.subarray(start, start + length)
      spend(data.length)
      if (kind === 4) return Buffer.from(data)
      return kind === 5 ? WINDOWS_1252.decode(data) : kind === 6 ? UTF_16.decode(data) : UTF_8.decode(data)
    }
    const member = (index: number) => object(uint(start + index * referenceSize, referenceSize), depth + 1)
    within(start, length * referenceSize)
    if (kind === 10 || kind === 12) return Array.from({ length }, (_, index) => member(index))
    if (kind !== 13) throw new Error('plist object type')
    return textKeyed(Array.from({ length }, (_, index) => [member(index), member(length + index)]))
  }

  return object(uint(trailer + 16, 8), 0)
}

function textKeyed(entries: [unknown, unknown][]): Dictionary {
  return Object.fromEntries(entries.filter(([key]) => typeof key === 'string'))
}

/** A database column as plain values; undefined unless it holds a readable binary list. */
export function readKeyedArchive(column: unknown): unknown {
  return Buffer.isBuffer(column) ? unarchiveKeyed(parseBinaryPlist(column)) : undefined
}

/** A value that is no keyed archive comes back as it is. A ring of references is cut where it closes. */
function unarchiveKeyed(archive: unknown): unknown {
  const { $archiver, $objects, $top } = dictionary(archive)
  if ($archiver !== 'NSKeyedArchiver' || !Array.isArray($objects)) return archive
  const objects: unknown[] = $objects
  const spend = workLimit()
  const beingResolved = new Set<number>()

  function resolve(value: unknown, depth: number): unknown {
    spend(typeof value === 'string' ? value.length : 0)
    if (depth > MAX_DEPTH) return undefined
    const inner = (item: unknown) => resolve(item, depth + 1)
    if (value instanceof PlistUid) {
      if (value.value === 0 || value.value >= objects.length) return null
      if (beingResolved.has(value.value)) return undefined
      beingResolved.add(value.value)
      const resolved = inner(objects[value.value])
      beingResolved.delete(value.value)
      return resolved
    }
    if (Array.isArray(value)) return value.map(inner)
    if (!isDictionary(value)) return value

    const { $class, 'NS.keys': keys, 'NS.objects': items, 'NS.time': time } = value
    if (Array.isArray(items)) {
      return Array.isArray(keys)
        ? textKeyed(keys.map((key, at) => [inner(key), inner(items[at])]))
        : items.map(inner)
    }
    if ('NS.string' in value) return inner(value['NS.string'])
    const className = $class instanceof PlistUid && dictionary(objects[$class.value]).$classname
    if (className === 'NSDate' && typeof time === 'number') return appleDate(time)
    if ('NS.data' in value) return inner(value['NS.data'])
    const fields = Object.entries(value).filter(([key]) => key !== '$class')
    return textKeyed(fields.map(([key, field]) => [key, inner(field)]))
  }

  try {
    const { root } = dictionary($top)
    if (root instanceof PlistUid) return resolve(root, 0)
    return objects.length > 1 ? resolve(new PlistUid(1), 0) : undefined
  } catch {
    // Nothing rather than a part: a rule could be missing its last conditions.
    return undefined
  }
}
