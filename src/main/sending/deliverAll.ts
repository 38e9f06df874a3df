import { isAscii } from 'node:buffer'
import { errorMessage } from '#main/foundation/failures.ts'
import type { RejectedRecipient } from './channels.ts'
import { AnswerLostError, HungUpError, type MessageToDeliver } from './deliverMessage.ts'
import type { Delivery } from './protection/protect.ts'
import { rejectedRecipientsOf } from './shared/rejectedRecipients.ts'

/**
 * An address such as jürgen@example.org asks for an extension, and where a server on the way lacks that, the mail comes
 * back, for whomever it is. A header that names such an address needs the extension itself.
 */
export function withOtherLettersApart(raw: Buffer, deliveries: readonly Delivery[]): readonly Delivery[] {
  if (!isAscii(raw.subarray(0, raw.indexOf('\r\n\r\n')))) return deliveries
  return deliveries.flatMap(({ envelope, bytes }) => {
    const groups = Map.groupBy(envelope.to, address => isAscii(Buffer.from(address)))
    return [true, false].flatMap(key => {
      const to = groups.get(key)
      return to ? { envelope: { ...envelope, to }, bytes } : []
    })
  })
}

/**
 * Once one delivery is out, the failure of another is reported, and no reason to send the whole mail again. `record` hears
 * after each whom the mail has not reached yet.
 */
export async function deliverAll(
  send: (delivered: MessageToDeliver) => Promise<RejectedRecipient[]>,
  deliveries: readonly Delivery[],
  record: (unreached: string[]) => void,
  isPartlyOut = false,
): Promise<RejectedRecipient[]> {
  const rejected: RejectedRecipient[] = []
  const waiting = [...deliveries]
  let isOut = false
  while (waiting.length > 0) {
    const { envelope, bytes } = waiting.shift()!
    const sendIt = async () => send({ raw: await bytes(), envelope })
    let others: string[] = []
    const refused = await sendIt().catch(error => {
      const unserved = (to: readonly string[]) =>
        to.map(address => ({ address, response: errorMessage(error) }))
      const named = rejectedRecipientsOf(error)
      if (error instanceof HungUpError) {
        const unheard = envelope.to.filter(to => !named.some(({ address }) => address === to))
        if (error.hasAccepted) {
          others = unheard
          return named
        }
        // It takes nobody for now, and more tries would make it worse.
        if (isOut || isPartlyOut) return [...named, ...unserved(unheard)]
        throw error
      }
      if ((isOut || isPartlyOut) && named.length > 0) return named
      if (isOut) return unserved(envelope.to)
      if (error instanceof AnswerLostError)
        error.rejectedRecipients.push(
          ...rejected,
          ...waiting.flatMap(({ envelope }) => unserved(envelope.to)),
        )
      throw error
    })
    isOut ||= others.length === 0
    // Many servers take a hundred recipients at a time, and the mail again for the next ones. Some say so by the older
    // code 552 (RFC 5321, 4.5.3.1.10), or only by the status (RFC 3463, X.5.3).
    const isOneTooMany = ({ response }: RejectedRecipient) =>
      /^(?:[45]52|\d{3} [45]\.5\.3\b)/.test(response) && refused.length < envelope.to.length
    const tooMany = refused.filter(isOneTooMany).map(({ address }) => address)
    const next = [others, tooMany].filter(to => to.length > 0)
    waiting.unshift(...next.map(to => ({ envelope: { ...envelope, to }, bytes })))
    rejected.push(...refused.filter(one => !isOneTooMany(one)))
    if (isOut)
      record([...rejected.map(({ address }) => address), ...waiting.flatMap(({ envelope }) => envelope.to)])
  }
  return rejected
}
