import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { isImapConnectionGone, isTransientFetchFailure } from '#main/connections/imapErrors.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { buildSelectiveFetchOptions } from '#main/intake/fetchItems.ts'
import { fetchOneWithTextParts } from '#main/intake/TextPartsFetch.ts'
import { debugSync } from '../debugSync.ts'

/** A server that refuses so many refuses them all. */
const MOST_REFUSALS = 50

/**
 * How often the server refused a mail by itself since the start. One such mail can fail the FETCH of all others, so it
 * is asked for alone from then on, in every pass: many a refusal is over a moment later.
 */
const refusals = new Map<string, number>()

interface RefetchFolder {
  /** With the folder selected. */
  client: ImapFlow
  mailboxId: string
  mailboxPath: string
  uidValidity: number
  shouldStop(): boolean
}

type Generation = Pick<RefetchFolder, 'mailboxId' | 'uidValidity'>

function missingUidKey({ mailboxId, uidValidity }: Generation, uid: number): string {
  return `${mailboxId}:${uidValidity}:${uid}`
}

export function wasRefused(folder: Generation, uid: number): boolean {
  return refusals.has(missingUidKey(folder, uid))
}

/**
 * Asks one by one for what a batch left out, the least refused first. A failure of the connection is no refusal.
 * False when it ended before each mail was asked for.
 */
export async function refetchMissingUids(
  folder: RefetchFolder,
  missingUids: readonly number[],
  applyMessage: (message: FetchMessageObject) => Promise<void>,
): Promise<boolean> {
  const { client } = folder
  const name = maskName(folder.mailboxPath)
  let fetched = 0
  let refused = 0
  const refusalsOf = (uid: number) => refusals.get(missingUidKey(folder, uid)) ?? 0
  const inTurn = missingUids.toSorted((a, b) => refusalsOf(a) - refusalsOf(b) || b - a)
  for (const uid of inTurn) {
    if (refused === MOST_REFUSALS || folder.shouldStop()) break
    try {
      const message = await fetchOneWithTextParts(client, uid, buildSelectiveFetchOptions())
      if (message?.envelope) {
        await applyMessage(message)
        refusals.delete(missingUidKey(folder, uid))
        fetched++
        continue
      }
      if (isImapConnectionGone(client)) break
    } catch (error) {
      debugSync(`[Delta Sync] missing-mail fetchOne failed for uid=${uid} in ${name}:`, errorMessage(error))
      if (isTransientFetchFailure(client, error)) break
    }
    refusals.set(missingUidKey(folder, uid), refusalsOf(uid) + 1)
    refused++
  }
  console.info(`[Delta Sync] per-UID fallback in ${name}: ${fetched} fetched, ${refused} refused`)
  return fetched + refused === missingUids.length
}
