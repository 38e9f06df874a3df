// Raw messages and winmail.dat containers, put together by hand so that tests can also break them.

/** A message or a part: header lines, an empty line, the body. */
export function entity(headers: string[], body: string): string {
  // Each header line brings its own line end, so exactly one empty line follows, even with no
  // headers.
  return `${headers.map(line => `${line}\r\n`).join('')}\r\n${body}`
}

/**
 * Counts across all calls, so nested multiparts get different boundaries.
 */
let boundaries = 0

/** `type` may bring parameters of its own, as in 'signed; protocol="…"'. */
export function multipart(type: string, parts: string[], headers: string[] = []): string {
  // The closing x keeps one boundary from being the start of another: "b1" would also match "b10",
  // but "b1x" does not match "b10x".
  const boundary = `b${++boundaries}x`
  const body = `${parts.map(part => `--${boundary}\r\n${part}\r\n`).join('')}--${boundary}--\r\n`
  return entity([...headers, `Content-Type: multipart/${type}; boundary="${boundary}"`], body)
}

export function textPart(text: string, subtype = 'plain'): string {
  return entity([`Content-Type: text/${subtype}; charset=utf-8`], text)
}

export function filePart(
  filename: string,
  type: string,
  content: Buffer | string,
  headers: string[] = [],
): string {
  return entity(
    [
      `Content-Type: ${type}`,
      `Content-Disposition: attachment; filename="${filename}"`,
      'Content-Transfer-Encoding: base64',
      ...headers,
    ],
    Buffer.from(content).toString('base64').replace(/.{76}/g, '$&\r\n'),
  )
}

/**
 * Little-endian; a value below 0 or above 0xffffffff throws.
 */
export function word32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}

/** By property id; a key from 0x10000 up is a numeric name above that. */
type TnefProperties = Record<number, string | Buffer | number | Date | { object: Buffer }>

/**
 * Writes the number of properties, then a tag and a value for each. Integer keys are listed in
 * ascending order, whatever order the caller wrote them in.
 */
function propertyStream(properties: TnefProperties): Buffer {
  // The length leaves out the zero bytes that fill up to a multiple of four: 5 bytes get 3 more, 8
  // get none.
  const variable = (bytes: Buffer) => [
    word32(1),
    word32(bytes.length),
    bytes,
    Buffer.alloc(-bytes.length & 3),
  ]
  const encoded = Object.entries(properties).flatMap(([name, value]) => {
    const key = Number(name)
    // The id takes the upper half of the word and the type the lower: 0x0037 as a string gives
    // 0x0037001f. Key 0x18503 is written as the numeric name 0x8503.
    const tag = (type: number) =>
      key >= 0x10000
        ? [word32(0x8001_0000 + type), Buffer.alloc(16), word32(0), word32(key - 0x10000)]
        : [word32(key * 0x10000 + type)]
    // Numbers and strings must be dealt with first, because `in` throws on a primitive.
    if (typeof value === 'number') return [...tag(0x0003), word32(value)]
    if (typeof value === 'string') return [...tag(0x001f), ...variable(Buffer.from(`${value}\0`, 'utf16le'))]
    if ('object' in value) return [...tag(0x000d), ...variable(value.object)]
    if (!(value instanceof Date)) return [...tag(0x0102), ...variable(value)]
    const filetime = Buffer.alloc(8)
    // Counts steps of 100 nanoseconds since 1601. The product exceeds what a number holds exactly,
    // hence the BigInt.
    filetime.writeBigUInt64LE(BigInt(value.getTime() + 11_644_473_600_000) * 10_000n)
    return [...tag(0x0040), filetime]
  })
  return Buffer.concat([word32(Object.keys(properties).length), ...encoded])
}

export function record(level: number, id: number, data: Buffer): Buffer {
  // The sum of the data bytes alone, cut to 16 bits: 255 and 1 give 256, stored as 00 01.
  const checksum = data.reduce((sum, byte) => sum + byte, 0) & 0xffff
  return Buffer.concat([
    Buffer.of(level),
    word32(id),
    word32(data.length),
    data,
    word32(checksum).subarray(0, 2),
  ])
}

export function winmail(
  properties: TnefProperties,
  files: { name?: string | Buffer; content: string; properties?: TnefProperties }[] = [],
  codePage = 1252,
): Buffer {
  // The records of a file stay together, with 0x9002 opening the group. A name given as a string
  // is written as UTF-8 whatever `codePage` says; for other encodings pass a Buffer.
  return Buffer.concat([
    word32(0x223e9f78),
    Buffer.alloc(2),
    record(1, 0x9007, Buffer.concat([word32(codePage), word32(0)])),
    record(1, 0x9003, propertyStream(properties)),
    ...files.flatMap(file => [
      record(2, 0x9002, Buffer.alloc(14)),
      record(2, 0x8010, Buffer.concat([Buffer.from(file.name ?? ''), Buffer.alloc(1)])),
      record(2, 0x800f, Buffer.from(file.content)),
      record(2, 0x9005, propertyStream(file.properties ?? {})),
    ]),
  ])
}
