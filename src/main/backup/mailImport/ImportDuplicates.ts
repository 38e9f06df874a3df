import { createHash } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { type EnvelopeFingerprint, sameEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { contentHashOf } from '#main/queue/PendingAppends.ts'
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

/** By what stands below its header, which each program and server writes on. Takes CRLF line ends. */
export function textImportId(raw: Buffer): Promise<string> {
  let end = raw.length
  while (raw[end - 1] === LF) end -= 2
  const headerEnd = raw.indexOf('\r\n\r\n')
  return contentHashOf(raw.subarray(headerEnd < 0 ? end : headerEnd, end))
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

interface HeldMail {
  fingerprint: EnvelopeFingerprint
  size?: number
  /** Of the imported mail that it is or was taken for. */
  text?: string
}

/** The mails that a server folder holds. */
export class HeldMails {
  readonly #byKey = new Map<string, HeldMail[]>()

  static keyOf({ messageId, from, date }: EnvelopeFingerprint): string {
    return messageId ? `id:${messageId}` : `none:${from}:${date ?? ''}`
  }

  add(fingerprint: EnvelopeFingerprint, size: number | undefined, text?: string): void {
    const key = HeldMails.keyOf(fingerprint)
    if (!this.#byKey.has(key)) this.#byKey.set(key, [])
    this.#byKey.get(key)!.push({ fingerprint, size, text })
  }

  /**
   * Mails without a Message-ID or a date can share an envelope, so that the size must agree too. And a device may send
   * several reports in one second: each held mail stands for one text (`textImportId`).
   */
  holds(fingerprint: EnvelopeFingerprint, sizes: readonly number[], text: string): boolean {
    const held = this.#byKey.get(HeldMails.keyOf(fingerprint)) ?? []
    const isUnique = fingerprint.messageId !== null && fingerprint.date !== null
    const isWhole = (size?: number) => !isCutShort(size, Math.min(...sizes), 'estimated')
    const hasSize = ({ size }: HeldMail) => sizes.includes(size ?? -1)
    const alike = held.filter(
      mail => sameEnvelope(mail.fingerprint, fingerprint) && (isUnique ? isWhole(mail.size) : hasSize(mail)),
    )
    const open = alike.filter(mail => mail.text === undefined)
    const match = alike.find(mail => mail.text === text) ?? open.find(hasSize) ?? open[0]
    if (match) match.text = text
    return match !== undefined
  }
}
