import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { cycleProfiler } from '../SyncProfiler.ts'
import { isSelectedGeneration, refreshFlagsForUids, type SelectedFolderParams } from './flagSync.ts'
import { findChangedFlags } from './searchedFlags.ts'

// Without CONDSTORE nobody tells which flags changed. Each pass reads those of the newest mails, of the older ones that
// a search shows to have changed, and of one slice of the rest, so that a large folder is covered over several passes.

const WINDOW_SIZE = { newest: 500, slice: 2_000 }

/** So often the rarer flags are searched too, which reads every row of the folder. */
const RARER_FLAGS_MS = 60 * 60_000

const UIDS_BELOW =
  'SELECT uid FROM mails WHERE mailbox_id = ? AND uid > 0 AND uid < ? ORDER BY uid DESC LIMIT ?'

interface FlagWindowPlan {
  /** The newest, then the slice. */
  uids: number[]
  newest: number
  slice: number
  /** The slice reached the oldest mail. */
  wrapped: boolean
}

/** By folder, the uid below which the next slice starts. */
const positions = new Map<string, { uidValidity: number; below: number }>()

/** By folder, since when the rarer flags were not searched; a start begins to count anew. */
const rarerFlagsSince = new Map<string, number>()

function isDueForRarerFlags(mailboxId: string, isWanted: boolean): boolean {
  const since = rarerFlagsSince.get(mailboxId)
  const isDue = isWanted || (since !== undefined && wallAgeMs(since) >= RARER_FLAGS_MS)
  if (isDue || since === undefined) rarerFlagsSince.set(mailboxId, Date.now())
  return isDue
}

/** `read` gives the folder's uids, newest first; all of them when `below` is null. */
export function planFlagWindow(
  mailboxId: string,
  uidValidity: number,
  read: (below: number | null, limit: number) => number[],
  size = WINDOW_SIZE,
): FlagWindowPlan {
  const position = positions.get(mailboxId)
  const newest = read(null, size.newest)
  const below = Math.min(
    ...newest,
    position?.uidValidity === uidValidity ? position.below : Number.POSITIVE_INFINITY,
  )
  const slice = newest.length < size.newest ? [] : read(below, size.slice)
  const wrapped = slice.length < size.slice
  if (wrapped) positions.delete(mailboxId)
  else positions.set(mailboxId, { uidValidity, below: slice.at(-1)! })
  return { uids: [...newest, ...slice], newest: newest.length, slice: slice.length, wrapped }
}

/** Null when the client has not selected this generation of the folder. */
export async function refreshFlagWindow(
  params: SelectedFolderParams & {
    /** Searches for every flag now, and not only for the usual ones. */
    everyFlag?: boolean
  },
): Promise<{ fetched: number; changed: number } | null> {
  if (!isSelectedGeneration(params)) return null
  const { client, mailboxId, mailboxPath, uidValidity } = params
  const startedAt = performance.now()
  const { uids, newest, slice, wrapped } = planFlagWindow(mailboxId, uidValidity, (below, limit) => {
    const rows = prepared(db, UIDS_BELOW).all(mailboxId, below ?? Number.MAX_SAFE_INTEGER, limit) as {
      uid: number
    }[]
    return rows.map(row => row.uid)
  })
  const search = () =>
    findChangedFlags(client, mailboxId, {
      everyFlag: isDueForRarerFlags(mailboxId, params.everyFlag === true),
    })
  const searched = slice > 0 ? await search() : []
  const result = await refreshFlagsForUids({ ...params, isGmail: false, uids: [...uids, ...searched] })
  const details = { mailbox: maskName(mailboxPath), newest, slice, wrapped: Number(wrapped), ...result }
  cycleProfiler.record('flag-window', performance.now() - startedAt, details)
  return result
}
