import type { ImapFlow } from 'imapflow'

interface MovedMail {
  uid: number
  uidValidity: number
  messageId: string
}

interface Mover {
  mails: Set<string>
  ended: Promise<void>
}

const movers = new Set<Mover>()

/**
 * Two accounts may show one folder, under any host name and path, and a mail that both of them move at the same time
 * would be copied twice. So the later one waits, and then finds the mail gone.
 */
export async function asOnlyMover<T>(
  client: ImapFlow,
  mails: readonly MovedMail[],
  move: () => Promise<T>,
): Promise<T> {
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  const places = mails.map(({ uid, uidValidity, messageId }) => [uidValidity, uid, messageId].join(' '))
  const own: Mover = { mails: new Set(places), ended }
  const earlier = [...movers].filter(mover => !mover.mails.isDisjointFrom(own.mails))
  movers.add(own)
  try {
    await Promise.all(earlier.map(mover => mover.ended))
    // A connection may copy mails that have left until it hears of that.
    if (earlier.length > 0) await client.noop()
    return await move()
  } finally {
    movers.delete(own)
    end()
  }
}
