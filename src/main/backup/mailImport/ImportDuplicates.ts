import { createHash } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { type EnvelopeFingerprint, sameEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { withoutStateHeaders } from '../mailFiles/MboxStatus.ts'

const PIECE_BYTES = 1024 * 1024
const LF = 0x0a
const CR = 0x0d

/** Stands in for a missing Message-ID. Line endings, blank lines at the end and noted states do not change it. */
export async function contentImportId(raw: Buffer): Promise<string> {
  const message = withoutStateHeaders(raw)
  let end = message.length
  while (message[end - 1] === LF) end -= message[end - 2] === CR ? 2 : 1
  const hash = createHash('sha256')
  for (let start = 0, next: number; start < end; start = next) {
    if (start > 0) await nextTurn()
    next = Math.min(end, start + PIECE_BYTES)
    while (message[next - 1] === CR && next < end) next++
    hash.update(message.toString('latin1', start, next).replaceAll('\r\n', '\n'), 'latin1')
  }
  return `imported-${hash.digest('hex').slice(0, 32)}@local`
}

/** Headers differ by less. */
const MAX_HEADER_DIFFERENCE = 20_000
/** For line ends and text encodings; some servers only estimate a size. */
const MAX_RATIO = { exact: 1.1, estimated: 1.5 }

/**
 * Whether the copy that is held lacks much of the mail: some programs take the files out of old mails, or fetch only the
 * start of large ones. The whole mail must then still come in.
 */
export function isCutShort(
  held: number | null | undefined,
  size: number,
  kind: keyof typeof MAX_RATIO,
): boolean {
  return held ? size > held * MAX_RATIO[kind] + MAX_HEADER_DIFFERENCE : false
}

/** The mails that a server folder holds. */
export class HeldMails {
  readonly #byKey = new Map<string, { fingerprint: EnvelopeFingerprint; size?: number }[]>()

  static keyOf({ messageId, from, date }: EnvelopeFingerprint): string {
    return messageId ? `id:${messageId}` : `none:${from}:${date ?? ''}`
  }

  add(fingerprint: EnvelopeFingerprint, size: number | undefined): void {
    const key = HeldMails.keyOf(fingerprint)
    if (!this.#byKey.has(key)) this.#byKey.set(key, [])
    this.#byKey.get(key)!.push({ fingerprint, size })
  }

  /** Mails without a Message-ID or a date can share an envelope, so that the size must agree too. */
  holds(fingerprint: EnvelopeFingerprint, sizes: readonly number[]): boolean {
    const held = this.#byKey.get(HeldMails.keyOf(fingerprint)) ?? []
    const isUnique = fingerprint.messageId !== null && fingerprint.date !== null
    const isWhole = (size?: number) => !isCutShort(size, Math.min(...sizes), 'estimated')
    return held.some(
      ({ fingerprint: other, size }) =>
        sameEnvelope(other, fingerprint) && (isUnique ? isWhole(size) : sizes.includes(size ?? -1)),
    )
  }
}
