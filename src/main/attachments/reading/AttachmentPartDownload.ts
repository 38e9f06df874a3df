import type { ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { guarded } from '#main/foundation/failures.ts'
import { allNodes, type Structure, type StructureNode } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { findStructurePart } from '#main/mime/content/textParts.ts'
import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import { decodeBytes } from '#main/mime/raw/MimeRaw.ts'

const ATTACHMENT_DOWNLOAD_CHUNK_BYTES = 4 * 1024 * 1024
const MIN_CHUNK_BYTES = 64 * 1024
/** No transfer encoding makes a part more than this many times larger. */
const MAX_ENCODING_GROWTH = 4
const SMALL_PART_BYTES = 128 * 1024
const SMALL_PARTS_AT_ONCE = 40
const BY_UID = { uid: true }

export type PartDownload =
  { kind: 'bytes'; buf: Buffer; charset: string | null } | { kind: 'too-large' } | { kind: 'missing' }

/**
 * Fetches the small ones of these parts many at a time: some servers read the whole mail for each command. Its answer is
 * still transfer-encoded, and undefined for a part that has to be fetched by itself.
 */
export function smallPartReader(
  client: ImapFlow,
  uid: number,
  structure: Structure,
  partIds: readonly string[],
): (partId: string) => Promise<Buffer | undefined> {
  const sizes = new Map(allNodes(structure).map(({ part, size }) => [part, size]))
  const small = partIds.filter(id => (sizes.get(id) ?? SMALL_PART_BYTES) < SMALL_PART_BYTES)
  let fetched = new Map<string, Buffer | undefined>()
  return async partId => {
    const at = small.indexOf(partId)
    if (at >= 0 && !fetched.has(partId)) {
      const keys = small.slice(at, at + SMALL_PARTS_AT_ONCE)
      const bodyParts = keys.map(key => ({ key, start: 0, maxLength: SMALL_PART_BYTES }))
      const message = await guarded(
        'Small parts could not be fetched together:',
        () => client.fetchOne(String(uid), { bodyParts }, BY_UID),
        false,
      )
      const parts = typeof message === 'object' ? message.bodyParts : undefined
      fetched = new Map(keys.map(key => [key, parts?.get(key.toLowerCase())]))
    }
    const bytes = fetched.get(partId)
    // A server may give less than it is asked for, and the size in the structure is only what it claims.
    const isWhole = bytes && bytes.length >= sizes.get(partId)! && bytes.length < SMALL_PART_BYTES
    return isWhole ? bytes : undefined
  }
}

/** A limited download asks for little more than its limit at a time. */
function downloadChunkBytes(maxBytes = Number.POSITIVE_INFINITY): number {
  return Math.min(ATTACHMENT_DOWNLOAD_CHUNK_BYTES, Math.max(MIN_CHUNK_BYTES, maxBytes))
}

/**
 * One part as its sender attached it: the transfer encoding undone, the characters untouched. The caller holds
 * the lock of the folder. Never returns a part that was cut short: throws when the connection goes.
 *
 * The client's own `download` is no use here, as it converts the charset and line breaks of inline text.
 */
export async function downloadAttachmentPart(
  client: ImapFlow,
  uid: number,
  partId: string,
  {
    maxBytes = Number.POSITIVE_INFINITY,
    structure,
    whole,
  }: { maxBytes?: number | undefined; structure?: Structure; whole?: Buffer | undefined } = {},
): Promise<PartDownload> {
  const root = structure ?? (await fetchStructure(client, uid))
  const node = findStructurePart(root, partId)
  if (!node) return { kind: 'missing' }
  const encoding = node.encoding?.toLowerCase().replace(/[^a-z0-9-]/g, '')
  const maxEncodedBytes = maxBytes * (encoding === 'base64' ? 1.5 : MAX_ENCODING_GROWTH) + MIN_CHUNK_BYTES
  if ((node.size ?? 0) > maxEncodedBytes) return { kind: 'too-large' }

  const key = node === root ? 'TEXT' : partId
  const maxLength = downloadChunkBytes(maxBytes)
  const chunks = whole ? [whole] : []
  let start = 0
  while (!whole) {
    const message = await client.fetchOne(String(uid), { bodyParts: [{ key, start, maxLength }] }, BY_UID)
    assertConnected(client)
    if (!message) return { kind: 'missing' }
    const chunk = message.bodyParts?.get(key.toLowerCase())
    if (!chunk && start === 0 && node.size) return { kind: 'missing' }
    if (!chunk?.length) {
      // Of a mail that is expunged half-way, the next piece is empty, too.
      const isThere = start >= (node.size ?? 0) || (await client.fetchOne(String(uid), { uid: true }, BY_UID))
      if (!isThere) return { kind: 'missing' }
      break
    }
    chunks.push(chunk)
    start += chunk.length
    if (start > maxEncodedBytes) return { kind: 'too-large' }
    // A server may give less than it is asked for, or always the whole part, and the size in the structure is only what
    // it claims.
    if (chunk.length !== maxLength && start >= (node.size ?? 0)) break
  }

  const [first = Buffer.alloc(0), ...rest] = chunks
  const buf = await decodePart(first, rest, encoding ?? null)
  if (buf.length > maxBytes) return { kind: 'too-large' }
  return { kind: 'bytes', buf, charset: node.parameters?.charset?.trim().toLowerCase() || null }
}

/** Takes the part in pieces, so that only a thread has to join those of a long one. */
export const decodePart = inThreadWhenLong(
  'decodePart',
  (start: Buffer, rest: readonly Buffer[], encoding: string | null) =>
    decodeBytes(encoding, rest.length > 0 ? Buffer.concat([start, ...rest]) : start),
)

/** Null when the server has no such message. */
async function fetchStructure(client: ImapFlow, uid: number): Promise<StructureNode | null> {
  const message = await client.fetchOne(String(uid), { bodyStructure: true }, BY_UID)
  assertConnected(client)
  return message ? (message.bodyStructure ?? null) : null
}

/** On a dead connection the client answers nothing instead of failing. */
function assertConnected(client: ImapFlow): void {
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
}
