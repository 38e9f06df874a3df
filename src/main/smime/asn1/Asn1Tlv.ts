// Reads BER, of which DER is the strict form. Signatures cover the bytes as they came, so nothing is ever encoded
// again: a node is a view of its place in the caller's bytes.

const ASN1_TAG = {
  BOOLEAN: 1,
  INTEGER: 2,
  BIT_STRING: 3,
  OCTET_STRING: 4,
  NULL: 5,
  OID: 6,
  ENUMERATED: 10,
  SEQUENCE: 16,
  SET: 17,
  IA5_STRING: 22,
  UTC_TIME: 23,
  GENERALIZED_TIME: 24,
} as const

const UNIVERSAL = 0
const CONTEXT = 2
const MAX_DEPTH = 64
/** Two bytes make a node, so a small input could fill the memory. A large mail sent in pieces stays below this. */
const MAX_NODES = 500_000
const MAX_OID_BYTES = 128
const NO_CHILDREN: readonly Asn1Node[] = []

export interface Asn1Node {
  buffer: Buffer
  cls: number
  constructed: boolean
  tag: number
  start: number
  contentStart: number
  /** Before the end-of-contents octets of an indefinite length. */
  contentEnd: number
  end: number
  children: readonly Asn1Node[]
}

/** The accessors take a missing node too, so callers index untrusted structures without testing bounds. */
export type MaybeNode = Asn1Node | undefined

interface Input {
  buffer: Buffer
  nodesLeft: number
  /** At this depth nodes have no children yet, except where only these tell the length. */
  unreadFrom: number
}

/** Throws on malformed input. Bytes behind the root are ignored. */
export function parseAsn1(buffer: Buffer, unreadFrom = MAX_DEPTH + 1): Asn1Node {
  return readNode({ buffer, nodesLeft: MAX_NODES, unreadFrom }, 0, buffer.length, 0)
}

/** The unread children one after the other, with theirs unread: all nodes of a long list would fill the memory. */
export function* readChildren({ buffer, contentStart, contentEnd }: Asn1Node): Generator<Asn1Node, void> {
  for (let at = contentStart; at < contentEnd; ) {
    const child = readNode({ buffer, nodesLeft: MAX_NODES, unreadFrom: 0 }, at, contentEnd, 0)
    yield child
    at = child.end
  }
}

export function tryAsn1(buffer: Buffer): MaybeNode {
  try {
    return parseAsn1(buffer)
  } catch {
    return undefined
  }
}

function readNode(input: Input, start: number, limit: number, depth: number): Asn1Node {
  const { buffer } = input
  if (depth > MAX_DEPTH) throw new Error('ASN.1 nesting too deep')
  if (--input.nodesLeft < 0) throw new Error('ASN.1 has too many elements')
  if (limit - start < 2) throw new Error('ASN.1 truncated header')
  let at = start
  const identifier = buffer[at++]!
  const constructed = (identifier & 0x20) !== 0
  let tag = identifier & 0x1f
  if (tag === 0x1f) {
    tag = 0
    do {
      if (at >= limit) throw new Error('ASN.1 truncated tag')
      tag = tag * 128 + (buffer[at]! & 0x7f)
    } while (buffer[at++]! & 0x80)
  }

  if (at >= limit) throw new Error('ASN.1 truncated length')
  let length = buffer[at++]!
  const indefinite = length === 0x80
  if (indefinite && !constructed) throw new Error('ASN.1 indefinite length on a primitive')
  if (length > 0x80) {
    const count = length & 0x7f
    if (count > 4) throw new Error('ASN.1 length too large')
    if (at + count > limit) throw new Error('ASN.1 truncated length')
    length = buffer.readUIntBE(at, count)
    at += count
  }

  const contentStart = at
  let contentEnd = indefinite ? limit : at + length
  if (contentEnd > limit) throw new Error('ASN.1 content runs past its container')
  let children = NO_CHILDREN
  if (constructed && (indefinite || depth < input.unreadFrom)) {
    const found: Asn1Node[] = []
    while (indefinite || at < contentEnd) {
      if (indefinite && limit - at < 2) throw new Error('ASN.1 missing end-of-contents')
      if (indefinite && buffer[at] === 0 && buffer[at + 1] === 0) break
      const child = readNode(input, at, contentEnd, depth + 1)
      found.push(child)
      at = child.end
    }
    children = found
    contentEnd = at
  }
  const end = indefinite ? contentEnd + 2 : contentEnd
  return { buffer, cls: identifier >> 6, constructed, tag, start, contentStart, contentEnd, end, children }
}

export function nodeBytes(node: Asn1Node): Buffer {
  return node.buffer.subarray(node.start, node.end)
}

export function nodeContent(node: Asn1Node): Buffer {
  return node.buffer.subarray(node.contentStart, node.contentEnd)
}

/** A copy; a string that was sent in pieces is joined. */
export function octetStringValue(node: Asn1Node): Buffer {
  return Buffer.concat(node.constructed ? node.children.map(octetStringValue) : [nodeContent(node)])
}

/** The node itself when it has this universal tag. */
export function universal(node: MaybeNode, tag: keyof typeof ASN1_TAG): MaybeNode {
  return node?.cls === UNIVERSAL && node.tag === ASN1_TAG[tag] ? node : undefined
}

export function isContext(node: MaybeNode, tag: number): boolean {
  return node?.cls === CONTEXT && node.tag === tag
}

/** The first child with this context-specific tag. */
export function contextChild(node: MaybeNode, tag: number): MaybeNode {
  return node?.children.find(child => isContext(child, tag))
}

export function octetsOf(node: MaybeNode): Buffer | undefined {
  return node && universal(node, 'OCTET_STRING') && octetStringValue(node)
}

/** The content of a primitive node with this universal tag. */
export function primitiveOf(node: MaybeNode, tag: keyof typeof ASN1_TAG): Buffer | undefined {
  return node && universal(node, tag) && !node.constructed ? nodeContent(node) : undefined
}

export function oidOf(node: MaybeNode): string | undefined {
  const content = primitiveOf(node, 'OID')
  if (!content?.length || content.length > MAX_OID_BYTES) return undefined
  const arcs: number[] = []
  let value = 0
  for (const byte of content) {
    value = value * 128 + (byte & 0x7f)
    if (byte & 0x80) continue
    if (arcs.length > 0) arcs.push(value)
    else arcs.push(...(value < 80 ? [Math.floor(value / 40), value % 40] : [2, value - 80]))
    value = 0
  }
  return arcs.join('.')
}

/** Without leading zero octets: the one form in which serial numbers are compared. */
export function integerHex(node: MaybeNode): string | undefined {
  const content = primitiveOf(node, 'INTEGER')
  if (!content) return undefined
  const first = content.findIndex(byte => byte !== 0)
  return first < 0 ? '0' : content.toString('hex', first)
}

export function integerOf(node: MaybeNode): number | undefined {
  const hex = integerHex(node)
  return hex === undefined ? undefined : Number.parseInt(hex, 16)
}

export function boolOf(node: MaybeNode): boolean {
  return node !== undefined && !node.constructed && nodeContent(node)[0] !== 0
}

/** In epoch milliseconds. Only times in UTC are read. */
export function timeOf(node: MaybeNode): number | undefined {
  const short = primitiveOf(node, 'UTC_TIME')?.toString('latin1')
  const text = short
    ? (short >= '50' ? '19' : '20') + short
    : primitiveOf(node, 'GENERALIZED_TIME')
        ?.toString('latin1')
        .replace(/\.\d+Z$/, 'Z')
  const match = text?.match(/^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)?Z$/)
  if (!match) return undefined
  const [year = 0, month = 0, ...rest] = match.slice(1).map(digits => Number(digits ?? 0))
  return Date.UTC(year, month - 1, ...rest)
}

export interface DerExtension {
  oid: string
  critical: boolean
  /** Missing when it does not parse. */
  value: MaybeNode
}

/** The extensions of a certificate, a revocation list or one of its entries. */
export function readExtensions(list: MaybeNode): DerExtension[] {
  return (universal(list, 'SEQUENCE')?.children ?? []).map(({ children }) => {
    const value = octetsOf(children.at(-1))
    return {
      oid: oidOf(children[0]) ?? '',
      critical: boolOf(universal(children[1], 'BOOLEAN')),
      value: value && tryAsn1(value),
    }
  })
}
