import { createHash } from 'node:crypto'
import type { AppendFingerprint } from '#main/queue/AppendLanding.ts'
import { withoutStateHeaders } from '../mailFiles/MboxStatus.ts'

const LF = 0x0a
const CR = 0x0d

export function sameSubject(a: string | null | undefined, b: string | null | undefined): boolean {
  const unfolded = (subject: typeof a) => (subject ?? '').replace(/\s+/g, ' ').trim()
  return unfolded(a) === unfolded(b)
}

/** The size as a server counts it, which stores every line with CR LF. */
export function crlfSize(raw: Buffer): number {
  let size = raw.length
  for (let at = raw.indexOf(LF); at >= 0; at = raw.indexOf(LF, at + 1)) if (raw[at - 1] !== CR) size++
  return size
}

/** Stands in for a missing Message-ID. Line endings, blank lines at the end and noted states do not change it. */
export function contentImportId(raw: Buffer): string {
  const text = withoutStateHeaders(raw).toString('latin1').replaceAll('\r\n', '\n')
  let end = text.length
  while (text[end - 1] === '\n') end--
  return `imported-${createHash('sha256').update(text.slice(0, end), 'latin1').digest('hex').slice(0, 32)}@local`
}

/** The mails that a server folder holds. */
export class HeldMails {
  readonly #byKey = new Map<string, { subject: string; date: number | null; size?: number }[]>()

  static keyOf({ messageId, from, date }: AppendFingerprint): string {
    return messageId ? `id:${messageId}` : `none:${from}:${date ?? ''}`
  }

  add(fingerprint: AppendFingerprint, size: number | undefined): void {
    const key = HeldMails.keyOf(fingerprint)
    if (!this.#byKey.has(key)) this.#byKey.set(key, [])
    this.#byKey.get(key)!.push({ subject: fingerprint.subject, date: fingerprint.date, size })
  }

  /** Different mails share a Message-ID often enough that subject and date must agree too; without one, also the size. */
  holds(fingerprint: AppendFingerprint, sizes: readonly number[]): boolean {
    const held = this.#byKey.get(HeldMails.keyOf(fingerprint)) ?? []
    return held.some(
      mail =>
        sameSubject(mail.subject, fingerprint.subject) &&
        (fingerprint.messageId ? mail.date === fingerprint.date : sizes.includes(mail.size ?? -1)),
    )
  }
}
