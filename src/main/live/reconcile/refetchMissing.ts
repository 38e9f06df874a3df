import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { isImapConnectionGone, isTransientFetchFailure } from '#main/connections/imapErrors.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { fetchOneWithTextParts } from '#main/intake/TextPartsFetch.ts'
import { debugSync } from '#main/sync/debugSync.ts'
import { buildSelectiveFetchOptions } from '#main/sync/folder/fetchItems.ts'

const MAX_MISSING_UID_FALLBACK_PER_SYNC = 50

/** Mails that the server refuses to hand out; asked for again only after a restart. */
const unfetchableMissingUids = new Set<string>()

interface RefetchFolder {
  /** With the folder selected. */
  client: ImapFlow
  mailboxId: string
  mailboxPath: string
  uidValidity: number
}

function missingUidKey({ mailboxId, uidValidity }: RefetchFolder, uid: number): string {
  return `${mailboxId}:${uidValidity}:${uid}`
}

export function isKnownUnfetchableMissingUid(folder: RefetchFolder, uid: number): boolean {
  return unfetchableMissingUids.size > 0 && unfetchableMissingUids.has(missingUidKey(folder, uid))
}

/**
 * Asks one by one for what a batch left out: one mail that the server will not serve can fail the
 * FETCH of all the others. A failure of the connection marks no mail.
 */
export async function refetchMissingUids(
  folder: RefetchFolder,
  missingUids: readonly number[],
  applyMessage: (message: FetchMessageObject) => Promise<void>,
): Promise<void> {
  const { client } = folder
  const name = maskName(folder.mailboxPath)
  if (missingUids.length > MAX_MISSING_UID_FALLBACK_PER_SYNC) {
    console.warn(
      `[Delta Sync] per-UID fallback capped at ${MAX_MISSING_UID_FALLBACK_PER_SYNC} of ${missingUids.length} UIDs in ${name} — rest retries next delta`,
    )
  }
  let fetched = 0
  let marked = 0
  for (const uid of missingUids.slice(0, MAX_MISSING_UID_FALLBACK_PER_SYNC)) {
    try {
      const message = await fetchOneWithTextParts(client, uid, buildSelectiveFetchOptions())
      if (message?.envelope) {
        await applyMessage(message)
        fetched++
        continue
      }
      if (isImapConnectionGone(client)) break
    } catch (error) {
      debugSync(`[Delta Sync] missing-mail fetchOne failed for uid=${uid} in ${name}:`, errorMessage(error))
      if (isTransientFetchFailure(client, error)) break
    }
    unfetchableMissingUids.add(missingUidKey(folder, uid))
    marked++
  }
  if (fetched + marked === 0) return
  console.info(
    `[Delta Sync] per-UID fallback in ${name}: ${fetched} fetched, ${marked} marked unfetchable for this session`,
  )
}
