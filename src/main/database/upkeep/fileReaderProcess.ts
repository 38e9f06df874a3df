import { openSync, readSync, writeFileSync } from 'node:fs'

/** Writes the first bytes of a file to the standard output; see `startFileReader`. */

const STANDARD_OUTPUT = 1
/** Small enough for the processor's cache; larger ones take up to twice as long. */
const block = Buffer.allocUnsafe(128 * 1024)

const [path, size] = process.argv.slice(2)
const file = openSync(path!, 'r')
for (let left = Number(size), count = 1; left > 0 && count > 0; left -= count) {
  count = readSync(file, block, 0, Math.min(left, block.length), null)
  writeFileSync(STANDARD_OUTPUT, block.subarray(0, count))
}
