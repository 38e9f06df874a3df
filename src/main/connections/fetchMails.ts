import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow'
import { buildSequenceString } from '#main/foundation/mails/sequenceSets.ts'
import { fieldsOf, textOf } from './errorFields.ts'
import { uidsGone } from './FreshMailboxView.ts'
import { imapConnectionGoneError, isImapConnectionGone } from './imapErrors.ts'
import { isNetworkError } from './networkErrors.ts'

interface MissingMail {
  uid: number
  /** Another program has taken it out of the folder. */
  isGone: boolean
  /** What the server says when it refuses the mail. */
  refusal: unknown
}

/**
 * Hands over some mails of the selected folder one by one, and returns those that the server did not send. What `take`
 * throws ends it, and so do a lost connection and a server that refuses them all.
 */
export async function fetchMails(
  client: ImapFlow,
  uids: readonly number[],
  query: FetchQueryObject,
  take: (mail: FetchMessageObject) => Promise<void>,
): Promise<MissingMail[]> {
  const awaited = new Set(uids)
  const refusals = new Map<number, unknown>()
  const refusal = await fetchAwaited(client, uids, query, awaited, take)
  // One damaged mail can make the server refuse others with it.
  for (const uid of refusal ? [...awaited] : [])
    refusals.set(uid, await fetchAwaited(client, [uid], query, awaited, take))
  if (uids.length > 1 && uids.every(uid => refusals.get(uid))) throw refusal
  const gone = await uidsGone(client, [...awaited])
  if (awaited.size > 0 && isImapConnectionGone(client)) throw imapConnectionGoneError()
  return [...awaited].map(uid => ({ uid, isGone: gone.has(uid), refusal: refusals.get(uid) }))
}

/** Takes the mails that come off `awaited`. Returns what the server says when it refuses some. */
async function fetchAwaited(
  client: ImapFlow,
  uids: readonly number[],
  query: FetchQueryObject,
  awaited: Set<number>,
  take: (mail: FetchMessageObject) => Promise<void>,
): Promise<unknown> {
  let isTaking = false
  try {
    for await (const mail of client.fetch(buildSequenceString(uids), query, { uid: true })) {
      // A change of flags by another program comes as an answer too, with nothing but the flags.
      if (!(mail.source || mail.envelope) || !awaited.delete(mail.uid)) continue
      isTaking = true
      await take(mail)
      isTaking = false
    }
  } catch (error) {
    const isRefusal = ['NO', 'BAD'].includes(textOf(fieldsOf(error).responseStatus))
    if (isTaking || !isRefusal || isNetworkError(error)) throw error
    return error
  }
}
