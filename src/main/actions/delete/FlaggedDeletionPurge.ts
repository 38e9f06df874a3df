import type { ImapFlow } from 'imapflow'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { expungeFlaggedOrThrow, usableUids } from '#main/connections/imapStoreOps.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { FOLDER_LOCK_LIMIT, inFolder } from '#main/localCopy/folders/serverFolders.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import {
  countFlaggedDeletionsInMailbox,
  flaggedDeletionUids,
  forgetFlaggedDeletions,
  pruneFlaggedDeletions,
} from '#main/localCopy/queue/FlaggedDeletions.ts'

// A server without UIDPLUS keeps what this app deleted, marked \Deleted, while another program's marks share the folder.
// The user may look at what is marked there and then have all of it removed.

interface FlaggedSurvey {
  ok: true
  uidValidity: number
  /** How many of the marked mails this app deleted. */
  own: number
  /** The uids that another program marked. */
  foreign: number[]
}

type PurgeAnswer = { ok: true; removed: number } | { ok: false; reason: 'changed' | 'failed' }

export function mailboxHasFlaggedDeletions(accountId: number, path: string): boolean {
  return countFlaggedDeletionsInMailbox(db, accountId, path) > 0
}

export async function surveyFlaggedFolder(
  accountId: number,
  path: string,
): Promise<FlaggedSurvey | { ok: false }> {
  const survey = await withFlagged({ accountId, path }, async (_client, { uidValidity, uids, foreign }) => ({
    ok: true as const,
    uidValidity,
    own: uids.length - foreign.length,
    foreign,
  }))
  return survey ?? { ok: false }
}

/** The user's consent covers the marks of the survey: with any other, nothing is removed. */
export async function purgeFlaggedFolder(
  accountId: number,
  path: string,
  confirmed: Pick<FlaggedSurvey, 'uidValidity' | 'foreign'>,
): Promise<PurgeAnswer> {
  const answer = await withFlagged(
    { accountId, path },
    async (client, { uidValidity, uids, foreign }): Promise<PurgeAnswer> => {
      const isAsShown =
        uidValidity === confirmed.uidValidity && new Set(foreign).isSubsetOf(new Set(confirmed.foreign))
      if (!isAsShown) return { ok: false, reason: 'changed' }
      await expungeFlaggedOrThrow(client, uids, `${uids.length} uids`)
      guarded('[FlaggedDeletionPurge] expunged, but the records could not be cleared:', () =>
        forgetFlaggedDeletions(db, accountId, path, uidValidity, uids),
      )
      return { ok: true, removed: uids.length }
    },
  )
  return answer ?? { ok: false, reason: 'failed' }
}

/** Runs the work under the folder's lock with what is marked there now. Undefined when the server cannot tell. */
function withFlagged<T>(
  { accountId, path }: Folder,
  work: (client: ImapFlow, flagged: { uidValidity: number; uids: number[]; foreign: number[] }) => Promise<T>,
): Promise<T | undefined> {
  const search = async (client: ImapFlow) => {
    // Selected again: the marks that others have set since the connection's last command are not in its view yet.
    await client.mailboxOpen(path)
    const uidValidity = selectedValidityIfPath(client, path)
    const askedAt = Date.now()
    const found = await client.search({ deleted: true }, { uid: true })
    if (uidValidity === 0 || !Array.isArray(found)) return undefined
    const uids = usableUids(found)
    pruneFlaggedDeletions(db, accountId, path, uidValidity, new Set(uids), askedAt)
    const own = flaggedDeletionUids(db, accountId, path, uidValidity)
    return work(client, { uidValidity, uids, foreign: uids.filter(uid => !own.has(uid)) })
  }
  const run = async (client: ImapFlow, closeAfterwards: () => void) => {
    try {
      return await inFolder(client, path, [], () => search(client), FOLDER_LOCK_LIMIT)
    } catch (error) {
      console.warn('[FlaggedDeletionPurge] folder could not be checked or cleaned:', errorMessage(error))
      closeAfterwards()
    }
  }
  return withImapClient(accountId, run, () => undefined)
}
