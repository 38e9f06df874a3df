import { isFilledIn } from '#main/foundation/addresses/addressHeaders.ts'
import { rereadAsUtf8 } from '#main/foundation/charsets.ts'
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import {
  type MessageEnvelope,
  sendersAsListed,
  withoutStoredSuffixes,
} from '#main/foundation/mails/messageIds.ts'

/** What the sender wrote about a mail. It stays when a server stores the mail anew, with another size, time or id. */
export interface EnvelopeFingerprint {
  messageId: string | null
  subject: string
  from: string
  /** Of its Date header. */
  date: number | null
}

export function bareMessageId(messageId: string | null | undefined): string | null {
  return withoutStoredSuffixes(messageId?.replace(/[<>\s]/g, '') ?? '') || null
}

export function makeFingerprint(mail: {
  messageId?: string | null
  subject?: string | null
  from?: string | null
  date?: Date | string | number | null
}): EnvelopeFingerprint {
  const from = mail.from?.trim().toLowerCase() ?? ''
  const date = mail.date ? new Date(mail.date).getTime() : Number.NaN
  return {
    messageId: bareMessageId(mail.messageId),
    subject: mail.subject?.trim() ?? '',
    // Each server has its own way to name what is no whole address.
    from: from.includes('@') && !isFilledIn(from) ? from : '',
    date: Number.isNaN(date) ? null : date,
  }
}

export function fingerprintOfEnvelope(
  envelope: (MessageEnvelope & { messageId?: string | null }) | null | undefined,
): EnvelopeFingerprint {
  return makeFingerprint({ ...envelope, from: envelope && sendersAsListed(envelope)?.[0]?.address })
}

export function sameSubject(a: string | null | undefined, b: string | null | undefined): boolean {
  const [one, other] = [a, b].map(subject =>
    // Earlier versions stored some as they were written.
    rereadAsUtf8(decodeEncodedWords(subject ?? ''))
      .replace(/\s+/g, ' ')
      .trim(),
  ) as [string, string]
  return one === other || agreesWhereRead(one, other) || agreesWhereRead(other, one)
}

/** Of a subject in another charset, some readings keep only the plain characters, with others in between. */
function agreesWhereRead(misread: string, subject: string): boolean {
  const [start, ...runs] = subject.split(/[^\0-\x7f]+/) as [string, ...string[]]
  if (runs.length === 0 || !/[\ufffd\x1b]/.test(misread) || !misread.startsWith(start)) return false
  let end = start.length
  for (const run of runs) {
    const at = misread.indexOf(run, end + 1)
    if (at < 0) return false
    end = at + run.length
  }
  return misread.endsWith(runs.at(-1)!)
}

/** A Message-ID alone is no proof: whoever takes another mail for the stored copy deletes the only one that there is. */
export function sameEnvelope(a: EnvelopeFingerprint, b: EnvelopeFingerprint): boolean {
  const isSame = a.messageId === b.messageId && a.date === b.date && sameSubject(a.subject, b.subject)
  return isSame && (a.messageId !== null || a.from === b.from)
}
