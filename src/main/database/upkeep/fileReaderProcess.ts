import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

/** Writes the first bytes of a file to the standard output; see `readInOtherProcess`. */

const BLOCK_BYTES = 1024 * 1024

const [path, size] = process.argv.slice(2)
await pipeline(createReadStream(path!, { end: Number(size) - 1, highWaterMark: BLOCK_BYTES }), process.stdout)
