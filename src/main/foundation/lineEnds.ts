const LF = 0x0a
const CR = 0x0d

/** CRLF line ends, which mail has on its way and signatures are made over. Such input comes back without a copy. */
export function canonicalizeCrlf(input: Uint8Array): Buffer {
  const bytes = Buffer.isBuffer(input) ? input : Buffer.from(input.buffer, input.byteOffset, input.byteLength)
  const isCanonical =
    everyOne(bytes, LF, at => bytes[at - 1] === CR) && everyOne(bytes, CR, at => bytes[at + 1] === LF)
  return isCanonical ? bytes : Buffer.from(bytes.toString('latin1').replace(/\r\n?|\n/g, '\r\n'), 'latin1')
}

function everyOne(bytes: Buffer, byte: number, test: (at: number) => boolean): boolean {
  for (let at = bytes.indexOf(byte); at >= 0; at = bytes.indexOf(byte, at + 1)) if (!test(at)) return false
  return true
}
