import type { ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { guarded } from '#main/foundation/failures.ts'
import { allNodes, type Structure, type StructureNode } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { findStructurePart } from '#main/mime/content/textParts.ts'
import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import { decodeBytes } from '#main/mime/raw/MimeRaw.ts'
import { beginTransfer, type Transfer, tellProgress } from './transfers.ts'

const MAX_PIECE_BYTES = 4 * 1024 * 1024
const MIN_PIECE_BYTES = 64 * 1024
/** A piece that takes longer is lost too often where the line keeps breaking. */
const PIECE_MS = 2_000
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
    transfer = beginTransfer([]),
  }: {
    maxBytes?: number | undefined
    structure?: Structure
    whole?: Buffer | undefined
    transfer?: Transfer | undefined
  } = {},
): Promise<PartDownload> {
  const root = structure ?? (await fetchStructure(client, uid))
  const node = findStructurePart(root, partId)
  if (!node) return { kind: 'missing' }
  const encoding = node.encoding?.toLowerCase().replace(/[^a-z0-9-]/g, '')
  const maxEncodedBytes = maxBytes * (encoding === 'base64' ? 1.5 : MAX_ENCODING_GROWTH) + MIN_PIECE_BYTES
  if ((node.size ?? 0) > maxEncodedBytes) return { kind: 'too-large' }

  transfer.total = node.size ?? 0
  const outcome = whole
    ? 'whole'
    : await fetchPieces(client, uid, node === root ? 'TEXT' : partId, transfer, maxEncodedBytes)
  if (outcome !== 'whole') return { kind: outcome }
  const [first = Buffer.alloc(0), ...rest] = whole ? [whole] : transfer.pieces
  const buf = await decodePart(first, rest, encoding ?? null)
  if (buf.length > maxBytes) return { kind: 'too-large' }
  return { kind: 'bytes', buf, charset: node.parameters?.charset?.trim().toLowerCase() || null }
}

/** The whole message, from where the `transfer` stands. Throws when the connection goes; undefined for a mail that is gone. */
export async function downloadMessage(
  client: ImapFlow,
  uid: number,
  transfer: Transfer,
): Promise<Buffer | undefined> {
  const outcome = await fetchPieces(client, uid, null, transfer)
  return outcome === 'whole' ? Buffer.concat(transfer.pieces) : undefined
}

/** Adds to the transfer what it lacks of a section of the mail, or of all of it. */
async function fetchPieces(
  client: ImapFlow,
  uid: number,
  section: string | null,
  transfer: Transfer,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<'whole' | 'too-large' | 'missing'> {
  for (let maxLength = MIN_PIECE_BYTES; ; ) {
    tellProgress(transfer)
    const { received: start, total } = transfer
    const range = { start, maxLength }
    const query = section === null ? { source: range } : { bodyParts: [{ key: section, ...range }] }
    const askedAt = performance.now()
    const message = await client.fetchOne(String(uid), query, BY_UID)
    assertConnected(client)
    if (!message || transfer.isStopped) return 'missing'
    const piece = section === null ? message.source : message.bodyParts?.get(section.toLowerCase())
    if (!piece && start === 0 && total) return 'missing'
    if (!piece?.length) {
      // Of a mail that is expunged half-way, the next piece is empty, too.
      const isThere = start >= total || (await client.fetchOne(String(uid), { uid: true }, BY_UID))
      return isThere ? 'whole' : 'missing'
    }
    transfer.pieces.push(piece)
    transfer.received += piece.length
    if (transfer.received > maxBytes) return 'too-large'
    // A server may give less than it is asked for, or always the whole part, and the size in the structure is only what
    // it claims.
    if (piece.length !== maxLength && transfer.received >= total) return 'whole'
    const fitting = (maxLength * PIECE_MS) / (performance.now() - askedAt)
    const longest = Math.min(MAX_PIECE_BYTES, 4 * maxLength, Math.max(MIN_PIECE_BYTES, maxBytes))
    maxLength = Math.round(Math.max(MIN_PIECE_BYTES, Math.min(longest, fitting)))
  }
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
