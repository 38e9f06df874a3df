import type { FetchMessageObject, FetchQueryObject } from 'imapflow'
import { MAX_EMAIL_SIZE_INITIAL_SYNC } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { FetchHandler } from '#main/intake/fetchInBatches.ts'
import type { PrepareOptions } from '#main/intake/pipeline/prepareMailWrite.ts'
import { groupUidsByBodyParts } from '#main/intake/TextPartsFetch.ts'
import { classifyLiveMessage, shouldFallBackToSource } from '#main/mime/content/bodyAssembly.ts'
import { assembleBody } from '#main/mime/parser/parseMessage.ts'

type ContentHandler = (message: FetchMessageObject, options: PrepareOptions) => Promise<void>

/**
 * Fetches the content of mails whose metadata is known, as cheaply as it can be stored faithfully:
 * the text parts alone where that will do, else the whole source. Every mail goes to `handle` once;
 * one that is too large, or whose content did not come, with its metadata alone.
 */
export async function fetchMessageContents(
  described: readonly FetchMessageObject[],
  fetch: (uids: number[], items: FetchQueryObject, handler: FetchHandler) => Promise<void>,
  handle: ContentHandler,
): Promise<void> {
  const open = new Map(described.map(message => [message.uid, message]))
  const take = async (
    answer: FetchMessageObject,
    toOptions: (message: FetchMessageObject) => Promise<PrepareOptions | null> | PrepareOptions | null,
  ) => {
    const metadata = open.get(answer.uid)
    const message = { ...metadata, ...answer }
    const options = metadata && (await toOptions(message))
    if (options && open.delete(answer.uid)) await handle(message, options)
  }
  const routeOf = ({ bodyStructure, size = 0 }: FetchMessageObject) =>
    classifyLiveMessage(bodyStructure, size, MAX_EMAIL_SIZE_INITIAL_SYNC)

  const selective = new Map([...open].filter(([, message]) => routeOf(message) === 'selective'))
  for (const { uids, bodyParts } of groupUidsByBodyParts(selective).values()) {
    await fetch(uids, { uid: true, headers: true, bodyParts }, answer =>
      take(answer, async message => {
        const assembled = message.bodyParts && (await assembleBody(message, { uid: message.uid }))
        return assembled && !shouldFallBackToSource(assembled) ? { mode: 'full', assembled } : null
      }),
    )
  }

  const asSource = [...open.values()].filter(({ size = 0 }) => size <= MAX_EMAIL_SIZE_INITIAL_SYNC)
  await fetch(
    asSource.map(({ uid }) => uid),
    { uid: true, source: true },
    answer => take(answer, ({ source }) => (source ? { mode: 'full' } : null)),
  )
  const withoutText: PrepareOptions = { mode: 'metadata' }
  const tooLarge = [...open.values()].filter(({ size = 0 }) => size > MAX_EMAIL_SIZE_INITIAL_SYNC)
  // No row keeps the headers, and a rule may ask for them.
  await fetch(
    tooLarge.map(({ uid }) => uid),
    { uid: true, headers: true },
    answer => take(answer, () => withoutText),
  )
  for (const message of open.values()) await handle(message, withoutText)
}
