/*
 * Writes the keywords for a sent read receipt or a redirect to one mail on the server, and reads
 * the flags a mail has there. Both paths first have targetOf turn a pid into a server address or a
 * reason why there is none, then work through withTagClient and withCheckedUids. A write is also
 * announced as a user flag write for as long as it runs, and each way it can end becomes a
 * MarkOutcome.
 */
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { openUserFlagWrite, pidsInOnlineMoves } from '#main/localCopy/queue/UserFlagWrites.ts'
import { withTagClient } from '../changes/serverTagWrite.ts'
import { storeTagOverRange, withCheckedUids } from '../changes/tagStore.ts'
import { resolveTagTargetsForPids, type TagTarget } from '../changes/tagTargets.ts'

/**
 * Leave a mark on the server for other devices and mail programs when a read receipt or a redirect goes out. The app
 * itself relies on its own columns, so these are best effort and never throw.
 */

type MarkOutcome =
  | 'stored'
  /** A move has the mail: try again later. */
  | 'pending-move'
  | 'no-target'
  /** The folder takes no such keyword. */
  | 'not-permitted'
  | 'renumbered'
  | 'failed'

interface Mark {
  keyword: string
  logTag: string
  interactive: boolean
}

export function markMdnSentKeywordOnServer(pid: number): Promise<MarkOutcome> {
  return markOnServer(pid, { keyword: '$MDNSent', logTag: '[MDN]', interactive: true })
}

export function markRedirectedKeywordOnServer(pid: number): Promise<MarkOutcome> {
  return markOnServer(pid, { keyword: '$Redirected', logTag: '[Redirect]', interactive: false })
}

/** Null when another device has moved or deleted the mail; undefined when the server cannot be asked just now. */
export function readFlagsOnServer(pid: number): Promise<Set<string> | null | undefined> {
  return guarded(`[marks] could not read the flags of pid=${pid} on the server:`, async () => {
    const target = targetOf(pid)
    // Both reasons for having no address become undefined, since neither tells whether the mail
    // still exists on the server.
    if (typeof target === 'string') return undefined
    const { uid, uidValidity, mailAccountId, mailboxPath } = target
    const answer = await withTagClient(mailAccountId, true, client =>
      withCheckedUids(client, mailboxPath, [uid], { uidValidity }, async () => {
        const mail = await client.fetchOne(uid, { uid: true, flags: true }, { uid: true })
        // The wrapping object keeps two cases apart: flags of null mean that the server has no
        // mail under this uid, while a missing object means that no answer came.
        return { flags: mail ? (mail.flags ?? new Set<string>()) : null }
      }),
    )
    return answer?.flags
  })
}

async function markOnServer(pid: number, mark: Mark): Promise<MarkOutcome> {
  const userWrite = openUserFlagWrite()
  try {
    // Added before the target is resolved and inside the try, so that the finally block ends the
    // announcement whatever happens.
    userWrite.add([pid])
    const stored = await storeMark(pid, mark)
    // A write that succeeded is still reported as 'pending-move' when the pid was overtaken
    // meanwhile; any other outcome passes through unchanged.
    const outcome = stored === 'stored' && userWrite.overtaken().has(pid) ? 'pending-move' : stored
    if (outcome !== 'stored')
      console.warn(`${mark.logTag} ${mark.keyword} not written for pid=${pid}: ${outcome}`)
    return outcome
  } catch (error) {
    console.error(`${mark.logTag} Failed to write ${mark.keyword} for pid=${pid}:`, error)
    return 'failed'
  } finally {
    userWrite.end()
  }
}

function targetOf(pid: number): TagTarget | 'no-target' | 'pending-move' {
  const [target] = resolveTagTargetsForPids([pid])
  // A uid of 0 or null counts as no target, too.
  if (!target?.uid || !target.mailboxPath || !target.mailAccountId) return 'no-target'
  // Moves are looked up in two places, the database and the online moves; a hit in either one
  // holds the mark back.
  const isMoving = pidsWithUnfinishedMoves(db, [pid]).size > 0 || pidsInOnlineMoves([pid]).size > 0
  return isMoving ? 'pending-move' : target
}

async function storeMark(pid: number, { keyword, interactive }: Mark): Promise<MarkOutcome> {
  const target = targetOf(pid)
  if (typeof target === 'string') return target
  const { uid, uidValidity, mailAccountId, mailboxPath } = target
  try {
    const outcomes = await withTagClient(mailAccountId, interactive, client =>
      withCheckedUids(client, mailboxPath, [uid], { uidValidity }, () =>
        storeTagOverRange(client, [uid], keyword, true),
      ),
    )
    // Without an answer or an entry for this uid the state is undefined, which ends as 'failed'
    // below.
    const state = outcomes?.get(uid)?.state
    if (state === 'noop') return 'not-permitted'
    return state === 'success' ? 'stored' : 'failed'
  } catch (error) {
    // After a renumbering the stored uid may name another mail, so it is not tried again; a sync
    // is requested instead. Other errors go on to markOnServer, which logs them and returns
    // 'failed'.
    if (!(error instanceof UidGenerationChangedError)) throw error
    requestUidRemapSync(mailAccountId, mailboxPath, { notify: false })
    return 'renumbered'
  }
}
