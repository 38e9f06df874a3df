// Reads a LevelDB folder without its lock and its manifest: of all writes to a key, the sequence numbers pick the last.
import { join } from 'node:path'
import { readBoundedFileSync } from '#main/foundation/boundedFile.ts'
import { namesIn, orElse } from '../../../detection/fileProbes.ts'
import { Reader } from './Reader.ts'
import { snappyUncompress } from './snappy.ts'

const MAX_FILE_BYTES = 64 * 1024 * 1024
const LOG_BLOCK_SIZE = 32_768
const LOG_HEADER_SIZE = 7
const RECORD = { whole: 1, first: 2, middle: 3, last: 4 }
const TABLE_FOOTER_SIZE = 48
const TABLE_MAGIC = Buffer.from('57fb808b247547db', 'hex')
const BLOCK_TRAILER_SIZE = 5
const KEY_TRAILER_SIZE = 8
const TYPE_DELETION = 0
const TYPE_VALUE = 1
/** Every 16th key of a block is written in full, so honest keys stay well below this multiple of the block's size. */
const MAX_KEY_GROWTH = 32

/** By the key's bytes as Latin-1 text. A deletion has no value. */
type Writes = Map<string, { sequence: bigint; value?: Buffer }>

/** The live keys. Damage costs the rest of a batch, block or file and never throws. */
export function readLevelDb(dir: string): Map<string, Buffer> {
  const writes: Writes = new Map()
  for (const name of namesIn(dir).filter(name => /^\d+\.(log|ldb|sst)$/.test(name))) {
    const read = name.endsWith('.log') ? readLogFile : readTableFile
    orElse(() => read(readBoundedFileSync(join(dir, name), MAX_FILE_BYTES), writes), undefined)
  }
  return new Map([...writes].flatMap(([key, { value }]) => (value ? [[key, value] as const] : [])))
}

function remember(writes: Writes, key: Buffer, sequence: bigint, value: Buffer | undefined): void {
  const name = key.toString('latin1')
  const known = writes.get(name)
  if (!known || known.sequence < sequence) writes.set(name, { sequence, value: value && Buffer.from(value) })
}

function readLogFile(file: Buffer, writes: Writes): void {
  for (const record of logRecords(file)) orElse(() => readBatch(new Reader(record), writes), undefined)
}

function* logRecords(file: Buffer): Generator<Buffer> {
  let fragments: Buffer[] | undefined
  for (let at = 0; at + LOG_HEADER_SIZE <= file.length; ) {
    const left = LOG_BLOCK_SIZE - (at % LOG_BLOCK_SIZE)
    const [length, type] = [file.readUInt16LE(at + 4), file[at + 6]]
    if (left < LOG_HEADER_SIZE || (type === 0 && length === 0)) {
      at += left
      continue
    }
    if (LOG_HEADER_SIZE + length > Math.min(left, file.length - at)) return
    at += LOG_HEADER_SIZE + length
    if (type === RECORD.whole || type === RECORD.first) fragments = []
    else if (type !== RECORD.middle && type !== RECORD.last) return
    fragments?.push(file.subarray(at - length, at))
    if (type === RECORD.whole || type === RECORD.last) {
      if (fragments) yield Buffer.concat(fragments)
      fragments = undefined
    }
  }
}

function readBatch(batch: Reader, writes: Writes): void {
  const sequence = batch.bytes(8).readBigUInt64LE()
  const count = batch.littleEndian(4)
  for (let index = 0; index < count && !batch.done; index++) {
    const type = batch.byte()
    if (type !== TYPE_VALUE && type !== TYPE_DELETION) return
    const key = batch.bytes(batch.varint())
    remember(
      writes,
      key,
      sequence + BigInt(index),
      type === TYPE_VALUE ? batch.bytes(batch.varint()) : undefined,
    )
  }
}

function readTableFile(file: Buffer, writes: Writes): void {
  if (file.length < TABLE_FOOTER_SIZE || !file.subarray(-TABLE_MAGIC.length).equals(TABLE_MAGIC)) return
  const footer = new Reader(file.subarray(-TABLE_FOOTER_SIZE))
  // The first handle is that of the filters' index.
  blockHandle(footer)
  let readUpTo = 0
  for (const index of blockEntries(tableBlock(file, blockHandle(footer)))) {
    const handle = orElse(() => blockHandle(new Reader(index.value)), undefined)
    // Blocks follow each other. An index that named one over and over could keep us busy for hours.
    if (!handle || handle.start < readUpTo || handle.end > file.length) continue
    readUpTo = handle.end
    for (const { key, value } of blockEntries(orElse(() => tableBlock(file, handle), undefined))) {
      if (key.length < KEY_TRAILER_SIZE) continue
      const trailer = key.readBigUInt64LE(key.length - KEY_TRAILER_SIZE)
      const type = Number(trailer & 0xffn)
      if (type !== TYPE_VALUE && type !== TYPE_DELETION) continue
      remember(
        writes,
        key.subarray(0, -KEY_TRAILER_SIZE),
        trailer >> 8n,
        type === TYPE_VALUE ? value : undefined,
      )
    }
  }
}

function blockHandle(reader: Reader) {
  const start = reader.varint()
  return { start, end: start + reader.varint() }
}

/** Undefined for a compression that we do not know. */
function tableBlock(file: Buffer, { start, end }: ReturnType<typeof blockHandle>): Buffer | undefined {
  if (end + BLOCK_TRAILER_SIZE > file.length) throw new Error('leveldb: block outside the table')
  const [stored, compression] = [file.subarray(start, end), file[end]]
  if (compression === 0) return stored
  return compression === 1 ? snappyUncompress(stored) : undefined
}

function* blockEntries(block: Buffer | undefined): Generator<{ key: Buffer; value: Buffer }> {
  if (!block || block.length < 4) return
  const restartCount = block.readUInt32LE(block.length - 4)
  const entries = new Reader(block.subarray(0, Math.max(0, block.length - 4 * (restartCount + 1))))
  let key = Buffer.alloc(0)
  let allowance = block.length * MAX_KEY_GROWTH
  while (!entries.done) {
    const [shared, unshared, valueLength] = [entries.varint(), entries.varint(), entries.varint()]
    allowance -= shared
    if (shared > key.length || allowance < 0) throw new Error('leveldb: bad block entry')
    key = Buffer.concat([key.subarray(0, shared), entries.bytes(unshared)])
    yield { key, value: entries.bytes(valueLength) }
  }
}
