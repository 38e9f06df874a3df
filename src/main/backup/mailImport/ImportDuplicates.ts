import { createHash } from 'node:crypto'
import { type EnvelopeFingerprint, sameEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { withoutStateHeaders } from '../mailFiles/MboxStatus.ts'

/** Stands in for a missing Message-ID. Line endings, blank lines at the end and noted states do not change it. */
export function contentImportId(raw: Buffer): string {
  const text = withoutStateHeaders(raw).toString('latin1').replaceAll('\r\n', '\n')
  let end = text.length
  while (text[end - 1] === '\n') end--
  return `imported-${createHash('sha256').update(text.slice(0, end), 'latin1').digest('hex').slice(0, 32)}@local`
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

  /** Mails without a Message-ID can share an envelope, so that the size must agree too. */
  holds(fingerprint: EnvelopeFingerprint, sizes: readonly number[]): boolean {
    const held = this.#byKey.get(HeldMails.keyOf(fingerprint)) ?? []
    return held.some(
      mail =>
        sameEnvelope(mail.fingerprint, fingerprint) &&
        (fingerprint.messageId !== null || sizes.includes(mail.size ?? -1)),
    )
  }
}
